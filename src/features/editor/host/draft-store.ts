/**
 * All drafts of unsaved text. What is in memory counts, and the disk follows as soon as it can: there is one file for each
 * workspace, in its private folder, and one for untitled texts.
 */
import { existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { foldersAbove } from '../../../real-path.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { onWorkspaceChange } from '../../workspace/host/active.ts';
import { destinationOf, entryPath } from '../../workspace/host/guard.ts';
import { hashAt, hashOf } from '../../workspace/host/text.ts';
import { isWithin, movedPath } from '../../workspace/paths.ts';
import { isUntitledPath } from '../drafts.ts';
import { type Draft, type DraftsFile, openDraftsFile } from './drafts-file.ts';

interface Opened {
  /** As pages name it. */
  readonly root: string;
  /** Where its links led when it was opened. */
  readonly folder: string;
}

export type DraftStore = ReturnType<typeof openDraftStore>;

export function openDraftStore(userData: UserData) {
  const untitled = openDraftsFile(join(userData.folder, 'untitled-drafts.json'), () => '');
  const files = new Map<string, DraftsFile>();
  function fileIn(privateFolder: string): DraftsFile {
    const isRoot = (folder: string) => userData.workspaceFolder(folder) === privateFolder;
    const folderOf = (path: string) => foldersAbove(path).find(isRoot) ?? dirname(path);
    const open = () => openDraftsFile(join(privateFolder, 'drafts', 'monaco_tabs.json'), folderOf);
    const file = files.get(privateFolder) ?? open();
    files.set(privateFolder, file);
    return file;
  }
  const fileOf = (folder: string) => fileIn(userData.workspaceFolder(folder));

  const all = dirname(userData.workspaceFolder(userData.folder));
  for (const name of existsSync(all) ? readdirSync(all) : []) fileIn(join(all, name));
  const onDisk = (all: Iterable<DraftsFile>) => latestFirst([...all].flatMap((file) => file.drafts));
  let drafts = onDisk([untitled, ...files.values()]);

  /** The latest first: a page may still be leaving any of them. */
  let opened: readonly Opened[] = [];
  onWorkspaceChange(({ to }) => {
    const folder = destinationOf(to);
    opened = [{ root: to, folder }, ...opened.filter(({ root }) => root !== to)];
    tryWriting(drafts.map((draft) => (isWithin(folder, draft.key) ? { ...draft, folder } : draft)));
  });

  /** Fails when the disk does not take it; then the next change brings it there. */
  function write(changed: readonly Draft[]): void {
    drafts = latestFirst(changed);
    // What has not changed stays where it lies: to look up all folders takes a while, and this runs at every key.
    const homes = new Map(
      [untitled, ...files.values()].flatMap((file) => file.drafts.map((draft) => [draft, file] as const)),
    );
    for (const draft of drafts) {
      if (!homes.has(draft)) homes.set(draft, isUntitledPath(draft.key) ? untitled : fileOf(draft.folder));
    }
    // What moves goes to one of the first two, and is written there before it is taken away.
    const inOrder = new Set([
      untitled,
      ...opened.slice(0, 1).map(({ folder }) => fileOf(folder)),
      ...files.values(),
    ]);
    for (const file of inOrder) file.write(drafts.filter((draft) => homes.get(draft) === file));
    drafts = onDisk(inOrder);
  }

  function tryWriting(changed: readonly Draft[]): void {
    try {
      write(changed);
    } catch {
      // A draft that outlives its end this way is the same as its file, and is not offered again.
    }
  }

  /**
   * What tells the drafts of a path: their key is where its links lead, or the path itself where a folder on the way leads out by
   * now. With the path, too, where the file alone lies outside. `known` is the folder of a rescued text, which nobody may have
   * opened since.
   */
  function placeOf(path: string, known = ''): Pick<Draft, 'key' | 'folder' | 'path'> {
    if (isUntitledPath(path)) return { key: path, folder: '' };
    const own = opened.find(({ root }) => isWithin(root, path));
    const folder = own?.folder ?? destinationOf(isWithin(known, path) ? known : dirname(path));
    if (!isWithin(folder, entryPath(path))) return { key: path, folder };
    const key = destinationOf(path);
    return { key, folder, ...(!isWithin(folder, key) && { path }) };
  }

  /** What was typed into the latest folder while it had another name goes along: its files tell that it is the same. */
  function takeAlong({ folder }: Opened): void {
    const isGone = ({ key }: Draft) => !isUntitledPath(key) && !isWithin(folder, key) && !existsSync(key);
    const gone = drafts.filter(isGone);
    const names = gone.flatMap(({ key, base, folder: typedIn }) => {
      // it may have been opened from a folder further down
      const names = [typedIn, ...foldersAbove(typedIn).filter((above) => !existsSync(above))];
      return names.find((name) => isProof(base, movedPath(key, name, folder))) ?? [];
    });
    if (!names.length) return;
    const nameNow = (draft: Draft): Draft => {
      const name = gone.includes(draft) && names.find((each) => isWithin(each, draft.key));
      return name ? { ...draft, key: movedPath(draft.key, name, folder), folder } : draft;
    };
    tryWriting(drafts.map(nameNow));
  }

  return {
    get drafts(): readonly Draft[] {
      return drafts;
    },
    write,
    tryWriting,
    placeOf,
    /** What was typed into the folder that was opened last, and when that was written. */
    ofLatest(): { drafts: readonly Draft[]; savedAt: number } {
      const [latest] = opened;
      if (!latest) return { drafts: [], savedAt: 0 };
      takeAlong(latest);
      const { folder } = latest;
      const isHere = (draft: Draft) => isWithin(folder, draft.key) || draft.folder === folder;
      return { drafts: drafts.filter(isHere), savedAt: fileOf(folder).savedAt };
    },
  };
}

const latestFirst = (drafts: readonly Draft[]) => drafts.toSorted((a, b) => b.savedMs - a.savedMs);

const EMPTY = hashOf('');

/** Whether the file that a text was typed into stands at this place. An empty one may be any. */
function isProof(base: string | undefined, path: string): boolean {
  try {
    return !!base && base !== EMPTY && hashAt(path) === base;
  } catch {
    return false;
  }
}
