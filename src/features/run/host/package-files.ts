/** Which files of a folder go into a package, and the archive of it. */
import { constants } from 'node:fs';
import { copyFile, mkdir, open, readdir, readFile, rm, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, relative } from 'node:path';
import { runProgram } from '../../processes/host/program.ts';
import { isBlockedPath } from '../../secrets/files.ts';
import { holdsPrivateKey } from '../../secrets/forms.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { PACKAGES_FOLDER } from '../../workspace/host/folder-files.ts';
import { isWithin } from '../../workspace/host/guard.ts';
import { runtimeOf } from '../runtimes.ts';

const NEVER_ENTERED = [
  ...['.git', 'node_modules', PACKAGES_FOLDER, '__pycache__', '.venv', 'venv', 'dist', 'build'],
  ...['.idea', '.vscode'],
];
const WEB_ENDINGS = [
  ...['.html', '.htm', '.css', '.js', '.mjs', '.json', '.svg', '.png', '.jpg', '.jpeg', '.gif', '.webp'],
  ...['.ico', '.woff', '.woff2', '.ttf', '.txt', '.md'],
];
/** A program may need any file that lies beside it. */
const MOST_FILES = 2_000;
const MOST_BYTES = 200_000_000;

/** The files below a folder, relative to it, the nearest first. */
async function* filesBelow(folder: string): AsyncGenerator<string> {
  const folders = [''];
  for (const at of folders) {
    for (const entry of await readdir(join(folder, at), { withFileTypes: true }).catch(() => [])) {
      const path = join(at, entry.name);
      if (entry.isFile()) yield path;
      const isWanted = !entry.name.startsWith('.') && !NEVER_ENTERED.includes(entry.name);
      if (entry.isDirectory() && isWanted) folders.push(path);
    }
  }
}

interface Found {
  /** Relative to the folder, the first one leading. */
  readonly files: readonly string[];
  /** There were more than a package takes. */
  readonly isCut: boolean;
}

/** Never what holds secrets. `first` is taken whatever else there is. */
export async function collectFiles(folder: string, first: string, isWeb: boolean): Promise<Found> {
  const files = first ? [first] : [];
  const isWanted = isWeb ? isOfSite : isShown;
  let bytes = 0;
  for await (const file of filesBelow(folder)) {
    if (!isWanted(file) || file === first || (await isSecret(join(folder, file)))) continue;
    bytes += (await stat(join(folder, file))).size;
    if (files.length >= MOST_FILES || bytes > MOST_BYTES) return { files, isCut: true };
    files.push(file);
  }
  return { files, isCut: false };
}
const isShown = (file: string) => !basename(file).startsWith('.');
const isOfSite = (file: string) =>
  basename(file) === '.htaccess' || (isShown(file) && WEB_ENDINGS.includes(extname(file).toLowerCase()));

const MOST_NAMES = 20_000;
const LONGEST_PROGRAM = 1_000_000;

/**
 * Files elsewhere in the project that a program's texts name, from the project's top or from their own place: its data, a
 * header; and what the project says of itself. `own` are the program's, like all these relative to the top.
 */
export async function findNamed(top: string, own: readonly string[]): Promise<readonly string[]> {
  const others = new Set<string>();
  for await (const file of filesBelow(top)) if (others.size < MOST_NAMES) others.add(file);
  for (const file of own) others.delete(file);
  const all = [...own];
  for (const file of all) {
    if (!runtimeOf(file, '') || !others.size) continue;
    const text = await readFile(join(top, file), 'utf8');
    if (text.length > LONGEST_PROGRAM) continue;
    const names = Array.from(text.matchAll(/(["'`])((?:(?!\1)[^\\\n]){1,300})\1/g), ([, , name]) => name!)
      // Of "data/{year}.csv" the folder.
      .map((name) => name.replace(/[^/]*[{%*$].*/, ''));
    const named = new Set(names.flatMap((name) => ['', dirname(file)].map((at) => join(at, name, '.'))));
    for (const other of others) {
      const isNamed = (path: string): boolean =>
        path !== '.' && ((named.has(path) && !isWithin(path, own[0]!)) || isNamed(dirname(path)));
      if (!isNamed(other) && !/^readme(\.\w+)?$/i.test(other)) continue;
      others.delete(other);
      if (isShown(other) && !(await isSecret(join(top, other)))) all.push(other);
    }
  }
  return all.slice(own.length);
}

/** What never leaves the machine, and private keys under any name. */
export async function isSecret(path: string): Promise<boolean> {
  if (isBlockedPath(relative(activeWorkspace(), path))) return true;
  const file = await open(path).catch(() => undefined);
  if (!file) return true;
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(2_000), 0, 2_000, 0);
    return holdsPrivateKey(buffer.toString('latin1', 0, bytesRead));
  } finally {
    await file.close();
  }
}

export async function copyInto(folder: string, files: readonly string[], target: string): Promise<void> {
  for (const file of files) {
    await mkdir(dirname(join(target, file)), { recursive: true });
    await copyFile(join(folder, file), join(target, file), constants.COPYFILE_FICLONE);
  }
}

const ARCHIVE_LIMIT_MS = 180_000;
const CHECK_LIMIT_MS = 8_000;

/** The archive beside a folder, or why there is none. */
export async function archive(folder: string): Promise<{ path: string } | { problem: string }> {
  const beside = dirname(folder);
  const name = basename(folder);
  const zip = `${folder}.zip`;
  const make = async (path: string, command: readonly [string, ...string[]]) => {
    await rm(path, { force: true });
    const made = await runProgram(command, { folder: beside, limitMs: ARCHIVE_LIMIT_MS });
    const isThere = made.code === 0 && (await stat(path).catch(() => undefined)) !== undefined;
    return { ...made, isThere };
  };
  if (process.platform === 'win32') {
    const literal = (text: string) => `'${text.replaceAll("'", "''")}'`;
    const line = `Compress-Archive -Path ${literal(`${folder}\\*`)} -DestinationPath ${literal(zip)} -Force`;
    const { isThere, stderr, stdout, failure } = await make(zip, [
      'powershell',
      '-NoProfile',
      '-Command',
      line,
    ]);
    if (isThere) return { path: zip };
    return { problem: (stderr || stdout || failure?.message || 'Compress-Archive failed').trim() };
  }
  const { code } = await runProgram(['zip', '-v'], { folder: beside, limitMs: CHECK_LIMIT_MS });
  if (code === 0 && (await make(zip, ['zip', '-r', '-q', zip, name])).isThere) return { path: zip };
  const tar = `${folder}.tar.gz`;
  if ((await make(tar, ['tar', '-czf', tar, name])).isThere) return { path: tar };
  return { problem: 'Could not create archive (install zip, or use the package folder as-is).' };
}
