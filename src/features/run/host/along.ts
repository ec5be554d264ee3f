/**
 * What a folder has start along with a file that somebody runs, or with a shell, though neither says anything of it. They have agreed
 * to the file: about the rest they are asked once.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { readText, realPath } from '../../../real-path.ts';
import { isProgram } from '../../../search-path.ts';
import { askedBy, type Brought, bringing } from '../../consent/host/consent.ts';
import { readAny } from '../../git/host/git.ts';
import { entriesOf } from '../../git/host/nearby.ts';
import { personalEnvironment } from '../../processes/host/environment.ts';
import { namingPrograms } from '../../processes/host/named-programs.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { everythingThere } from '../../workspace/host/open-files.ts';
import { runtimeOf } from '../runtimes.ts';
import { resourcesFor } from './java.ts';
import { above, around, cargoPackage, ownPython } from './launch.ts';
import { trapsForCommands } from './traps.ts';

/** Where version managers read which programs a folder wants, beside the folder itself. */
const PLACES = ['', 'mise/', '.mise/', '.config/', '.config/mise/', '.config/mise/conf.d/'];

/** They count for all that lies below them. */
function versionsAround(path: string): string[] {
  const places = around(path).flatMap((at) => PLACES.map((place) => join(at, place)));
  return namingPrograms(places.flatMap((place) => entriesOf(place).map((name) => join(place, name))));
}

/** In a shell somebody may go on to any folder. */
const filesBelow = async (): Promise<string[]> =>
  (await everythingThere()).flatMap(({ fullPath, isDirectory }) => (isDirectory ? [] : fullPath));

/** Some people have "./bin" or the like in their search path, and most prompts run git. */
async function inPlaceOfGit(): Promise<string[]> {
  const { PATH = '' } = await personalEnvironment();
  const places = PATH.split(delimiter).filter((place) => place && !isAbsolute(place));
  const isMeant = (file: string) => places.some((place) => file.endsWith(sep + join(place, 'git')));
  const own = places.map((place) => join(activeWorkspace(), place, 'git'));
  return [...own, ...(await filesBelow()).filter(isMeant)].filter(isProgram);
}

/** `line`: what a shell runs; empty where somebody is to write there. */
type Look = (path: string, folder: string, line: string) => readonly string[] | Promise<readonly string[]>;

/**
 * What a runtime takes from the open folder by itself, with a file that one runs, and starts or follows. Only what is there
 * counts.
 */
const TAKEN: Readonly<Record<string, Look>> = {
  python: async (path) => [...(await foreignPython(path)), ...(await compiledModules(path))],
  // The name may end with that of a processor, which most systems leave empty.
  r: (_, folder) =>
    ['.Rprofile', '.Renviron', '.Renviron.', '.Renviron.x64'].map((name) => join(folder, name)),
  java: servicesFor,
  // Where a program has parts in C, a linker starts there and takes this for its own library.
  go: (path) => [join(dirname(path), 'libgcc_s.so.1')],
  rust: (path) => partsOfPackage(path),
  c: precompiled,
  cpp: precompiled,
  perl: () => thingsLike(/\.pmc$/),
  // It brings all packages of a project before a program of it starts, and their scripts run where the project says so.
  deno: (path) =>
    around(path)
      .flatMap((at) => ['deno.json', 'deno.jsonc'].map((name) => join(at, name)))
      .filter((settings) => /allowScripts|\\u/.test(readText(settings))),
  shell: async (path, folder, line) => [
    ...namingPrograms(await filesBelow(), line),
    ...(/\bpy(?:thon|test)|\.pyw?\b/i.test(line) ? await compiledModules(path) : []),
    ...(/\bjava/i.test(line) ? servicesFor(path, folder) : []),
    ...(/^(?:c|cpp)$/.test(runtimeOf(path, '') ?? '') ? await precompiled() : []),
    ...(line ? [] : [...(await foreignEnvironments(path)), ...(await inPlaceOfGit())]),
  ],
};

export async function findAlong(runtime: string, path: string, line = ''): Promise<Brought> {
  const folder = activeWorkspace();
  const taken = (await TAKEN[runtime]?.(path, folder, line)) ?? [];
  const isShell = runtime === 'shell';
  const purpose = isShell ? 'In terminals and with commands' : 'When you run a file';
  return askedBy(folder, [
    ...bringing(purpose, [...taken.filter(existsSync), ...versionsAround(path)]),
    ...(isShell ? await trapsForCommands(line) : []),
  ]);
}

/** In shells, for commands, and in each part of the folder with one file of each language. */
export async function findAllAlong(): Promise<Brought[]> {
  const folder = activeWorkspace();
  const files = new Map<string, readonly [runtime: string, path: string]>();
  for (const path of await filesBelow()) {
    const runtime = runtimeOf(path, '');
    const [part] = relative(folder, dirname(path)).split(sep);
    if (runtime) files.set(`${runtime} ${part}`, [runtime, path]);
  }
  return Promise.all([
    ...['', 'git'].map((line) => findAlong('shell', join(folder, 'any'), line)),
    ...Array.from(files.values(), ([runtime, path]) => findAlong(runtime, path)),
  ]);
}

/**
 * What a shell has in addition once the Python of the open folder is activated there: else a line that starts "python" or "pip"
 * means another one than a file that is run. Nothing where that is still to be allowed.
 */
export async function activated(): Promise<Record<string, string>> {
  const file = join(activeWorkspace(), 'any.py');
  const python = ownPython(file);
  const isAsked = askedBy(activeWorkspace(), bringing('', await foreignPython(file))).programs.length > 0;
  if (!python || isAsked) return {};
  const programs = dirname(python);
  const own = await personalEnvironment();
  const name = Object.keys(own).find((one) => one.toUpperCase() === 'PATH') ?? 'PATH';
  return { VIRTUAL_ENV: dirname(programs), [name]: [programs, own[name]].join(delimiter) };
}

