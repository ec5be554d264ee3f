/** The repository of the open folder as it stands now. */
import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { together } from '../../../in-turn.ts';
import type { Underway } from '../channels.ts';
import { type GitStatus, readGitStatus } from '../status.ts';
import { openFolder, read } from './git.ts';
import { waysIn } from './looking.ts';

export interface Repository extends GitStatus {
  /** Absolute; the open folder may lie deeper. */
  readonly root: string;
  readonly underway?: Underway;
  /**
   * Whether git calls "theirs" what the person has written: a rebase puts their commits on top of the others', and a stash their
   * changes. All else that has conflicts, like a merge with "--squash", has words ready for its commit.
   */
  readonly areSidesTurned: boolean;
}

/** What git leaves in its own folder until that is done. A rebase leaves others beside its own. */
const TRACES: readonly (readonly [file: string, of: Underway])[] = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply/rebasing', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
];

/** One look at the files serves the whole panel. */
export const repository = together(async (): Promise<Repository> => {
  const folder = openFolder();
  const [{ top, place }, status] = await Promise.all([
    waysIn(folder),
    read(['status', '--porcelain=v2', '--branch', '-z']),
  ]);
  const root = realpathSync.native(folder) === top ? folder : top;
  const found = readGitStatus(status);
  const underway = TRACES.find(([file]) => existsSync(join(place, file)))?.[1];
  return {
    ...found,
    root,
    underway,
    areSidesTurned: underway ? underway === 'rebase' : !existsSync(join(place, 'MERGE_MSG')),
  };
});
