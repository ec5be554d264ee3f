/** Creates project folders: new ones, and copies of the open one. */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { cp, lstat, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { liesIn, realPath } from '../../../real-path.ts';
import { personalFolder } from '../../../shell/folders.ts';
import { DISPLAY_NAME } from '../../messages/messages.ts';
import { sanitizeProjectFolderName } from '../project-name.ts';
import { findGitFolder } from './repository.ts';
import { refusalFor } from './text.ts';

/** Whether all sorts of a person's files lie here: it is a folder that the system has for them, or one above. */
export const isForEverything = (folder: string): boolean =>
  (['Documents', 'Desktop', 'Downloads'] as const).some((kind) => liesIn(folder, personalFolder(kind)));

/** Whether more than one project lies here: all sorts of files, or repositories side by side. */
export const isForMany = (folder: string): boolean => isForEverything(folder) || holdsRepositories(folder);

/** A project without one of its own may have brought in another's: it has a page or a package, too. */
function holdsRepositories(folder: string): boolean {
  const names = readdirSync(folder);
  const isOne = names.some((name) => /^(?:index\.html?|package\.json)$/i.test(name));
  return !isOne && !findGitFolder(folder) && names.some((name) => existsSync(join(folder, name, '.git')));
}

/**
 * What a file belongs to: the open folder. Where that is for many projects, it is the outermost folder below that is not, or
 * else the one in which the file lies.
 */
export function projectAround(file: string, folder: string): string {
  if (!isForMany(folder) || !liesIn(folder, file)) return folder;
  let project = dirname(file);
  while (!isForMany(project) && !isForMany(dirname(project))) project = dirname(project);
  return project;
}

export interface Project {
  readonly folderPath: string;
  readonly folderName: string;
  readonly parentPath: string;
}

/** Creates a folder with a first README; a number tells it from others of its name. */
export function createProject(name: string, parentPath: string): Project {
  const wanted = join(parentPath, sanitizeProjectFolderName(name));
  try {
    const tooMany = 'Too many folders with that name. Choose a different project name.';
    const folderPath = makeFolder(wanted, 99, tooMany);
    const folderName = basename(folderPath);
    writeFileSync(join(folderPath, 'README.md'), readme(folderName));
    return { folderPath, folderName, parentPath };
  } catch (error) {
    throw refusalFor(error, wanted);
  }
}

/** Makes a folder at a path, or beside what stands there; says `tooMany` where so many do. */
export function makeFolder(path: string, most: number, tooMany: string): string {
  mkdirSync(dirname(path), { recursive: true });
  const free = freePath(path, most);
  if (!free) throw new Refusal(tooMany);
  mkdirSync(free);
  return free;
}

/** The path itself, or the first with a number at its end at which nothing stands: `app`, `app-2` … Empty after so many. */
export function freePath(path: string, most = Number.POSITIVE_INFINITY): string {
  for (let number = 1; number <= most; number++) {
    const candidate = number === 1 ? path : `${path}-${number}`;
    if (!existsSync(candidate)) return candidate;
  }
  return '';
}

const readme = (name: string) => `# ${name}

Created with **${DISPLAY_NAME} (QAV)**.

## Next steps

- Describe your app in the AI panel (Agent mode)
- Or create files from the Explorer sidebar
- Use **View → Toggle Live Preview** after you add a web page
`;

/** Copies a file, or a folder with everything in it; files of the same name at the target are replaced. */
export async function copyWhole(from: string, to: string): Promise<string> {
  const target = resolve(to);
  if (liesIn(realPath(from), realPath(target))) {
    throw new Refusal('A folder cannot be copied into itself. Choose a place outside it.');
  }
  const isNew = !existsSync(target);
  try {
    // Links inside the folder keep leading to their neighbours, not back to the original.
    const filter = (path: string) => path === from || canBeCopied(path);
    await cp(from, target, { recursive: true, verbatimSymlinks: true, filter });
  } catch (error) {
    // Half a copy is none, and may have filled the disk.
    if (isNew) await rm(target, { recursive: true, force: true }).catch(() => {});
    throw refusalFor(error, target);
  }
  return target;
}

/** Not a device, and not what running programs talk through. */
async function canBeCopied(path: string): Promise<boolean> {
  const found = await lstat(path);
  return found.isFile() || found.isDirectory() || found.isSymbolicLink();
}
