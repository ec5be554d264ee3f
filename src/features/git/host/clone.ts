/** Clones a repository into a new folder and opens it. */
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isFolder } from '../../../real-path.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { activeWorkspace, openWorkspace } from '../../workspace/host/active.ts';
import { goingOnWith } from '../../workspace/host/leaving.ts';
import { gitChannels } from '../channels.ts';
import {
  branchInClone,
  cleanFolderName,
  credentialsIn,
  normalizeGitRemoteUrl,
  suggestRepoFolderName,
  UNKNOWN_SERVER,
  withoutCredentials,
} from '../remote-url.ts';
import { begin, readAny, reword } from './git.ts';
import { bringAllSubmodules } from './submodules.ts';
import type { Tokens } from './tokens.ts';

export function registerClone(bridge: Bridge, tokens: Tokens, telemetry: Telemetry): void {
  bridge.handle(gitChannels.cloneRepo, async (request, window) => {
    const before = activeWorkspace();
    const pasted = normalizeGitRemoteUrl(request.repoUrl ?? '');
    const url = withoutCredentials(pasted);
    if (!url) throw new Refusal('Repository URL is required');
    const parent = request.targetParent?.trim() || before;
    if (!parent) throw new Refusal('Choose a target folder first');
    if (!isFolder(parent)) throw new Refusal('Target parent folder is invalid');
    const name = request.destinationName?.trim();
    const folderPath = join(resolve(parent), name ? cleanFolderName(name) : suggestRepoFolderName(url));
    if (existsSync(folderPath)) throw new Refusal('Destination folder already exists');

    const { user, password } = request.authPassword
      ? { user: request.authUsername?.trim(), password: request.authPassword }
      : credentialsIn(pasted);
    if (user && password && !/^https:\/\//i.test(url)) {
      throw new Refusal('Credentials can only be used with HTTPS repository URLs.');
    }
    if (/^https?:/i.test(url) && !URL.canParse(url)) throw new Refusal('Invalid repository URL');
    // Fetch, pull and push will need them too.
    if (user && password) tokens.enter(url, user, password);

    const tell = (message: string) => bridge.push(window, gitChannels.onCloneProgress, { message });
    const folder = resolve(parent);
    const branch = branchInClone(request.repoUrl);
    const options = ['--progress', ...(branch ? [`--branch=${branch}`] : [])];
    await begin(['clone', ...options, '--', url, folderPath], {
      folder,
      onOutput: linesOf(tell),
    }).catch((error) => {
      if (user && password) tokens.forget(url);
      explain(error);
    });
    await checkOutAny(folderPath);
    // One that cannot be had keeps nobody from the rest.
    await bringAllSubmodules(folderPath).catch((error: Error) => tell(error.message));
    void telemetry.track('workspace.cloned', { via: 'clone-repo' });
    // Whoever has gone on to another folder meanwhile, or is at work, stays there until they say so.
    const isFree = (await goingOnWith(window)).sentences.length === 0;
    const isOpen = isFree && activeWorkspace() === before;
    if (isOpen) openWorkspace(folderPath, { by: window });
    return { folderPath, isOpen };
  });
}

/** Some servers name a first branch that nobody has pushed, as "master" beside "main": git leaves the folder empty then. */
async function checkOutAny(folder: string): Promise<void> {
  if (await readAny(['rev-parse', '--verify', 'HEAD'], { folder })) return;
  const newest = ['for-each-ref', '--sort=-committerdate', '--count=1', '--format=%(refname:lstrip=3)'];
  const branch = (await readAny([...newest, 'refs/remotes'], { folder })).trim();
  if (branch) await begin(['switch', branch], { folder });
}

/** Git writes its counts over each other: each is a line of its own here. */
function linesOf(tell: (line: string) => void): (text: string) => void {
  let rest = '';
  return (text) => {
    const lines = (rest + text).split(/[\r\n]/);
    rest = lines.pop()!;
    for (const line of lines) if (line.trim()) tell(withoutCredentials(line.trim()));
  };
}

const REASONS: readonly (readonly [RegExp, string])[] = [
  UNKNOWN_SERVER,
  [
    /authentication failed|could not read username|terminal prompts disabled|returned error: 40[13]/i,
    'Authentication failed. For private HTTPS repositories, provide username and token/app password.',
  ],
  [
    /permission denied \(/i,
    'SSH authentication failed. Configure SSH keys for this host or use an HTTPS repository URL with token.',
  ],
];

const explain = reword((said) => {
  const known = REASONS.find(([sign]) => sign.test(said))?.[1];
  // Of the rest only the last lines say why; the others count what went well.
  const reason = said
    .split(/[\r\n]+/)
    .filter((line) =>
      /^(?:fatal|error|remote|ssh):(?! (?:Enumerating|Counting|Compressing|Total)\b)/i.test(line),
    );
  return known ?? (reason.join('\n') || said);
});
