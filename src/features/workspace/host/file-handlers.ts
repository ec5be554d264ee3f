/** Answers what the page asks about the files of the open folder. */
import { mkdirSync, readdirSync, renameSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, parse, resolve } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { openNews } from '../../../news.ts';
import { entryAt, liesIn, targetAt } from '../../../real-path.ts';
import { atomicWriteUtf8FileSync } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { type CreateEntryRequest, fileChannels, type SaveFileRequest } from '../channels.ts';
import { flattenFileTree } from '../tree.ts';
import { activePlace, activeWorkspace } from './active.ts';
import { destinationOf, entryPath, requireWorkspacePath } from './guard.ts';
import { followOpenFolder, onFilesChange, openFiles } from './open-files.ts';
import { copyWhole } from './projects.ts';
import {
  attempt,
  bytesFor,
  hashAt,
  hashOf,
  readTextFile,
  refusalFor,
  renewTime,
  type Shape,
  writeTextFile,
} from './text.ts';
import { isPersonal, registerUnasked } from './unasked.ts';

export interface SavedFile {
  readonly path: string;
  readonly content: string;
  readonly by: PageWindow;
}

const saved = openNews<[SavedFile]>();
const moved = openNews<[from: string, to: string]>();
const deleted = openNews<[path: string, by: PageWindow]>();

/** Runs after the page saved a file. */
export const onFileSaved = saved.on;
/** Runs after a file or folder was renamed; with real paths. */
export const onEntryMoved = moved.on;
/** Runs after the person deleted a file or folder; with its real path. */
export const onEntryDeleted = deleted.on;

/** The path that each window's save dialog returned last: the only one outside the folder it may write. */
const picked = new WeakMap<PageWindow, string>();

export const rememberPickedFile = (window: PageWindow, path: string): void =>
  void picked.set(window, resolve(path));

interface FilesHost {
  readonly bridge: Bridge;
  readonly userData: UserData;
  /** Puts back what the editor cannot keep of a file. */
  readonly shape: Shape;
}

export function registerFiles({ bridge, userData, shape }: FilesHost): void {
  const { handle } = bridge;
  registerUnasked({ bridge, userData });
  followOpenFolder();
  onFilesChange((change) => bridge.pushToAll(fileChannels.onFilesChanged, change));

  handle(fileChannels.listFolder, async (folder) => {
    requireWorkspacePath(folder);
    return { entries: await openFiles().list(folder).catch(refuse(folder)) };
  });

  handle(fileChannels.listFolderTree, async (folder) => {
    requireWorkspacePath(folder);
    // Folders below that cannot be read are empty; this one says why.
    await openFiles().list(folder).catch(refuse(folder));
    const listed = await openFiles().tree(folder);
    const paths = flattenFileTree(listed.tree).map(({ fullPath }) => fullPath);
    return { ...listed, isPersonal: isPersonal(paths) };
  });

  bridge.listen(fileChannels.lookForChanges, ({ everywhere }) => {
    if (!activeWorkspace()) return;
    if (everywhere) openFiles().readAgain();
    else openFiles().readUnheard();
  });

  handle(fileChannels.readFile, async (path) => {
    const resolvedPath = requireWorkspacePath(path);
    const mtimeMs = timeOf(resolvedPath);
    return { ...(await readTextFile(resolvedPath)), resolvedPath, mtimeMs };
  });

  handle(fileChannels.saveFile, (request, window) => {
    const path = saveTarget(request, window);
    const { content = '', base } = request;
    const there = base === undefined ? '' : hashAt(path);
    const bytes = attempt(path, () => bytesFor(path, content, shape));
    const hash = hashOf(bytes);
    if (there && there !== base && there !== hash) {
      throw new Refusal(`"${basename(path)}" has been changed by another program.`, { changed: true });
    }
    // Who saves out of habit would bring a file of the other branch into this one.
    if (!there && base === hash) {
      throw new Refusal(`"${basename(path)}" was deleted. "Save As" writes it again.`);
    }
    // A program may be writing on in a log, and whoever watches the file is to hear of the save.
    if (there === hash) renewTime(path);
    else writeTextFile(path, bytes);
    openFiles()?.touch(path);
    saved.tell({ path, content, by: window });
    return { mtimeMs: timeOf(path), hash };
  });

  handle(fileChannels.getFileTime, (path) => ({ mtimeMs: timeOf(requireWorkspacePath(path)) }));

  handle(fileChannels.createEntry, (request) => ({ fullPath: createEntry(request) }));

  handle(fileChannels.renameEntry, ({ targetPath, newName, parentPath }) => {
    // Nobody has typed the name of what is moved.
    const name = parentPath ? newName : newName?.trim();
    if (!targetPath || !name) throw new Refusal('Missing target or new name');
    if (/[\\/\0]/.test(name) || name === '.' || name === '..') throw new Refusal('Invalid name');
    const from = resolve(targetPath);
    const fullPath = join(parentPath || dirname(from), name);
    requireWorkspacePath(targetPath);
    requireWorkspacePath(fullPath);
    if (!entryAt(from)) throw new Refusal('Target does not exist');
    if (entryAt(fullPath) && !isOne(from, fullPath)) throw new Refusal('Destination already exists');
    const place = entryPath(from);
    attempt(from, () => renameSync(from, fullPath));
    openFiles().touch(from);
    openFiles().touch(fullPath);
    moved.tell(place, entryPath(fullPath));
    return { fullPath };
  });

  /** Where it really lies. */
  let copied = '';
  handle(fileChannels.copyEntry, ({ targetPath }) => {
    requireWorkspacePath(targetPath);
    copied = entryPath(targetPath);
    return {};
  });
  handle(fileChannels.pasteEntry, async ({ parentPath }) => {
    const from = copied;
    if (!from || !entryAt(from)) throw new Refusal('What was copied is no longer there');
    const fullPath = freePathFor(from, parentPath);
    requireWorkspacePath(fullPath);
    await copyWhole(from, fullPath);
    openFiles().touch(fullPath);
    return { fullPath };
  });

  handle(fileChannels.deleteEntry, async ({ targetPath }, by) => {
    requireWorkspacePath(targetPath, { allowRoot: false });
    // The path as it stands, not as its links lead: what a link points to stays.
    const target = resolve(targetPath);
    if (!entryAt(target)) throw new Refusal('Target does not exist');
    const place = entryPath(target);
    // On Windows a virus scanner or an indexer may hold a file for a moment.
    await rm(target, { recursive: true, maxRetries: 5 }).catch(refuse(target));
    openFiles().touch(target);
    deleted.tell(place, by);
    return {};
  });

  handle(fileChannels.findOriginal, (path) => {
    requireWorkspacePath(path);
    const place = entryPath(path);
    return { original: liesIn(activePlace(), place) ? '' : place };
  });
}

