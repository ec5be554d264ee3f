/** What has changed, what is staged, and what was committed. */
import { basename, join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { readText } from '../../../real-path.ts';
import { isSecretFile } from '../../secrets/files.ts';
import { holdsPrivateKey } from '../../secrets/forms.ts';
import { holdsSecret } from '../../secrets/texts.ts';
import { HEALTH_PROBE } from '../../workspace/host/folder-files.ts';
import { isForEverything } from '../../workspace/host/projects.ts';
import { beginningOf } from '../../workspace/host/reading.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { isCode } from '../../workspace/language.ts';
import { gitChannels } from '../channels.ts';
import { shortStatus } from '../status.ts';
import { stageSettled } from './conflicts.ts';
import { treesIn } from './consent.ts';
import { diffOf } from './differences.ts';
import {
  begin,
  exactly,
  git,
  isNoRepository,
  openFolder,
  read,
  readAny,
  refuseWithoutRepository,
  reword,
  stage,
} from './git.ts';
import { repository } from './repository.ts';

/** Makes the first, empty commit where git does not know the person. Before their own commits they are asked. */
const NOBODY = { email: 'quorvia@quorvia.invalid', name: 'QAV IDE' };

const MOST_COMMITS = 30;

export function registerWorkingTree(bridge: Bridge): void {
  bridge.handle(gitChannels.getGitStatus, async () => {
    const { root, branch, upstream, files } = await repository().catch(
      refuseWithoutRepository('This folder is not a Git repository. Click Init Repo, then create a branch.'),
    );
    const head = `## ${branch || 'HEAD (no branch)'}${upstream ? `...${upstream}` : ''}`;
    return { status: `${head}\n${shortStatus(files)}`.trim(), root };
  });
  bridge.handle(gitChannels.getGitFiles, async () => ({ files: [...(await repository()).files] }));
  bridge.handle(gitChannels.gitInit, initialise);
  bridge.handle(gitChannels.gitStageFile, async ({ filePath, oldPath }) => {
    const path = given(filePath);
    // The old name of a file is staged with the new one, unless it has been already.
    const isOldKnown = oldPath && (await read(['ls-files', '-z', '--', exactly(oldPath)]));
    const { secrets, others } = await newFilesIn(exactly(path));
    // Who stages the file itself, or a folder of nothing else, wants it there.
    const left = others ? secrets : [];
    await stage([path, ...(isOldKnown ? [oldPath] : [])].map(exactly), left);
    return left.length ? { left } : {};
  });
  bridge.handle(gitChannels.gitStageAll, async () => {
    // What is in conflict is settled file by file: staged as it stands, its marks would be committed.
    const { conflicts, root } = await repository();
    if (isForEverything(openFolder())) {
      throw new Refusal('All of your files lie here. Stage those that belong to the commit one by one.');
    }
    // One that was begun there by mistake goes around them all: only those of the project are meant.
    const place = isForEverything(root) ? '.' : ':(top)';
    const { secrets } = await newFilesIn(place);
    await stage([place, `:(top,glob,exclude)**/${HEALTH_PROBE}`], [...conflicts, ...secrets]);
    return {
      ...(secrets.length && { left: secrets }),
      ...(place === '.' && { within: basename(openFolder()) }),
    };
  });
  bridge.handle(gitChannels.gitUnstageFile, async ({ filePath, oldPath }) => {
    await git(['reset', '--quiet', '--', ...[given(filePath), oldPath ?? []].flat().map(exactly)]);
    return {};
  });
  bridge.handle(gitChannels.gitUnstageAll, async () => {
    await git(['reset', '--quiet', '--', ':(top)']);
    return {};
  });
  bridge.handle(gitChannels.gitDiffFile, ({ filePath, oldPath }) => diffOf(given(filePath), oldPath));

  bridge.handle(gitChannels.gitCommit, async ({ message }) => {
    const words = message?.trim();
    if (!words) throw new Refusal('Commit message is required');
    const conflicts = await stageSettled();
    if (conflicts.length) throw new Refusal('Settle the conflicts first', { conflict: true, conflicts });
    // Who has nothing to commit need not say who they are.
    await git(['commit', '--dry-run']).catch(explainNothingStaged);
    return { output: await git(['commit', '-m', words]) };
  });
  bridge.handle(gitChannels.gitSetAuthor, async ({ name, email }) => {
    if (!name?.trim() || !email?.trim()) throw new Refusal('Enter a name and an e-mail address');
    await git(['config', '--global', 'user.name', name.trim()]);
    await git(['config', '--global', 'user.email', email.trim()]);
    return {};
  });
  bridge.handle(gitChannels.getGitHistory, async () => {
    const log = await read(['log', '-z', '-n', `${MOST_COMMITS}`, '--format=%h %s']);
    const commits = log
      .split('\0')
      .filter(Boolean)
      .map((line) => ({ hash: line.split(' ', 1)[0]!, message: line.slice(line.indexOf(' ') + 1) }));
    return { commits };
  });
}

/** In bytes. */
const BEGINNING = 4_000;

/** What starts tools for the agent mostly has their keys in it; private ones come under any name, as "shop-4f2a1b.json". */
const holdsKeys = (path: string): boolean =>
  basename(path).toLowerCase() === 'mcp.json'
    ? holdsSecret(readText(path))
    : !isCode(path) && holdsPrivateKey(beginningOf(path, BEGINNING) ?? '');

/** What the agent keeps in mind may tell of customers, and nobody has written that for others. */
const MEMORIES = /(?:^|\/)\.qav\/memories\.json$/;

/** Where git does not leave them out, new files of secrets would be published with all the others. */
async function newFilesIn(place: string, folder = openFolder()) {
  const others = ['ls-files', '--others', '--exclude-standard', '--full-name', '-z'];
  const paths = (await read([...others, '--', place], { folder })).split('\0').filter(Boolean);
  const root = findWorkingTree(folder)?.root ?? folder;
  const secrets = paths.filter(
    (path) => isSecretFile(path) || MEMORIES.test(path) || holdsKeys(join(root, path)),
  );
  return { secrets, others: paths.length - secrets.length };
}

/**
 * For a command of the agent's: whoever lets it add "." sees no file's name. Runs it, takes new files of secrets that it has staged
 * without naming them out again, and gives these back.
 */
export async function withoutNewSecrets<T>(
  command: string,
  run: () => Promise<T>,
  [folder, ...others] = treesIn(command),
): Promise<[T, string[]]> {
  if (!folder || !/\bgit\b.*\s(?:add|stage)\b/.test(command)) return [await run(), []];
  const look = () =>
    newFilesIn(':(top)', folder).then(
      ({ secrets }) => secrets,
      () => [],
    );
  const before = (await look()).filter((path) => !command.includes(basename(path)));
  const [result, out] = await withoutNewSecrets(command, run, others);
  const still = new Set(before.length ? await look() : []);
  const staged = before.filter((path) => !still.has(path));
  const isOut =
    staged.length > 0 &&
    (await git(['reset', '--quiet', '--', ...staged.map(exactly)], { folder }).then(
      () => true,
      () => false,
    ));
  return [result, isOut ? [...staged, ...out] : out];
}

function given(path: string | undefined): string {
  if (!path?.trim()) throw new Refusal('Missing file path');
  return path;
}

async function initialise() {
  openFolder();
  const isOne = await repository().catch((error) => {
    if (!isNoRepository(error)) throw error;
  });
  if (isOne) {
    return { already: true, message: 'Already a Git repository' };
  }
  await begin(['init']);
  const who: string[] = [];
  for (const field of ['email', 'name'] as const) {
    if (!(await readAny(['config', '--get', `user.${field}`]))) {
      who.push('-c', `user.${field}=${NOBODY[field]}`);
    }
  }
  await git([...who, 'commit', '--allow-empty', '-m', 'Initial commit']).catch(() => {});
  return { message: 'Initialized Git repository' };
}

/** Git lists every changed file before it comes to the point. */
const explainNothingStaged = reword((said) =>
  /^no(?:thing| changes) added to commit/m.test(said)
    ? 'Nothing is staged. Stage the files that belong to the commit first.'
    : said,
);
