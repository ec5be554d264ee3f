/**
 * The open folder, as the host knows it: one for the whole process. Every file, search, git and run request
 * is confined to it. Only `open.ts` changes it.
 */

export interface WorkspaceChange {
  readonly from: string;
  readonly to: string;
  /** The page switched by itself: what runs for the folder goes on. */
  readonly quiet: boolean;
  /** The folder's files are about to be indexed for search and for the agent. */
  readonly reindex: boolean;
}

let folder = '';
const followers: ((change: WorkspaceChange) => void)[] = [];

/** Absolute path of the open folder; empty while there is none. */
export const activeWorkspace = (): string => folder;

/** Runs after every opening of a folder, also of the one that is open already. */
export const onWorkspaceChange = (run: (change: WorkspaceChange) => void): void => void followers.push(run);

export function setActiveWorkspace(path: string, how: { quiet?: boolean; reindex?: boolean } = {}): void {
  const change = { from: folder, to: path, quiet: how.quiet ?? false, reindex: how.reindex ?? true };
  folder = path;
  for (const run of followers) run(change);
}