/** The project's Python, unless it was made here. */
async function foreignPython(path: string): Promise<string[]> {
  const python = ownPython(path);
  return python && !(await isMadeHere(join(dirname(python), 'activate'))) ? [python] : [];
}

/** Of an environment, what a shell runs or takes on. */
const TAKEN_ON = [
  ...['.venv', 'venv', 'env'].map((name) => `${name}/bin/activate`),
  '_opam/.opam-switch/environment',
];

/** Many have their shell take on the environment of the folder that it is in. */
async function foreignEnvironments(path: string): Promise<string[]> {
  const python = await foreignPython(path);
  if (python.length) return python;
  const foreign: string[] = [];
  for (const script of above(path).flatMap((at) => TAKEN_ON.map((name) => join(at, name))))
    if (existsSync(script) && !(await isMadeHere(script))) foreign.push(script);
  return foreign;
}

/**
 * An environment names the place where it was made: whoever packs one for others does not know theirs, as that holds the person's
 * name. A stick or a container has the same on many machines. Commits, too, may bring programs into it, and a pull puts them in
 * the place of those that git leaves out.
 */
async function isMadeHere(script: string): Promise<boolean> {
  const folder = dirname(dirname(script));
  const isOfPerson = realPath(folder)
    .split(sep)
    .includes(basename(realPath(homedir())));
  if (!isOfPerson || (await readAny(['ls-files'], { folder }))) return false;
  const [, named = ''] =
    /^\s*(?:(?:export )?VIRTUAL_ENV=|OPAM_SWITCH_PREFIX\t=\t)([^\t\n]*)/m.exec(readText(script)) ?? [];
  // In quotes, or in a call for Windows. More would be a guess at several places.
  return [folder, realPath(folder)].some(
    (path) => named.includes(path) && named.length < path.length + '$(cygpath "")'.length + 2,
  );
}

/** With the name under which it is imported. */
const COMPILED = /^([^.]+)\.(?:.*\.)?(?:so|pyd|pyc)$/;
/** Python's own place for what it compiles, which it does not read here, and packages, which nobody takes for the program. */
const ELSEWHERE = /^(?:\..*|__pycache__|site-packages|node_modules)$/;

/**
 * Python takes a module that has come compiled before the text beside it and, where the program lies, before its own modules: what
 * reads harmless is not what runs.
 */
async function compiledModules(path: string): Promise<string[]> {
  const first = [activeWorkspace(), dirname(path)];
  return (await thingsLike(COMPILED)).filter((file) => {
    const [, name = ''] = COMPILED.exec(basename(file))!;
    // A folder that begins with that is a module, too.
    const modules = [join(dirname(file), name), ...(name === '__init__' ? [dirname(file)] : [])];
    return modules.some((module) => first.includes(dirname(module)) || existsSync(`${module}.py`));
  });
}

/** Links, too: what runs is where they lead. And folders: of one called "b.h.gch" a compiler takes whatever fits. */
async function thingsLike(names: RegExp): Promise<readonly string[]> {
  const isElsewhere = (path: string) =>
    relative(activeWorkspace(), dirname(path))
      .split(sep)
      .some((name) => ELSEWHERE.test(name));
  const all = (await everythingThere()).map(({ fullPath }) => fullPath);
  return all.filter((path) => names.test(basename(path)) && !isElsewhere(path));
}

/** Its compiler and libraries look for parts of theirs there. What other programs look for, these start themselves. */
function servicesFor(path: string, folder: string): string[] {
  const places = [folder, ...resourcesFor(path)].map((place) => join(place, 'META-INF/services'));
  return places.filter((place) => entriesOf(place).some((name) => OF_JAVA.test(name)));
}
const OF_JAVA = /^(?:javax?|jdk|(?:com\.)?sun|org\.(?:xml|w3c))\./i;

/** Compilers of C take these in the place of the header beside them. */
function precompiled(): Promise<readonly string[]> {
  return thingsLike(/\.\w+\.[gp]ch$/);
}

/** It names scripts that run while it is built, as the packages do that it names; its settings name more programs. */
function partsOfPackage(path: string): string[] {
  const manifest = cargoPackage(path);
  if (!manifest) return [];
  const places = around(manifest);
  const settings = places.flatMap((at) => ['config.toml', 'config'].map((name) => join(at, '.cargo', name)));
  const targets = places.map((at) => join(at, 'target')).filter((target) => !isBuiltHere(target));
  return [...(isJustBegun(manifest) ? [] : [manifest]), ...settings, ...targets];
}

/** As "cargo new" writes it: nothing else is built with it. */
const BEGUN =
  /^(?:#.*|\[(?:package|dependencies)\]|(?:name|version|edition|authors|description|license) = .*)?\r?$/;

const isJustBegun = (manifest: string): boolean =>
  readText(manifest)
    .split('\n')
    .every((line) => BEGUN.test(line)) &&
  !existsSync(join(dirname(manifest), 'build.rs')) &&
  // One further up has a say, too.
  around(manifest).filter((at) => existsSync(join(at, 'Cargo.toml'))).length === 1;

/**
 * Cargo takes what was built of other texts for new where the times agree, and archives bring those along. It notes the place where
 * it was built.
 */
function isBuiltHere(target: string): boolean {
  const places = [target, realPath(target)];
  const notes = entriesOf(target)
    .map((kind) => join(target, kind, 'deps'))
    .flatMap((deps) => entriesOf(deps).map((name) => join(deps, name)))
    .filter((file) => file.endsWith('.d'));
  return notes.length > 0 && notes.every((note) => places.some((place) => readText(note).includes(place)));
}
