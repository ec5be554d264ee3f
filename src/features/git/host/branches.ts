/** Local branches: which there are, a new one, and going to another. */
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isWithin } from '../../workspace/paths.ts';
import { gitChannels } from '../channels.ts';
import { filesInSettings } from './consent.ts';
import { exactly, git, gitOnline, openFolder, read, refuseWithoutRepository, requireSure } from './git.ts';
import { hooksAmongFiles, WITHOUT_HOOKS } from './hooks.ts';
import { waysIn } from './looking.ts';
import { repository } from './repository.ts';
import { type Setting, withoutFilters } from './settings.ts';
import { KEEPING, withSubmodules } from './submodules.ts';

const INVALID = 'Invalid branch name (use letters, numbers, -, _, /, .)';

const LEAVING = {
  title: 'Leave commits behind?',
  message:
    'The last commits here belong to no branch and would be lost. To keep them, create a branch first.',
  confirmLabel: 'Leave them',
  danger: true,
};

export function registerBranches(bridge: Bridge): void {
  bridge.handle(gitChannels.getGitBranches, async () => {
    const lines = await read([
      'for-each-ref',
      '--format=%(HEAD)%(objectname) %(refname:lstrip=2)',
      'refs/heads',
    ]);
    const branches = lines
      .split('\n')
      .filter(Boolean)
      .map((line) => {
        const [tip = '', name = ''] = line.slice(1).split(' ');
        return { name, tip, current: line.startsWith('*') };
      });
    return { branches };
  });

  bridge.handle(gitChannels.gitCreateBranch, async ({ name }) => {
    const wanted = name?.trim();
    if (!wanted) throw new Refusal('Branch name is required');
    if (!/^(?!-)[\p{L}\p{M}\d_./-]+$/u.test(wanted)) throw new Refusal(INVALID);
    const there = await read([
      'for-each-ref',
      '--format=%(refname:lstrip=2)',
      `refs/remotes/*/${wanted}`,
    ]).catch(() => '');
    // Who names a colleague's branch wants to see that, and would take the new one for it.
    if (there) throw new Refusal(`There is "${there.split('\n')[0]}" already. "Switch" leads there.`);
    const noRepository = 'Not a Git repository. Click Init Repo first, then Create branch.';
    await git(['switch', '--create', wanted]).catch(refuseWithoutRepository(noRepository));
    return {};
  });

  bridge.handle(gitChannels.gitSwitchBranch, async ({ name, sure }) => {
    const wanted = existingBranch(name, 'Branch name is required');
    if (await isOnNoBranch()) requireSure(sure, LEAVING);
    const ref = await refOf(wanted);
    const hasNewHooks = ref !== '' && (await changesHooks(ref));
    const ways = await waysIn(openFolder());
    const files = ref ? await filesBetween('HEAD', ref).catch(() => []) : [];
    const isOther = (setting: Setting) =>
      filesInSettings({ ...ways, settings: [setting] }).some((path) =>
        files.some((file) => isWithin(path, file)),
      );
    const quietly = [...(hasNewHooks ? WITHOUT_HOOKS : []), ...withoutFilters(ways.settings.filter(isOther))];
    await withSubmodules(() =>
      gitOnline([...quietly, 'switch', KEEPING, wanted]).catch((error: Error) => {
        if (!/a branch is expected/.test(error.message)) throw error;
        // A tag can be looked at too. Without the dashes a file of that name would lose its changes.
        return gitOnline([...quietly, 'checkout', KEEPING, wanted, '--']);
      }),
    );
    return { name: wanted, ...(hasNewHooks && { hasNewHooks }) };
  });
}

async function refOf(branch: string): Promise<string> {
  const places = ['heads', 'tags', 'remotes/*'].map((kind) => `refs/${kind}/${branch}`);
  return (await read(['for-each-ref', '--format=%(refname)', ...places])).split('\n')[0]!;
}

/** Those that read otherwise in one commit than in another. */
export async function filesBetween(one: string, other: string, folder = openFolder()): Promise<string[]> {
  const { top } = await waysIn(folder);
  const options = ['--name-only', '--no-renames', '-z', '--end-of-options'];
  const names = (await read(['diff', ...options, one, other, '--'], { folder })).split('\0');
  return names.flatMap((name) => (name ? join(top, name) : []));
}

/**
 * Whether other hooks come with a branch: git would start them at once, though one may only go there to look at somebody's pull
 * request.
 */
async function changesHooks(ref: string): Promise<boolean> {
  const { settings } = await waysIn(openFolder());
  const place = hooksAmongFiles(settings);
  if (!place) return false;
  // Husky has its own in a folder within that of the project's.
  const hooks = exactly(place.replace(/[\\/]_[\\/]?$/, ''));
  // Before the first commit there is nothing to compare with.
  return (await read(['diff', '--name-only', 'HEAD', ref, '--', hooks]).catch(() => 'all')) !== '';
}

/** Commits were made on a detached head: nothing would lead back to them. */
async function isOnNoBranch(): Promise<boolean> {
  if ((await repository()).branch) return false;
  return !(await read(['for-each-ref', '--count=1', '--contains', 'HEAD']));
}

/** A branch that the page names; it may come with the mark of the current one. */
export function existingBranch(name: string | undefined, missing: string): string {
  const wanted = (name ?? '').trim().replace(/^\*\s*/, '');
  if (!wanted) throw new Refusal(missing);
  // "+name" and ":name" would force or delete where a branch is pushed, and some prompts of shells run a name like a command.
  if (/^[-:+]|`|\$[({]/.test(wanted)) throw new Refusal(INVALID);
  return wanted;
}
