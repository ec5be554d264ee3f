/** The application's own folder for one user, and in it a private folder for each workspace. */
import { createHash } from 'node:crypto';
import { cpSync, existsSync, lstatSync, realpathSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { readJsonFile, writeJsonFile } from './atomic-write.ts';

export interface UserData {
  readonly folder: string;
  readJson<T>(name: string, fallback: T): T;
  /** Fails when the file cannot be written. */
  writeJson(name: string, value: unknown): void;
  /** The private folder of a workspace; nothing creates it before the first file goes in. */
  workspaceFolder(workspace: string): string;
  /**
   * Takes over what older versions kept inside the project, without replacing anything newer. The project may be a
   * stranger's: nothing else comes along, least of all what the person is said to have allowed.
   */
  adoptLegacyFolder(workspace: string): void;
}

/** Drafts that came with a folder, until somebody has looked whose files they are for. */
export const BROUGHT_DRAFTS = 'brought-drafts';
/** Where older versions kept a workspace's private files, at its root. Never shown, never searched. */
export const KUV_IDE_META_DIR_NAME = '.kuv_ide';
/** What comes along from there, by the name that it gets. */
const KEPT_THERE = { [BROUGHT_DRAFTS]: 'drafts', 'composer_checkpoint.json': 'composer_checkpoint.json' };

export function openUserData(folder: string): UserData {
  const workspaceFolder = (workspace: string) => join(folder, 'workspace-meta', workspaceKey(workspace));
  return {
    folder,
    readJson: (name, fallback) => readJsonFile(join(folder, name), fallback),
    writeJson: (name, value) => writeJsonFile(join(folder, name), value),
    workspaceFolder,
    adoptLegacyFolder(workspace) {
      const legacy = join(normalizeGuardPath(workspace), KUV_IDE_META_DIR_NAME);
      // A link would lead the private folder out of the application's own.
      const filter = (path: string) => !lstatSync(path).isSymbolicLink();
      if (!lstatSync(legacy, { throwIfNoEntry: false })?.isDirectory()) return;
      try {
        for (const [name, before] of Object.entries(KEPT_THERE)) {
          const [from, to] = [join(legacy, before), join(workspaceFolder(workspace), name)];
          if (existsSync(from))
            cpSync(from, to, { recursive: true, force: false, errorOnExist: false, filter });
        }
        rmSync(legacy, { recursive: true });
      } catch {
        // The folder stays hidden; the next opening tries again.
      }
    },
  };
}

/** The path with its links resolved, or merely made absolute while nothing stands there. */
export function normalizeGuardPath(path: string): string {
  try {
    return realpathSync.native(resolve(path));
  } catch {
    return resolve(path);
  }
}

/** Paths that reach one folder through links share a key. */
function workspaceKey(workspace: string): string {
  return createHash('sha256').update(normalizeGuardPath(workspace)).digest('hex').slice(0, 24);
}
