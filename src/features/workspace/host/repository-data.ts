/**
 * Tells git's own data from the files of a project. Whoever writes there decides which programs git starts, and any
 * folder that looks like a repository is one to git.
 */
import { basename, dirname, join } from 'node:path';
import { targetAt } from '../../../real-path.ts';

/** Characters that the file system of a Mac leaves out when it compares names. */
const UNSEEN = /\p{Default_Ignorable_Code_Point}/gu;

/** What a name stands for on any system: Windows drops periods and blanks at its end. */
const plainName = (name: string): string =>
  name
    .replace(UNSEEN, '')
    .replace(/[. ]+$/, '')
    .toLowerCase();

/** Whether an absolute path belongs to a repository's own data, or would make a folder a repository. */
export function isRepositoryData(path: string): boolean {
  if (path.split(/[\\/]/).some((name) => /^(?:\.git|git~\d+)$/.test(plainName(name)))) return true;
  if (plainName(basename(path)) === 'head' && !targetAt(path)?.isDirectory()) return true;
  return isInBare(dirname(path), basename(path));
}

/** Without these a folder with a `HEAD` is no repository yet. */
const MISSING_PARTS = ['objects', 'refs', 'commondir'];

/** Whether one of the folders above is a repository itself, or becomes one by what is written below it. */
function isInBare(folder: string, below: string): boolean {
  const has = (name: string) => targetAt(join(folder, name)) !== undefined;
  // People keep working trees inside the repository that they belong to.
  if (has('.git')) return false;
  if (targetAt(join(folder, 'HEAD'))?.isDirectory() === false) {
    if (MISSING_PARTS.includes(plainName(below))) return true;
    if (has('commondir') || (has('objects') && has('refs'))) return true;
  }
  return dirname(folder) !== folder && isInBare(dirname(folder), basename(folder));
}
