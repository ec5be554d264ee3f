/**
 * What lies in a folder and is harmless until a command comes to it, which then does something else than it says: `npm ci` and
 * `rm -r build/*` empty whatever folder a link of that name leads to, and of "*.txt" a program takes "-e1e sh a.txt" for an option.
 */
import { accessSync, constants, readdirSync, readlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { entryAt, liesIn, realPath } from '../../../real-path.ts';
import type { Brought } from '../../consent/host/consent.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { wholeTree } from '../../workspace/host/open-files.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { flattenDirTree, flattenFileTree } from '../../workspace/tree.ts';
import { bringing } from './bringing.ts';

export async function trapsForCommands(): Promise<Brought['programs']> {
  const tree = await wholeTree();
  const folders = flattenDirTree(tree);
  const folder = activeWorkspace();
  const own = realPath(findWorkingTree(folder)?.root ?? folder);
  const links = folders
    .filter(({ isLink, fullPath }) => isLink && entryAt(fullPath)?.isSymbolicLink())
    .map(({ fullPath }) => fullPath)
    // No stranger knows what the person's home is called.
    .filter((path) => !liesIn(homedir(), readlinkSync(path)) && !liesIn(own, realPath(path)))
    .filter((path) => holdsOwn(realPath(path)));
  const options = [...folders, ...flattenFileTree(tree)].filter(({ name }) => name.startsWith('-'));
  return [
    // A yes counts for this place alone.
    ...links.map((path) => ({
      purpose: 'Folders elsewhere: what a program writes or deletes here, it does there',
      what: `${relative(folder, path)} → ${realPath(path)}`,
      inside: dirname(path),
    })),
    ...bringing(
      'Names that programs take for options',
      options.map(({ fullPath }) => fullPath),
    ).programs,
  ];
}

/** Whether the person may change something there: unlike in the store of a package manager, to which each build has a new link. */
function holdsOwn(folder: string): boolean {
  const may = (mode: number, path = folder): boolean => {
    try {
      accessSync(path, mode);
      return true;
    } catch {
      return false;
    }
  };
  const { R_OK, W_OK } = constants;
  return may(W_OK) || !may(R_OK) || readdirSync(folder).some((name) => may(W_OK, join(folder, name)));
}