/** Two spellings of one name, which many disks do not tell apart: whoever renames "Readme" to "README" is in nobody's way. */
const isOne = (path: string, other: string): boolean =>
  path.toLowerCase() === other.toLowerCase() && !readdirSync(dirname(other)).includes(basename(other));

/** "cart.js", else "cart copy.js", "cart copy 2.js". A folder "v1.2" has no ending. */
function freePathFor(from: string, folder: string): string {
  const { name, ext } = entryAt(from)?.isDirectory() ? { name: basename(from), ext: '' } : parse(from);
  const names = (times: number) => (times ? `${name} copy${times > 1 ? ` ${times}` : ''}${ext}` : name + ext);
  let times = 0;
  while (entryAt(join(folder, names(times)))) times++;
  return join(folder, names(times));
}

/** 0 is for what is missing: some drives and packages tell no time of their files. */
function timeOf(path: string): number {
  const found = targetAt(path);
  return found ? found.mtimeMs || 1 : 0;
}

/** Where a save goes: through a link to its target. */
function saveTarget(request: SaveFileRequest, window: PageWindow): string {
  const { filePath, realPath, allowOutsideWorkspace } = request;
  if (!filePath) throw new Refusal('Missing file path');
  const wasPicked = allowOutsideWorkspace && picked.get(window) === resolve(filePath);
  const path = wasPicked ? destinationOf(filePath) : requireWorkspacePath(filePath);
  // A pull may have put a link there since.
  if (realPath && realPath !== path && !liesIn(activePlace(), path)) {
    throw new Refusal(`It would go to ${path}, where a link leads by now. Save it under another name.`);
  }
  return path;
}

function createEntry({ parentPath, name: asked, type }: CreateEntryRequest): string {
  const parent = parentPath || activeWorkspace();
  const name = (asked ?? '').trim().replaceAll('\\', '/');
  if (!parent || !name) throw new Refusal('Missing parent path or name');
  if (name.includes('\0') || isAbsolute(name) || /^[a-z]:\//i.test(name)) throw new Refusal('Invalid name');
  const pieces = name.split('/').filter(Boolean);
  if (pieces.length === 0 || pieces.some((piece) => piece === '.' || piece === '..')) {
    throw new Refusal('Invalid name');
  }
  const fullPath = join(parent, ...pieces);
  requireWorkspacePath(fullPath);
  if (entryAt(fullPath)) throw new Refusal('Entry already exists');
  attempt(fullPath, () =>
    type === 'folder' ? mkdirSync(fullPath, { recursive: true }) : atomicWriteUtf8FileSync(fullPath, ''),
  );
  openFiles().touch(fullPath);
  return fullPath;
}

const refuse = (path: string) => (error: unknown) => {
  throw refusalFor(error, path);
};
