/** The files of the open folder: their names, and word of every change for whoever works with them. */

import { openNews } from '../../../news.ts';
import type { FilesChange } from '../channels.ts';
import { onWorkspaceChange } from './active.ts';
import { type FolderFiles, followFolder } from './folder-files.ts';
import { findGitFolder, followRepository } from './repository.ts';

let open: (FolderFiles & { readonly root: string }) | undefined;

const changed = openNews<[FilesChange]>();
/** Runs a moment after something in the open folder has changed, whoever changed it. */
export const onFilesChange = changed.on;

const written = openNews<[path: string]>();
/** Runs after the workbench itself has written, renamed or deleted something, for the person or the agent. */
export const onWritten = written.on;

/** For handlers whose path the guard has let through: there is an open folder. */
export const openFiles = (): FolderFiles => open!;

export function followOpenFolder(): void {
  onWorkspaceChange(({ to }) => {
    if (open?.root === to) return open.readAgain();
    open?.close();
    open = { root: to, ...follow(to) };
  });
}

/** The files of a folder and the state of its repository, told together. */
function follow(root: string): FolderFiles {
  let git = false;
  const files = followFolder(root, (change) => {
    if (change.folders.includes(root) && findGitFolder(root) !== repository.place) followAnew();
    if (git || change.folders.length) changed.tell({ root, ...change, git });
    git = false;
  });
  const hearGit = (isGone: boolean) => {
    if (isGone) followAnew();
    git = true;
    files.touch();
  };
  const followAnew = () => {
    repository.close();
    repository = followRepository(root, hearGit);
    git = true;
  };
  let repository = followRepository(root, hearGit);
  return {
    ...files,
    touch(path) {
      files.touch(path);
      if (path) written.tell(path);
    },
    readUnheard() {
      const isUnheard = files.readUnheard();
      if (isUnheard || !repository.isHeard) hearGit(false);
      return isUnheard;
    },
    close() {
      files.close();
      repository.close();
    },
  };
}
