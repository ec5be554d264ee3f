/**
 * The open folder, as the host knows it: one for the whole process. Every file, search, git and run request
 * is confined to it.
 */
import { basename, resolve } from 'node:path';
import { type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { openNews } from '../../../news.ts';
import { isFolder, realPath } from '../../../real-path.ts';
import { isSamePath } from '../paths.ts';

export interface WorkspaceChange {
  readonly from: string;
  readonly to: string;
  /** The window where somebody has opened it. */
  readonly by?: PageWindow | undefined;
  /** That one has switched by itself and need not be told; what runs for its folder goes on. */
  readonly isAdopted: boolean;
}

let folder = '';
let place = '';

/** Absolute path of the open folder; empty while there is none. */
export const activeWorkspace = (): string => folder;

/** The same for whoever can do nothing without one: the person reads these words. */
export function requireFolder(words = 'Open a folder first', fields: object = {}): string {
  if (!folder) throw new Refusal(words, fields);
  return folder;
}

/**
 * Where the open folder really lies. Refuses once its path leads elsewhere: a pull of the repository around it may have put a
 * link there, and nobody has opened that place. Where it has gone, to another name or with its disk, a file that is written
 * would begin it a second time, and be out of sight once the disk is back.
 */
export function activePlace(): string {
  if (!folder) return '';
  if (!isFolder(folder)) {
    throw new Refusal(
      `The folder "${basename(folder)}" is no longer there. Open it where it lies now, or use "Save As...".`,
    );
  }
  const now = realPath(folder);
  if (isSamePath(now, place)) return now;
  throw leadsElsewhere(folder, now);
}

export const leadsElsewhere = (path: string, place: string): Refusal =>
  new Refusal(`"${basename(path)}" leads to ${place}. Open that folder to work there.`);

const opened = openNews<[WorkspaceChange]>();
/** Runs after every opening of a folder, also of the one that is open already. */
export const onWorkspaceChange = opened.on;

/** Makes an existing folder the open one and tells every window. */
export function openWorkspace(path: string, { by, isAdopted = false }: Partial<WorkspaceChange> = {}): void {
  if (!path) return;
  const from = folder;
  const given = resolve(path);
  place = realPath(given);
  // Who types `cd projects` where the disk says "Projects" means that: all that happens in it is told by the disk's spelling.
  folder = isSamePath(given, place) ? place : given;
  opened.tell({ from, to: folder, by, isAdopted });
}
