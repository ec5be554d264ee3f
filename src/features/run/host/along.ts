/**
 * What a folder has start along with a file that somebody runs, or with a shell, though neither says anything of it. They have agreed
 * to the file: about the rest they are asked once.
 */
import { existsSync } from 'node:fs';
import { basename, delimiter, dirname, join, relative } from 'node:path';
import { foldersAbove, liesIn, readText, realPath } from '../../../real-path.ts';
import { type Brought, isAllowed, nameFor } from '../../consent/host/consent.ts';
import { readAny } from '../../git/host/git.ts';
import { entriesOf } from '../../git/host/nearby.ts';
import { personalEnvironment } from '../../processes/host/environment.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles, wholeTree } from '../../workspace/host/open-files.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { flattenFileTree } from '../../workspace/tree.ts';
import { resourcesFor } from './java.ts';
import { above, cargoPackage, ownPython } from './launch.ts';

/** Where version managers read which programs a folder wants, in it and in these folders. */
const VERSIONS = /(?:^|\/)(?:\.?mise\b.*\.toml|\.tool-versions)$/i;
/** These name one version, and any other path leads there, too. */
const ONE_VERSION = /(?:^|\/)(?:rust-toolchain(?:\.toml)?|\.nvmrc|\.\w+-version)$/i;
const PLACES = ['', 'mise/', '.mise/', '.config/', '.config/mise/', '.config/mise/conf.d/'];
/**
 * A version that begins so leads to the folder's own programs, of whatever name: a "git" among them runs in the place of the
 * person's. Any of its signs may be written as a number.
 */
const OWN = /(?<=^|["'\s])path:|\\(?:x|u00|U0{6})(?:70|61|74|68|3a)/i;
const PATH = /\\|\.\.\/|(?<=^|["'\s])(?:path:|\/\S)/;
/** There a backslash goes on in the next line. */
const asOneLine = (text: string): string => text.replace(/\\\s+/g, '');

const wantsOwn = (file: string): boolean =>
  VERSIONS.test(file)
    ? OWN.test(asOneLine(readText(file)))
    : ONE_VERSION.test(file) && PATH.test(readText(file));

/**
 * They count for all that lies below them: for the open folder as far up as its repository goes. In a shell somebody may go on to
 * any folder in it.
 */
async function ownVersions(folder: string, path: string, isShell: boolean): Promise<string[]> {
  const { root } = findWorkingTree(folder) ?? { root: folder };
  const around = [...above(path), folder, ...foldersAbove(folder).filter((each) => liesIn(root, each))];
  const near = around.flatMap((at) =>
    PLACES.flatMap((place) => entriesOf(join(at, place)).map((name) => join(at, place, name))),
  );
  const below = isShell ? flattenFileTree(await wholeTree()) : [];
  return [...new Set([...near, ...below.map(({ fullPath }) => fullPath)])].filter(wantsOwn);
}

/** Java's compiler and libraries look for parts of theirs there. */
const SERVICES = 'META-INF/services';

/** In the folder where the program runs. */
const READ_THERE: Readonly<Record<string, readonly string[]>> = {
  // The name may end with that of a processor, which most systems leave empty.
  r: ['.Rprofile', '.Renviron', '.Renviron.', '.Renviron.x64'],
  java: [SERVICES],
};

/** With the name under which it is imported. */
const COMPILED = /^([^.]+)\.(?:.*\.)?(?:so|pyd|pyc)$/;
/** Python's own place for what it compiles, which it does not read here, and packages, which nobody takes for the program. */
const ELSEWHERE = /^(?:\..*|__pycache__|site-packages|node_modules)$/;

/**
 * Python takes a module that has come compiled before the text beside it and, where the program lies, before its own modules: what
 * reads harmless is not what runs.
 */
async function compiledModules(folder: string, path: string): Promise<string[]> {
  const { paths } = await openFiles().files(folder, (name, isDirectory) =>
    isDirectory ? !ELSEWHERE.test(name) : COMPILED.test(name),
  );
  return paths.filter((file) => {
    const [, name = ''] = COMPILED.exec(basename(file))!;
    return [folder, dirname(path)].includes(dirname(file)) || existsSync(join(dirname(file), `${name}.py`));
  });
}

export function bringing(purpose: string, files: readonly string[]): Brought {
  const folder = activeWorkspace();
  const names = files.map((file) => relative(folder, file));
  return { folder, programs: names.map((what) => ({ purpose, what, as: nameFor(what) })) };
}

export async function findAlong(runtime: string, path: string): Promise<Brought> {
  const folder = activeWorkspace();
  const isShell = runtime === 'shell';
  const python = runtime === 'python' && ownPython(path);
  const found = (READ_THERE[runtime] ?? []).map((name) => join(folder, name)).filter(existsSync);
  if (runtime === 'java') {
    found.push(
      ...resourcesFor(path)
        .map((resources) => join(resources, SERVICES))
        .filter(existsSync),
    );
  }
  found.push(...(await ownVersions(folder, path, isShell)));
  if (python && !(await isMadeHere(python))) found.push(python);
  // Whoever runs it, also with a line in a shell. Without a program it is only asked which Python there is.
  if (/\.pyw?$/i.test(path) && existsSync(path)) found.push(...(await compiledModules(folder, path)));
  // Where a program has parts in C, a linker starts there and takes this for its own library.
  const library = join(dirname(path), 'libgcc_s.so.1');
  if (runtime === 'go' && existsSync(library)) found.push(library);
  // It names scripts that run while it is built, as the packages do that it names.
  if (runtime === 'rust') found.push(...[cargoPackage(path) ?? []].flat());
  if (runtime === 'deno') found.push(...above(path).flatMap(denoSettings).filter(letsPackagesStart));
  const purpose = isShell
    ? 'Programs of this folder in the place of yours, as these files say'
    : `Along with ${basename(path)}, which does not say so itself`;
  return bringing(purpose, found);
}

/**
 * What a shell has in addition once the Python of the open folder is activated there: else a line that starts "python" or "pip"
 * means another one than a file that is run. Nothing where that is still to be allowed.
 */
export async function activated(): Promise<Record<string, string>> {
  const file = join(activeWorkspace(), 'any.py');
  const python = ownPython(file);
  if (!python || !isAllowed(await findAlong('python', file))) return {};
  const programs = dirname(python);
  const own = await personalEnvironment();
  const name = Object.keys(own).find((one) => one.toUpperCase() === 'PATH') ?? 'PATH';
  return { VIRTUAL_ENV: dirname(programs), [name]: [programs, own[name]].join(delimiter) };
}

const denoSettings = (folder: string) => ['deno.json', 'deno.jsonc'].map((name) => join(folder, name));

/** Deno brings all packages of a project before a program of it starts, and their scripts run where the project says so. */
const letsPackagesStart = (path: string): boolean => /allowScripts|\\u/.test(readText(path));

/**
 * A Python environment names the place where it was made: whoever packs one for others does not know theirs. But commits may bring
 * programs into it, and a pull puts them in the place of those that git leaves out.
 */
async function isMadeHere(python: string): Promise<boolean> {
  const folder = dirname(dirname(python));
  if (await readAny(['ls-files'], { folder })) return false;
  const script = readText(join(dirname(python), 'activate'));
  const [, named = ''] = /^\s*(?:export )?VIRTUAL_ENV=(.*)/m.exec(script) ?? [];
  // In quotes, or in a call for Windows. More would be a guess at several places.
  return [folder, realPath(folder)].some(
    (path) => named.includes(path) && named.length < path.length + '$(cygpath "")'.length + 2,
  );
}
