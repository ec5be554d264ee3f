/**
 * Merges: beginning one, settling its conflicts file by file, and finishing it or taking it back. What else git leaves half
 * done, somebody has begun in a terminal; it ends in the same way.
 */
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { entryAt, readText } from '../../../real-path.ts';
import { someOf } from '../../../text.ts';
import { type GitChangedFile, gitChannels, type ResolveStrategy, type Underway } from '../channels.ts';
import { isStaged, listOf } from '../status.ts';
import { existingBranch } from './branches.ts';
import { changedSince, lookAtConflicts, settle, stageSettled } from './conflicts.ts';
import { exactly, gitOnline, openFolder, read, readAny, requireSure, reword } from './git.ts';
import { waysIn } from './looking.ts';
import { type Repository, repository } from './repository.ts';
import { withSubmodules } from './submodules.ts';

const STRATEGIES: readonly ResolveStrategy[] = ['ours', 'theirs', 'mark-resolved'];

export function registerMerge(bridge: Bridge): void {
  bridge.handle(gitChannels.gitMergeStatus, async () => {
    const now = await repository();
    const { underway, areSidesTurned, conflicts } = now;
    return {
      mergeInProgress: underway !== undefined,
      underway,
      areSidesTurned,
      conflicts: [...conflicts],
      canContinue: underway !== undefined && !conflicts.length,
      summary: summaryOf(now),
    };
  });

  bridge.handle(gitChannels.gitMergeBranch, async ({ branch }) => {
    const wanted = existingBranch(branch, 'Select a branch to merge');
    const now = await repository();
    if (now.branch === wanted) throw new Refusal(`Already on ${wanted} — pick another branch to merge`);
    // By its full name no tag is taken for it; in the message it has the short one.
    const into = now.branch && !/^(?:main|master)$/.test(now.branch) ? ` into ${now.branch}` : '';
    const message = `Merge branch '${wanted}'${into}`;
    const output = await withSubmodules(() => merge(`refs/heads/${wanted}`, '-m', message));
    return { output: output || `Merged ${wanted}`, conflicts: [] };
  });

  bridge.handle(gitChannels.gitMergeAbort, async ({ sure }) => {
    const now = await repository();
    const { root, underway, files } = now;
    if (!underway) throw new Refusal('No merge in progress to abort');
    const changed = await changedSince(root).catch(() => files.map(({ filePath }) => filePath));
    // A rebase also takes what has been changed beside it; the others leave that alone.
    const isTaken = (file: GitChangedFile) => underway === 'rebase' || isStaged(file);
    const taken = files.filter(isTaken).map(({ filePath }) => filePath);
    const lost = [...taken.filter((path) => changed.includes(path)), ...(await settledBefore())];
    if (lost.length) {
      const title = `Abort the ${underway}?`;
      const message = `What has been changed in ${listOf(lost)} since it began would be lost.`;
      requireSure(sure, { title, message, confirmLabel: 'Abort', danger: true });
    }
    return { output: (await gitOnline([underway, '--abort'])) || 'Merge aborted' };
  });

  bridge.handle(gitChannels.gitMergeContinue, async () => {
    const { underway } = await repository();
    if (!underway) throw new Refusal('No merge in progress');
    const conflicts = await stageSettled();
    if (conflicts.length) {
      const message = `Still ${conflicts.length} unresolved conflict file(s)`;
      throw new Refusal(message, { conflict: true, conflicts });
    }
    const output =
      underway === 'merge'
        ? await gitOnline(['merge', '--continue']).catch(() => gitOnline(['commit', '--no-edit']))
        : await goOn(underway).catch(refuseWithConflicts).catch(tellOfNext);
    return { output: output || 'Merge completed' };
  });

  bridge.handle(gitChannels.gitResolveConflict, async ({ filePath, strategy, sure }) => {
    if (!filePath?.trim()) throw new Refusal('Missing conflict file path');
    const asked = String(strategy ?? '')
      .trim()
      .toLowerCase();
    const way = STRATEGIES.find((known) => known === asked);
    if (!way) throw new Refusal('strategy must be ours, theirs, or mark-resolved');
    const { marked, edited } = await lookAtConflicts(await repository(), 'question');
    if (way === 'mark-resolved' && marked.includes(filePath)) {
      const message = `${filePath} still holds the marks of a conflict (<<<<<<<, ======= or >>>>>>>).`;
      requireSure(sure, { title: 'Mark as resolved?', message, confirmLabel: 'Mark anyway' });
    }
    if (way !== 'mark-resolved' && edited.includes(filePath)) {
      const title = 'Replace what you have written?';
      const message = `No marks of a conflict are left in ${filePath}. What stands there now would be lost.`;
      requireSure(sure, { title, message, confirmLabel: 'Replace', danger: true });
    }
    await settle(filePath, way);
    const { conflicts } = await repository();
    const done = way === 'mark-resolved' ? 'Marked resolved' : `Resolved with ${way}`;
    return { conflicts: [...conflicts], message: `${done}: ${filePath}` };
  });
}

