/**
 * Where programs are found: in the folders of the search path, never in the folder that somebody has opened. Systems
 * look there too, Windows before all else, and what lies there may come from a stranger.
 */
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, posix, win32 } from 'node:path';

type Environment = Readonly<Record<string, string | undefined>>;

/** A copy of the environment whose search path begins with the usual folders of Node.js that it lacks. */
export function enrichShellPathEnv(env: Environment): Record<string, string | undefined> {
  const name = process.platform === 'win32' && 'Path' in env ? 'Path' : 'PATH';
  const known = (env[name] ?? '').split(delimiter).filter(Boolean);
  const lower = new Set(known.map((folder) => folder.toLowerCase()));
  const missing = usualFolders(env).filter(
    (folder) => !lower.has(folder.toLowerCase()) && existsSync(folder),
  );
  return missing.length ? { ...env, [name]: [...missing, ...known].join(delimiter) } : { ...env };
}

function usualFolders(env: Environment): string[] {
  const home = homedir();
  if (process.platform !== 'win32')
    return ['/usr/local/bin', '/opt/homebrew/bin', join(home, '.local', 'bin')];
  return [
    join(env.ProgramFiles || 'C:\\Program Files', 'nodejs'),
    join(env['ProgramFiles(x86)'] || 'C:\\Program Files (x86)', 'nodejs'),
    ...(env.LOCALAPPDATA ? [join(env.LOCALAPPDATA, 'Programs', 'nodejs')] : []),
    join(home, 'AppData', 'Roaming', 'npm'),
  ];
}

export interface System {
  readonly platform: string;
  readonly isProgram: (path: string) => boolean;
}

const HERE: System = { platform: process.platform, isProgram };

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * The whole path of a program, or nothing where the search path has none. Who names a folder with it, as in `./run.sh`,
 * means that very file.
 */
export function findProgram(name: string, env: Environment, system: System = HERE): string | undefined {
  const isWindows = system.platform === 'win32';
  if ((isWindows ? /[\\/:]/ : /\//).test(name)) return name;
  if (!name) return undefined;
  const { join } = isWindows ? win32 : posix;
  const names = isWindows ? namesOnWindows(name, env) : [name];
  for (const folder of foldersOf(env, system.platform)) {
    const found = names.map((each) => join(folder, each)).find(system.isProgram);
    if (found) return found;
  }
  return undefined;
}

/** There the ending says what is a program. */
function namesOnWindows(name: string, env: Environment): string[] {
  const endings = (variable(env, 'PATHEXT') || '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean);
  const isWhole = endings.some((ending) => name.toLowerCase().endsWith(ending.toLowerCase()));
  return [...(isWhole ? [name] : []), ...endings.map((ending) => name + ending)];
}

/** Without those that mean the current folder or start from it, as "", "." and "node_modules/.bin" do. */
function foldersOf(env: Environment, platform: string): string[] {
  const path = searchPathIn(env, platform);
  if (platform !== 'win32') {
    const folders = path.split(':').filter(posix.isAbsolute);
    return folders.length ? folders : ['/usr/bin', '/bin'];
  }
  // Quotes keep a semicolon together.
  const entries = path.match(/(?:"[^"]*"|[^;"])+/g) ?? [];
  return entries.map((entry) => entry.replaceAll('"', '').trim()).filter(win32.isAbsolute);
}

const searchPathIn = (env: Environment, platform: string): string =>
  platform === 'win32' ? variable(env, 'PATH') : (env.PATH ?? '');

/** On Windows letter case does not matter. */
function variable(env: Environment, name: string): string {
  const own = Object.keys(env).find((each) => each.toUpperCase() === name);
  return (own && env[own]) || '';
}

const found = new Map<string, string>();

/** The same for starting it, found once for each search path; fails as the system does where there is none. */
export function programPath(name: string, env: Environment = process.env): string {
  const key = `${name}\0${searchPathIn(env, process.platform)}`;
  const known = found.get(key);
  if (known && existsSync(known)) return known;
  const path = findProgram(name, env);
  if (!path) throw Object.assign(new Error(`${name} was not found`), { code: 'ENOENT' });
  if (path !== name) found.set(key, path);
  return path;
}

/** With it Windows looks up programs in the search path alone. */
const ELSEWHERE = ['NoDefaultCurrentDirectoryInExePath', '1'] as const;

/**
 * What gives `cmd.exe` a line that a person has written, which it reads with its quotes as they stand. What the search path
 * has starts from there: only a name that it lacks, as `gradlew`, means a program of the folder.
 */
export function argumentsForCmd(
  line: string,
  folder: string,
  env: Environment,
  system: System = HERE,
): string {
  const [name = ''] = /^[^\s&|<>]*/.exec(line.trim()) ?? [];
  const isOfFolder =
    !findProgram(name, env, system) &&
    findProgram(name, { PATHEXT: variable(env, 'PATHEXT'), PATH: folder }, system);
  return `/s /c "${isOfFolder ? '' : `set ${ELSEWHERE.join('=')}&&`}${line}"`;
}

/**
 * An empty place in these lists means the current folder. `LIST=$LIST:/opt/lib` leaves one where there was no list, and with it
 * a shell takes its own libraries from the open folder. Whoever writes "." means that.
 */
export function withoutEmptyPlaces(env: Environment): Record<string, string | undefined> {
  if (process.platform === 'win32') return { ...env };
  const lists = ['PATH', 'LD_LIBRARY_PATH', 'PYTHONPATH'].filter((name) => env[name]);
  const clean = (list: string) => list.split(':').filter(Boolean).join(':');
  return { ...env, ...Object.fromEntries(lists.map((name) => [name, clean(env[name]!)])) };
}

/**
 * The environment for a program that looks up others itself: it does not find them in the current folder either. Nor does
 * it load libraries from there, as it would after `LD_LIBRARY_PATH=$LD_LIBRARY_PATH:/opt/lib` where there was none, nor
 * Python modules where it is told to keep to its own.
 */
export function withoutCurrentFolder(env: Environment): Environment {
  if (process.platform === 'win32') return { ...env, ...Object.fromEntries([ELSEWHERE]) };
  const elsewhere = (folders?: string) => folders?.split(/[:;]/).filter(posix.isAbsolute).join(':');
  return {
    ...env,
    PATH: foldersOf(env, process.platform).join(':'),
    LD_LIBRARY_PATH: elsewhere(env.LD_LIBRARY_PATH),
    ...(env.PYTHONSAFEPATH && { PYTHONPATH: elsewhere(env.PYTHONPATH) }),
  };
}
