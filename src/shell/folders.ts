/** Where the system keeps a user's things, by its own rules; the environment can redirect each of them. */
import { execFileSync } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { programPath } from '../search-path.ts';

const APP_FOLDER = 'Quorvia';

export const homeFolder = homedir;

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** The application's own folder; it need not exist yet. */
export function userDataFolder(): string {
  const { APPDATA, XDG_CONFIG_HOME } = process.env;
  if (process.platform === 'win32') return join(APPDATA || join(homedir(), 'AppData', 'Roaming'), APP_FOLDER);
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', APP_FOLDER);
  return join(configFolder(XDG_CONFIG_HOME), APP_FOLDER);
}

/** Where desktop entries and the like belong on Linux. */
export function dataFolder(): string {
  const folder = process.env.XDG_DATA_HOME;
  return folder && isAbsolute(folder) ? folder : join(homedir(), '.local', 'share');
}

export function documentsFolder(): string {
  const { XDG_CONFIG_HOME, XDG_DOCUMENTS_DIR } = process.env;
  const chosen =
    process.platform === 'win32'
      ? windowsDocuments()
      : process.platform === 'linux'
        ? XDG_DOCUMENTS_DIR || linuxDocuments(configFolder(XDG_CONFIG_HOME))
        : undefined;
  return chosen && isAbsolute(chosen) ? chosen : join(homedir(), 'Documents');
}

/** A relative path in the variable counts as none. */
function configFolder(folder: string | undefined): string {
  return folder && isAbsolute(folder) ? folder : join(homedir(), '.config');
}

/** Desktops let people move this folder, or translate its name, and note it down there. */
function linuxDocuments(config: string): string | undefined {
  try {
    const text = readFileSync(join(config, 'user-dirs.dirs'), 'utf8');
    const [, path] = /^\s*XDG_DOCUMENTS_DIR="(.*)"/m.exec(text) ?? [];
    return path?.replace(/^\$HOME(?=\/|$)/, homedir()).replace(/\\(.)/g, '$1');
  } catch {
    return undefined;
  }
}

/** It may lie in a synchronised folder elsewhere. */
function windowsDocuments(): string | undefined {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders';
  try {
    const text = execFileSync(programPath('reg'), ['query', key, '/v', 'Personal'], {
      encoding: 'utf8',
      windowsHide: true,
    });
    return /REG_(?:EXPAND_)?SZ\s+(.+?)\s*$/m.exec(text)?.[1];
  } catch {
    return undefined;
  }
}