/** Commits that a rebase has made by now, but for those that only have another place: their conflicts somebody has settled. */
async function settledBefore(): Promise<string[]> {
  const { place } = await waysIn(openFolder());
  const [onto, before] = ['onto', 'orig-head'].map((name) =>
    readText(join(place, 'rebase-merge', name)).trim(),
  );
  if (!onto) return [];
  const made = ['--cherry-pick', '--right-only', '--end-of-options', `${before}...HEAD`, `^${onto}`];
  const subjects = await readAny(['log', '--format=%s', ...made]);
  return subjects
    .split('\n')
    .filter(Boolean)
    .map((subject) => `the commit “${subject}”`);
}

export async function merge(other: string, ...options: readonly string[]): Promise<string> {
  const { root, underway } = await repository();
  if (underway) throw new Refusal(stillUnderway(underway));
  const base = (await readAny(['merge-base', 'HEAD', other])).trim();
  const own = await ownFilesIn(other, { root, base });
  if (own.length) {
    throw new Refusal(
      `It would replace files of yours that are not in git: ${someOf(own)}. Rename them first.`,
    );
  }
  // Before the first commit git would fail with "merge.ff = false", which many have set for all others.
  const way = base ? [] : ['--ff'];
  return gitOnline(['merge', ...way, ...options, other]).catch(refuseWithConflicts);
}

/** As many as a command surely takes. */
const MOST_PATHS = 100;

/** Git itself keeps only those that it does not leave out: a `.env` would be gone as soon as a colleague commits one. */
async function ownFilesIn(other: string, { root, base }: { root: string; base: string }): Promise<string[]> {
  const list = async (...args: readonly string[]) =>
    (await read(args, { folder: root })).split('\0').filter(Boolean);
  const differing = (...sides: readonly string[]) =>
    list('diff', '--name-only', '--no-renames', '--ignore-submodules', '-z', ...sides);
  const lacking = await differing('--cached', '--diff-filter=D', other);
  // What has only been taken out here stays out.
  const theirs = base && lacking.length ? new Set(await differing(base, other)) : undefined;
  const coming = lacking.filter((name) => theirs?.has(name) ?? true);
  // A folder that a file takes the place of, git keeps by itself.
  const isInTheWay = (path: string) => entryAt(join(root, path))?.isDirectory() === false;
  const inTheWay = [...new Set(coming.flatMap(withFolders))].filter(isInTheWay);
  if (!inTheWay.length) return [];
  return list('ls-files', '--others', '-z', '--', ...inTheWay.slice(0, MOST_PATHS).map(exactly));
}

/** `a/b/c` with `a` and `a/b`. */
const withFolders = (path: string) => path.split('/').map((_, at, names) => names.slice(0, at + 1).join('/'));

/** Of a commit whose changes are all there already nothing is left, as a rebase sees by itself. */
const goOn = (underway: Underway) =>
  gitOnline([underway, '--continue']).catch((error: Error) => {
    if (!/is now empty/.test(error.message)) throw error;
    return gitOnline([underway, '--skip']);
  });

/** It goes on from commit to commit. */
const tellOfNext = reword((said) =>
  /^CONFLICT /m.test(said) ? 'The next commit has conflicts too — resolve them, then Continue' : said,
);

export const stillUnderway = (what: Underway): string =>
  `A ${what} is already in progress. Continue or Abort first.`;

function summaryOf({ underway, areSidesTurned, conflicts }: Repository): string {
  if (!underway) return 'No merge in progress';
  if (!conflicts.length) {
    return underway === 'merge'
      ? 'Conflicts resolved — click Continue Merge'
      : 'No conflicts — click Continue';
  }
  const own = areSidesTurned ? 'Mine' : 'Ours';
  return `${conflicts.length} conflict file(s) — pick ${own}/Theirs or edit, then Continue`;
}

/** Tells a merge that waits for the person from one that could not begin. */
async function refuseWithConflicts(error: unknown): Promise<never> {
  const { conflicts } = await repository();
  if (!(error instanceof Refusal) || 'asks' in error.fields) throw error;
  const isConflict = conflicts.length || /conflict|automatic merge failed/i.test(error.message);
  throw isConflict ? new Refusal(error.message, { conflict: true, conflicts }) : error;
}
