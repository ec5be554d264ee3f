/** Which files of a folder go into a package, and the archive of it. */
import { constants } from 'node:fs';
import { copyFile, mkdir, open, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import { isFile, liesIn } from '../../../real-path.ts';
import { decoded } from '../../../text.ts';
import { runProgram } from '../../processes/host/program.ts';
import { isSecretFile } from '../../secrets/files.ts';
import { holdsPrivateKey } from '../../secrets/forms.ts';
import { activePlace, activeWorkspace } from '../../workspace/host/active.ts';
import { PACKAGES_FOLDER } from '../../workspace/host/folder-files.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { beginningOf } from '../../workspace/host/reading.ts';
import { isCode } from '../../workspace/language.ts';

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
/** Of a program, in bytes. */
export const MOST_READ = 1_000_000;

/**
 * Other files in the project that a program's texts name, from the project's top, the program's folder or their own: its data,
 * a header; and what the project says of itself. `own` are the program's, like all these relative to the top.
 */
export async function findNamed(top: string, own: readonly string[]): Promise<Found> {
  const others = new Set<string>();
  for await (const file of filesBelow(top)) if (others.size < MOST_NAMES) others.add(file);
  for (const file of own) others.delete(file);
  /** What lies in each, without folders. */
  const folders = new Map<string, string[]>();
  for (const file of others) {
    for (let at = dirname(file); !folders.has(at); at = dirname(at)) folders.set(at, []);
    folders.get(dirname(file))!.push(file);
  }
  /** Many systems find "Team.JPG" whatever its letters. */
  const there = new Map([...others, ...folders.keys()].map((path) => [path.toLowerCase(), path]));
  const all = [...own];
  let bytes = 0;
  let isCut = false;
  const take = async (file: string) => {
    if (isCut || !others.delete(file) || !isShown(file) || (await isSecret(join(top, file)))) return;
    bytes += (await stat(join(top, file))).size;
    isCut = all.length >= own.length + MOST_FILES || bytes > MOST_BYTES;
    if (!isCut) all.push(file);
  };
  for (const file of others) if (/^readme(\.\w+)?$/i.test(file)) await take(file);
  for (const file of all) {
    for (const name of pathsNamedIn(top, file, dirname(own[0]!))) {
      const path = there.get(name.toLowerCase()) ?? name;
      // What is built or installed comes along as far as it is named.
      if (isPassedOver(path) && !all.includes(path) && isFile(join(top, path))) others.add(path);
      await take(path);
      const [begin, end] = path.split('*');
      const alike = end === undefined ? [] : (folders.get(dirname(path)) ?? []);
      for (const other of alike) if (other.startsWith(begin!) && other.endsWith(end!)) await take(other);
      // One around the program holds other programs too.
      if (path === '.' || liesIn(path, own[0]!) || !folders.delete(path)) continue;
      for (const other of others) if (liesIn(path, other)) await take(other);
    }
  }
  return { files: all.slice(own.length), isCut };
}

const isPassedOver = (path: string): boolean =>
  !path.startsWith('..') && path.split(sep).some((part) => NEVER_ENTERED.includes(part));

/** Lists of levels or dishes name their pictures. */
const LIST = /\.json$/i;
const PAGE = /\.(?:html?|s?css|less|vue|svelte)$/i;

function pathsNamedIn(top: string, file: string, start: string): ReadonlySet<string> {
  const isPage = PAGE.test(file);
  if (!isCode(file) && !LIST.test(file)) return new Set();
  const text = beginningOf(join(top, file), MOST_READ) ?? '';
  const quoted = Array.from(text.matchAll(/(["'`])((?:\\.|(?!\1)[^\\\n]){1,300})\1/g), ([, , name]) =>
    name!.replace(/\\+/g, '/'),
  );
  // In a page most are names of its parts.
  const inPage = () => [
    ...quoted.flatMap((name) => [name, ...name.split(/[\s,"'()]+/)]),
    ...(text.match(/(?<=(?:href|src)=|url\(["']?)[^\s"'<>()]+/gi) ?? []),
  ];
  const written = isPage ? inPage().filter((name) => /\.\w/.test(name)) : quoted;
  // "prices.json?v=2", "guide.pdf#page=2", "our%20shop.png"
  const names = new Set(written.flatMap((name) => [name, decoded(name.replace(/[?#].*/, ''))]));
  // From "static" programs in Python serve what their pages name.
  const near = [start, join(start, 'static'), dirname(file)];
  const paths = [...names]
    .flatMap(meantBy)
    .flatMap((name) => (name.startsWith('*') ? near : ['', ...near]).map((at) => join(at, name, '.')));
  return new Set(paths);
}

/** Where a program fills something in, any name fits: of "data/{year}.csv", and of "levels/level-" with a number. */
function meantBy(name: string): readonly string[] {
  const [begin = '', rest] = name.split(/[{%*$](.*)/s);
  if (rest === undefined) return /\/[^/.]+$/.test(name) ? [name, `${name}*`] : [name];
  // Of "data/{year}/sales.csv" the folder.
  const folder = begin.replace(/[^/]*$/, '');
  const [ending = ''] = /\.\w+$/.exec(rest) ?? [];
  const known = rest.includes('/') ? folder : (folder || ending) && `${begin}*${ending}`;
  return known ? [known] : [];
}

/** In git's own data are logins, too. Libraries of others go along: the program runs with them. */
const isKept = (place: string): boolean => isSecretFile(place) || /(?:^|[\\/])\.git(?:[\\/]|$)/i.test(place);

/** What never leaves the machine, also behind a link, and private keys under any name. */
export async function isSecret(path: string): Promise<boolean> {
  if (isKept(relative(activeWorkspace(), path)) || leadsAway(path)) return true;
  const file = await open(path).catch(() => undefined);
  if (!file) return true;
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(2_000), 0, 2_000, 0);
    return holdsPrivateKey(buffer.toString('latin1', 0, bytesRead));
  } finally {
    await file.close();
  }
}

/** Whoever made the folder may have named the person's own files in it. */
function leadsAway(path: string): boolean {
  const [folder, real] = [activePlace(), destinationOf(path)];
  return !liesIn(folder, real) || isKept(relative(folder, real));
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
    // It takes the apostrophe of "Anna’s game" for an end, too.
    const literal = (text: string) => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`;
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
  if (code === 0 && (await make(zip, ['zip', '-r', '-q', zip, name])).isThere) {
    await markNames(zip);
    return { path: zip };
  }
  const tar = `${folder}.tar.gz`;
  if ((await make(tar, ['tar', '-czf', tar, name])).isThere) return { path: tar };
  return { problem: 'Could not create archive (install zip, or use the package folder as-is).' };
}

/** "zip" writes names in UTF-8 without saying so: on Windows "nächste.html" then has another name, which no page links to. */
async function markNames(zip: string): Promise<void> {
  const bytes = await readFile(zip);
  const mark = (flags: number) => bytes.writeUInt16LE(bytes.readUInt16LE(flags) | 0x08_00, flags);
  // The list of its files, whose place stands at the end.
  let at = bytes.readUInt32LE(bytes.length - 6);
  while (bytes.toString('latin1', at, at + 4) === 'PK\x01\x02') {
    mark(at + 8);
    mark(bytes.readUInt32LE(at + 42) + 6);
    const lengths = [28, 30, 32].map((length) => bytes.readUInt16LE(at + length));
    at += lengths.reduce((sum, length) => sum + length, 46);
  }
  await writeFile(zip, bytes);
}
