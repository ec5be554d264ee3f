/** Where the system keeps a user's things, by its own rules; the environment can redirect each of them. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { programPath } from '../search-path.ts';

const APP_FOLDER = 'Quorvia';

export const homeFolder = homedir;

/** The application's own folder; it need not exist yet. */
export function userDataFolder(): string {
  const { APPDATA } = process.env;
  if (process.platform === 'win32') return join(APPDATA || join(homedir(), 'AppData', 'Roaming'), APP_FOLDER);
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', APP_FOLDER);
  return join(configFolder(), APP_FOLDER);
}

/** Where desktop entries and the like belong on Linux. */
export function dataFolder(): string {
  const folder = process.env.XDG_DATA_HOME;
  return folder && isAbsolute(folder) ? folder : join(homedir(), '.local', 'share');
}

/** By their English names, with those in the lists of the systems: desktops let people move such a folder, or translate its name. */
const PERSONAL = {
  Documents: { linux: 'XDG_DOCUMENTS_DIR', windows: 'Personal' },
  Desktop: { linux: 'XDG_DESKTOP_DIR', windows: 'Desktop' },
  Downloads: { linux: 'XDG_DOWNLOAD_DIR', windows: '{374DE290-123F-4565-9164-39C4925E467B}' },
};

/** Where the system has a person's things of one kind. */
export function personalFolder(kind: keyof typeof PERSONAL): string {
  const { linux, windows } = PERSONAL[kind];
  const chosen =
    process.platform === 'win32'
      ? windowsFolder(windows)
      : process.platform === 'linux'
        ? process.env[linux] || linuxFolder(linux)
        : undefined;
  return chosen && isAbsolute(chosen) ? chosen : join(homedir(), kind);
}

export const documentsFolder = (): string => personalFolder('Documents');

/** Where programs and desktops keep their settings on Linux. A relative path in the variable counts as none. */
export function configFolder(): string {
  const folder = process.env.XDG_CONFIG_HOME;
  return folder && isAbsolute(folder) ? folder : join(homedir(), '.config');
}

function linuxFolder(name: string): string | undefined {
  try {
    const text = readFileSync(join(configFolder(), 'user-dirs.dirs'), 'utf8');
    const [, path] = new RegExp(`^\\s*${name}="(.*)"`, 'm').exec(text) ?? [];
    return path?.replace(/^\$HOME(?=\/|$)/, homedir()).replace(/\\(.)/g, '$1');
  } catch {
    return undefined;
  }
}

let listed: string | undefined;

/** It may lie in a synchronised folder elsewhere. */
function windowsFolder(name: string): string | undefined {
  listed ??= listWindowsFolders();
  // "Personal"="C:\\Users\\ann\\Documents"
  const [, path] = listed.split(`"${name}"="`);
  return path?.slice(0, path.indexOf('"')).replaceAll('\\\\', '\\');
}

/** As a file: printed, "Jörg" stands in the signs of old consoles, or has lost its letters. */
function listWindowsFolders(): string {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders';
  const own = mkdtempSync(join(tmpdir(), 'quorvia-'));
  const file = join(own, 'folders.reg');
  try {
    execFileSync(programPath('reg'), ['export', key, file, '/y'], { stdio: 'ignore', windowsHide: true });
    return readFileSync(file, 'utf16le');
  } catch {
    return '';
  } finally {
    rmSync(own, { recursive: true, force: true });
  }
}
