/**
 * Where the drafts of unsaved text lie: one file for each workspace, in its private folder, and one for all untitled
 * texts. A path's draft lies with the folder that was opened last around it, so it is found whichever folder is
 * opened next: the same, the one above or the one below.
 */
import { existsSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { UserData } from '../../userdata/host/userdata.ts';
import { onWorkspaceChange } from '../../workspace/host/active.ts';
import { destinationOf, entryPath } from '../../workspace/host/guard.ts';
import { hashAt, hashOf } from '../../workspace/host/text.ts';
import { isWithin, movedPath } from '../../workspace/paths.ts';
import { isUntitledPath } from '../drafts.ts';
import { type Drafts, type DraftsFile, openDraftsFile, tryWriting } from './drafts-file.ts';

interface Opened {
  /** As pages name it. */
  readonly root: string;
  /** With its links followed. */
  readonly folder: string;
  readonly file: DraftsFile;
}

export function openDraftPlaces(userData: UserData) {
  const untitled = openDraftsFile(join(userData.folder, 'untitled-drafts.json'));
  const fileIn = (workspaceFolder: string) => join(workspaceFolder, 'drafts', 'monaco_tabs.json');

  /** By their drafts file, the latest first: a page may still be leaving any of them. */
  let opened = new Map<string, Opened>();

  onWorkspaceChange(({ to }) => {
    const path = fileIn(userData.workspaceFolder(to));
    const now = { root: to, folder: destinationOf(to), file: openDraftsFile(path) };
    opened = new Map([[path, now], ...[...opened].filter(([other]) => other !== path)]);
    for (const other of filesBeside(to).values()) {
      moveDrafts(other, now.file, (key) => isWithin(now.folder, key));
    }
  });

  /** The drafts files of all other folders, by their paths. */
  function filesBeside(folder: string): Map<string, DraftsFile> {
    const own = userData.workspaceFolder(folder);
    const all = existsSync(dirname(own)) ? readdirSync(dirname(own)) : [];
    const paths = all
      .filter((name) => name !== basename(own))
      .map((name) => fileIn(join(dirname(own), name)));
    return new Map(
      paths.filter(existsSync).map((path) => [path, opened.get(path)?.file ?? openDraftsFile(path)]),
    );
  }

  /** The folder that was opened last. */
  const latest = (): Opened | undefined => [...opened.values()][0];

  /** What was typed into the latest folder while it had another name, whichever part of it was open. */
  function takeAlong(): void {
    const { folder, file } = latest()!;
    const others = filesBeside(folder);
    const names = new Set([...others].map(([path, { drafts }]) => nameBefore(folder, path, drafts)));
    for (const name of names) {
      const isGone = (key: string) => isWithin(name, key) && !existsSync(key);
      for (const other of others.values()) {
        moveDrafts(other, file, isGone, (key) => movedPath(key, name, folder));
      }
    }
  }

  /** The name under which a folder has left these drafts, where its files tell that it is the same; else empty. */
  function nameBefore(folder: string, path: string, drafts: Drafts): string {
    const gone = [...drafts].filter(([key]) => !existsSync(key));
    const isRoot = (above: string) => fileIn(userData.workspaceFolder(above)) === path;
    const root = gone.flatMap(([key]) => foldersAbove(key)).find(isRoot);
    if (!root) return '';
    // it may have been opened from a folder further down
    const names = [root, ...foldersAbove(root).filter((above) => !existsSync(above))];
    const isSame = (name: string) =>
      gone.some(([key, all]) => all.some(({ base }) => isProof(base, movedPath(key, name, folder))));
    return names.find(isSame) ?? '';
  }

  /** Where the draft of a path lies; `key` is where its links lead, unless a folder on the way leads out. */
  function placeOf(path: string): { key: string; file: DraftsFile | undefined; isLinkedOut: boolean } {
    if (isUntitledPath(path)) return { key: path, file: untitled, isLinkedOut: false };
    const [key, written] = [destinationOf(path), entryPath(path)];
    const isIn = ({ folder }: Opened) => isWithin(folder, key) || isWithin(folder, written);
    const own = [...opened.values()].find(({ root }) => isWithin(root, path));
    if (own && !isIn(own)) return { key: path, file: own.file, isLinkedOut: false };
    const found = [...opened.values()].find(isIn);
    return { key, file: found?.file, isLinkedOut: found !== undefined && !isWithin(found.folder, key) };
  }

  /** The folder of a rescued text may have got another name, or nobody has opened it since. */
  function openAgain(path: string, folder: string): void {
    if (placeOf(path).file) return;
    const [written, known] = [entryPath(path), folder && destinationOf(folder)];
    const root = isWithin(known, written) ? known : dirname(written);
    const file = fileIn(userData.workspaceFolder(root));
    opened.set(file, { root, folder: root, file: openDraftsFile(file) });
  }

  return { untitled, placeOf, openAgain, latest, takeAlong };
}

function foldersAbove(path: string): string[] {
  const above = dirname(path);
  return above === path ? [] : [above, ...foldersAbove(above)];
}

const EMPTY = hashOf('');

/** Whether the file that a text was typed into stands at this place. An empty one may be any. */
function isProof(base: string | undefined, path: string): boolean {
  try {
    return !!base && base !== EMPTY && hashAt(path) === base;
  } catch {
    return false;
  }
}

/** Each text is written before it is taken away. */
function moveDrafts(
  from: DraftsFile,
  to: DraftsFile,
  isMeant: (key: string) => boolean,
  placeOf = (key: string) => key,
): void {
  const found = [...from.drafts].filter(([key]) => isMeant(key));
  if (!found.length) return;
  const all = new Map(to.drafts);
  for (const [key, drafts] of found) {
    const texts = [...(all.get(placeOf(key)) ?? []), ...drafts.flatMap(from.whole)];
    all.set(
      placeOf(key),
      texts.sort((a, b) => b.savedMs - a.savedMs),
    );
  }
  if (!tryWriting(to, all)) return;
  tryWriting(from, new Map([...from.drafts].filter(([key]) => !isMeant(key))));
}
