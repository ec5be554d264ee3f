/** Which files of a folder go into a package, and the archive of it. */
import { constants } from 'node:fs';
import { copyFile, mkdir, open, readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, relative } from 'node:path';
import { runProgram } from '../../processes/host/program.ts';
import { isBlockedPath } from '../../secrets/files.ts';
import { holdsPrivateKey } from '../../secrets/forms.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';

const NEVER_ENTERED = [
  ...['.git', 'node_modules', 'qav-package', '__pycache__', '.venv', 'venv', 'dist', 'build'],
  ...['.idea', '.vscode'],
];
const WEB_ENDINGS = [
  ...['.html', '.htm', '.css', '.js', '.mjs', '.json', '.svg', '.png', '.jpg', '.jpeg', '.gif', '.webp'],
  ...['.ico', '.woff', '.woff2', '.ttf', '.txt', '.md'],
];
const MOST_WEB_FILES = 200;
/** A program may need any file that lies beside it. */
const MOST_FILES = 2_000;
const MOST_BYTES = 200_000_000;

interface Found {
  /** Relative to the folder, the first one leading. */
  readonly files: readonly string[];
  /** There were more than a package takes. */
  readonly isCut: boolean;
}

/** Never what holds secrets. `first` is taken whatever else there is. */
export async function collectFiles(folder: string, first: string, isWeb: boolean): Promise<Found> {
  const files = first ? [first] : [];
  const most = isWeb ? MOST_WEB_FILES : MOST_FILES;
  let bytes = 0;
  let isCut = false;
  const walk = async (at: string): Promise<void> => {
    const entries = await readdir(at, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const { name } = entry;
      const path = join(at, name);
      const own = relative(folder, path);
      if (isCut) return;
      if (name.startsWith('.') && !(isWeb && name === '.htaccess')) continue;
      if (entry.isDirectory() && !NEVER_ENTERED.includes(name)) await walk(path);
      if (!entry.isFile() || own === first || (await isSecret(path))) continue;
      if (isWeb && name !== '.htaccess' && !WEB_ENDINGS.includes(extname(name).toLowerCase())) continue;
      bytes += (await stat(path)).size;
      isCut = files.length >= most || bytes > MOST_BYTES;
      if (!isCut) files.push(own);
    }
  };
  await walk(folder);
  return { files, isCut };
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
