/** The application's own folder for one user, and in it a private folder for each workspace. */
import { createHash } from 'node:crypto';
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { entryAt, isFolder, realPath } from '../../../real-path.ts';
import { readJsonFile, writeJsonFile } from './atomic-write.ts';

export interface JsonFiles {
  readJson<T>(name: string, fallback: T): T;
  /** Fails when the file cannot be written. */
  writeJson(name: string, value: unknown): void;
}

export interface UserData extends JsonFiles {
  readonly folder: string;
  /** The private folder of a workspace; nothing creates it before the first file goes in. */
  workspaceFolder(workspace: string): string;
  /**
   * What the person lets start there. It is for this very folder: another one that has taken its place begins anew.
   */
  trustIn(workspace: string): JsonFiles;
}

export function openUserData(folder: string): UserData {
  const workspaceFolder = (workspace: string) => join(folder, 'workspace-meta', workspaceKey(workspace));
  return {
    folder,
    ...jsonFilesIn(folder),
    workspaceFolder,
    trustIn: (workspace) =>
      jsonFilesIn(join(workspaceFolder(workspace), `since-${madeAt(workspace) || oldestIn(workspace)}`)),
  };
}

const jsonFilesIn = (folder: string): JsonFiles => ({
  readJson: (name, fallback) => readJsonFile(join(folder, name), fallback),
  // Who keeps a settings file with others of theirs has a link here.
  writeJson: (name, value) => writeJsonFile(realPath(join(folder, name)), value),
});

/** In ms since the epoch; 0 where the system does not tell. */
export const madeAt = (folder: string): number =>
  Math.max(0, statSync(folder, { throwIfNoEntry: false })?.birthtimeMs ?? 0);

/** Of a folder with more entries the first ones are enough. */
const MOST_ENTRIES = 50;

/**
 * The same of what lies there longest. Sticks and network drives mostly do not tell it of the folder, and the next stick has the place
 * and the name of the last.
 */
function oldestIn(folder: string): number {
  const names = isFolder(folder) ? readdirSync(folder).sort().slice(0, MOST_ENTRIES) : [];
  const entries = names.flatMap((name) => entryAt(join(folder, name)) ?? []);
  return entries.length ? Math.min(...entries.map((entry) => entry.birthtimeMs || entry.ctimeMs)) : 0;
}

/** Paths that reach one folder through links share a key. */
function workspaceKey(workspace: string): string {
  return createHash('sha256').update(realPath(workspace)).digest('hex').slice(0, 24);
}
