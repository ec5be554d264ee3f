/** Merges: beginning one, settling its conflicts file by file, and finishing it or taking it back. */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { gitChannels, type ResolveStrategy } from '../channels.ts';
import { existingBranch } from './branches.ts';
import { exactly, git, gitOnline, openFolder, read } from './git.ts';
import { withSubmodules } from './submodules.ts';
import { repository } from './working-tree.ts';

const STRATEGIES: readonly ResolveStrategy[] = ['ours', 'theirs', 'mark-resolved'];

export function registerMerge(bridge: Bridge): void {
  bridge.handle(gitChannels.gitMergeStatus, async () => {
    const { isMerging, conflicts } = await repository();
    return {
      mergeInProgress: isMerging,
      conflicts: [...conflicts],
      canContinue: isMerging && !conflicts.length,
      summary: summaryOf(isMerging, conflicts.length),
    };
  });

  bridge.handle(gitChannels.gitMergeBranch, async ({ branch }) => {
    openFolder();
    const wanted = existingBranch(branch, 'Select a branch to merge');
    const now = await repository();
    if (now.branch === wanted) throw new Refusal(`Already on ${wanted} — pick another branch to merge`);
    if (now.isMerging) throw new Refusal('A merge is already in progress. Continue or Abort first.');
    // By its full name no tag is taken for it; in the message it has the short one.
    const into = now.branch && !/^(?:main|master)$/.test(now.branch) ? ` into ${now.branch}` : '';
    const message = `Merge branch '${wanted}'${into}`;
    const output = await withSubmodules(() =>
      gitOnline(['merge', '-m', message, `refs/heads/${wanted}`]).catch(refuseWithConflicts),
    );
    return { output: output || `Merged ${wanted}`, conflicts: [] };
  });

  bridge.handle(gitChannels.gitMergeAbort, async () => {
    if (!(await repository()).isMerging) throw new Refusal('No merge in progress to abort');
    return { output: (await gitOnline(['merge', '--abort'])) || 'Merge aborted' };
  });

  bridge.handle(gitChannels.gitMergeContinue, async () => {
    const { isMerging, conflicts } = await repository();
    if (!isMerging) throw new Refusal('No merge in progress');
    if (conflicts.length) {
      const message = `Still ${conflicts.length} unresolved conflict file(s)`;
      throw new Refusal(message, { conflict: true, conflicts });
    }
    const output = await git(['merge', '--continue']).catch(() => git(['commit', '--no-edit']));
    return { output: output || 'Merge completed' };
  });

  bridge.handle(gitChannels.gitResolveConflict, async ({ filePath, strategy }) => {
    openFolder();
    if (!filePath?.trim()) throw new Refusal('Missing conflict file path');
    const asked = String(strategy ?? '')
      .trim()
      .toLowerCase();
    const way = STRATEGIES.find((known) => known === asked);
    if (!way) throw new Refusal('strategy must be ours, theirs, or mark-resolved');
    await settle(filePath, way);
    const { conflicts } = await repository();
    const done = way === 'mark-resolved' ? 'Marked resolved' : `Resolved with ${way}`;
    return { conflicts: [...conflicts], message: `${done}: ${filePath}` };
  });
}

function summaryOf(isMerging: boolean, conflicts: number): string {
  if (!isMerging) return 'No merge in progress';
  if (!conflicts) return 'Conflicts resolved — click Continue Merge';
  return `${conflicts} conflict file(s) — pick Ours/Theirs or edit, then Continue`;
}

/** How the index numbers the texts of the two sides. */
const STAGES = { ours: 2, theirs: 3 };

async function settle(path: string, way: ResolveStrategy): Promise<void> {
  const place = exactly(path);
  if (way !== 'mark-resolved') {
    const texts = await read(['ls-files', '--unmerged', '-z', '--', place]);
    const isThere = texts.split('\0').some((line) => line.split('\t')[0]!.endsWith(` ${STAGES[way]}`));
    // Git would take it as it is staged, and what has been written since would be gone.
    if (!texts) throw new Refusal(`${path} is not in conflict any more`);
    // A side that has deleted the file wants it gone.
    if (!isThere) return void (await git(['rm', '--quiet', '--force', '--', place]));
    await gitOnline(['checkout', `--${way}`, '--', place]);
  }
  await git(['add', '--all', '--', place]);
}

/** Tells a merge that waits for the person from one that could not begin. */
export async function refuseWithConflicts(error: unknown): Promise<never> {
  const { conflicts } = await repository();
  if (!(error instanceof Refusal) || 'asks' in error.fields) throw error;
  const isConflict = conflicts.length || /conflict|automatic merge failed/i.test(error.message);
  throw isConflict ? new Refusal(error.message, { conflict: true, conflicts }) : error;
}
