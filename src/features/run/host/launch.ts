/** How a file is started: with which program, after which compiler, and what is said where one is missing. */
import { existsSync } from 'node:fs';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, delimiter, dirname, extname, isAbsolute, join, sep } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { parseJson, recordOf } from '../../../json.ts';
import { foldersAbove, readText, realPath } from '../../../real-path.ts';
import { findProgram } from '../../../search-path.ts';
import { personalEnvironment } from '../../processes/host/environment.ts';
import { type Command, type ProgramResult, runProgram } from '../../processes/host/program.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { RunTarget } from '../channels.ts';
import { findRuntime, type PackageManager, type Runtime } from '../runtimes.ts';
import { compileWithClasses } from './java.ts';
import { pythonTarget } from './python.ts';
import type { Launch } from './slot.ts';

type List = Exclude<Command, string>;
const isWindows = process.platform === 'win32';

export interface Target {
  readonly runtime: Runtime;
  readonly path: string;
  readonly args: readonly string[];
  /** In which the program runs. */
  readonly folder: string;
}

/** What a person types may begin in the open folder. The guard still has to see each "..". */
export function targetOf(request: Partial<RunTarget> | undefined): string {
  const path = String(request?.targetPath ?? '').trim();
  return !path || isAbsolute(path) ? path : `${activeWorkspace()}${sep}${path}`;
}

/** Compiles it first where its language asks for that. */
export async function resolveRunInvocation(target: Target, signal: AbortSignal): Promise<Launch> {
  const { runtime, path, args, folder } = target;
  const isThere = await canRun(runtime, path);
  if (runtime.run) {
    const [program, ...first] = await onThisSystem(runtime.run, path);
    const problem = isThere ? undefined : missing(program, runtime);
    const classes = isThere && runtime.id === 'java' && (await launchWithClasses(target, signal));
    if (classes) return classes;
    const tool = isThere && runtime.isOfNpm ? await toolOfNpm(program, path, signal) : program;
    if (runtime.id === 'ts') first.push(...settingsOf(path));
    if (runtime.id !== 'python') return { command: [tool, ...first, path, ...args], folder, problem };
    const file = await pythonTarget(path, folder, tool);
    return { command: [tool, ...first, ...file, ...args], folder, problem };
  }
  if (!isThere) throw new Refusal(missing(runtime.check[0], runtime));
  if (/\.h(pp)?$/i.test(path)) {
    throw new Refusal('A header holds no program. Run the file that includes it and has main().');
  }
  const manifest = runtime.id === 'rust' && cargoPackage(path);
  const program = manifest && (await programOf(manifest, path, signal));
  if (program) return { command: [...program, '--', ...args], folder };
  const { own, clean } = await folderFor(runtime);
  try {
    const executable = join(own, basename(path, extname(path)) + (isWindows ? '.exe' : ''));
    await build(target, executable, signal);
    return { command: [executable, ...args], folder, clean };
  } catch (error) {
    clean();
    throw error;
  }
}

/** In its package a TypeScript file may call others by names of its own; the tool looks for them where it starts. */
function settingsOf(path: string): string[] {
  const settings = above(path).map((folder) => join(folder, 'tsconfig.json'));
  const nearest = settings.find((file) => existsSync(file));
  return nearest ? ['--tsconfig', nearest] : [];
}

/** The project's own, else the one that npm has for the person or brings now. */
async function toolOfNpm(name: string, path: string, signal: AbortSignal): Promise<string> {
  const places = above(path).map((folder) => join(folder, 'node_modules', '.bin'));
  const own = findProgram(name, { PATH: places.join(delimiter) }) ?? brought.get(name);
  if (own && existsSync(own)) return own;
  const [npx] = await onThisSystem(['npx']);
  const { stdout, stderr } = await runProgram([npx, '-y', '-p', name, '-c', 'node -p process.env.PATH'], {
    folder: homedir(),
    owner: signal,
  });
  const tool = findProgram(name, { PATH: stdout.trim() });
  if (!tool) throw new Refusal(stderr.trim() || `npm does not find ${name}`);
  brought.set(name, tool);
  return tool;
}

/** To ask npm takes longer than most programs run. */
const brought = new Map<string, string>();

async function folderFor({ id }: Runtime) {
  const own = await mkdtemp(join(tmpdir(), `kuv-ide-${id}-`));
  return { own, clean: () => void rm(own, { recursive: true, force: true }).catch(() => {}) };
}

/** Undefined where `java` takes the file itself. */
async function launchWithClasses(
  { runtime, path, args, folder }: Target,
  signal: AbortSignal,
): Promise<Launch | undefined> {
  const { own, clean } = await folderFor(runtime);
  const compiled = await compileWithClasses(path, own, (sources, sourcePath) =>
    runProgram(['javac', '-d', own, '-sourcepath', sourcePath, ...sources], { folder: own, owner: signal }),
  ).catch(() => undefined);
  if (compiled?.made.code === 0) return { command: ['java', ...compiled.args, ...args], folder, clean };
  clean();
  // Without the compiler's own command `java` may still know what to do.
  if (!compiled || compiled.made.failure) return undefined;
  throw new Refusal(compiled.made.stderr.trim() || 'javac failed');
}

async function build({ runtime, path }: Target, executable: string, signal: AbortSignal): Promise<void> {
  const command = runtime.build!(path, executable);
  const compile = (folder: string) => (more: readonly string[]) =>
    runProgram([...command, ...more], { folder, owner: signal });
  const made =
    runtime.id === 'go'
      ? compileGo(await packageFiles(path), compile(dirname(path)))
      : compileWithParts(path, compile(homedir()));
  const { code, stdout, stderr } = await made;
  if (code !== 0) throw new Refusal(stderr.trim() || stdout.trim() || `${command[0]} failed`);
}

/** As in C: what lies beside a file and is not needed would start with it all the same. */
async function compileGo(
  files: readonly string[],
  compile: (files: readonly string[]) => Promise<ProgramResult>,
): Promise<ProgramResult> {
  const alone = await compile(files.slice(0, 1));
  return alone.code === 0 || files.length === 1 ? alone : compile(files);
}

/** Who has failed then: what was missing, each system says in the person's language. */
const LINKING = /collect2|linker command failed/;

/**
 * Where a C or C++ file uses functions that it does not define, the sources beside it are compiled with it. `compile` starts
 * elsewhere: where it starts, a linker takes a file with the name of a library for that library.
 */
export async function compileWithParts(
  path: string,
  compile: (parts: readonly string[]) => Promise<ProgramResult>,
): Promise<ProgramResult> {
  const alone = await compile([]);
  if (alone.code === 0 || !LINKING.test(alone.stderr)) return alone;
  const beside = await sourcesBeside(path, /\.c$/i.test(path) ? /\.c$/i : /\.(c|cc|cpp|cxx)$/i);
  const parts = withoutStart(beside, C_MAIN);
  if (!parts.length) return alone;
  const whole = await compile([...parts.map((name) => join(dirname(path), name)), '-lm']);
  // Either may tell what is wrong.
  return whole.code === 0 ? whole : { ...whole, stderr: `${alone.stderr}\n${whole.stderr}` };
}

/** Of the package that a file in Rust belongs to: its compiler alone knows none of the others that the file uses. */
const cargoPackage = (path: string): string | undefined =>
  above(path)
    .map((folder) => join(folder, 'Cargo.toml'))
    .find((manifest) => /^\[package\]/m.test(readText(manifest)));

/**
 * Runs the program that begins in a file; for one that is a part of others, that of its package. Undefined for one with a start of
 * its own that the package does not know, as exercises are.
 */
async function programOf(manifest: string, path: string, signal: AbortSignal): Promise<List | undefined> {
  const where = ['--manifest-path', manifest];
  const look: List = ['cargo', 'metadata', '--no-deps', '--format-version=1', ...where];
  const { stdout, failure } = await runProgram(look, { folder: dirname(manifest), owner: signal });
  if (failure) throw new Refusal(missing('cargo', findRuntime('rust')!));
  const { packages = [] } = recordOf(parseJson(stdout)) as { packages?: readonly CargoPackage[] };
  const targets = packages.flatMap(({ targets }) => targets);
  const own = targets.find(({ src_path }) => realPath(src_path) === realPath(path));
  if (targets.length && !own && /^(?:pub )?fn main\(/m.test(readText(path))) return undefined;
  const kind = own?.kind.find((kind) => /^(?:bin|example)$/.test(kind));
  return ['cargo', 'run', ...where, ...(own && kind ? [`--${kind}`, own.name] : [])];
}

interface CargoPackage {
  readonly targets: readonly {
    readonly name: string;
    readonly kind: readonly string[];
    readonly src_path: string;
  }[];
}

const C_MAIN = /^[\w\s]*\bmain\s*\(/m;

const GO_MAIN = /^func main\(/m;

/**
 * Go builds a folder. Without a module, and where others beside this file begin a program too, as exercises do, it takes names of
 * files: this one, and those that have no start of their own.
 */
export async function packageFiles(path: string): Promise<string[]> {
  // Else it would build the folder's program in place of the file that was meant.
  if (extname(path) !== '.go') return [basename(path)];
  // What it makes of any other package is no program either.
  const [, name = 'main'] = /^\s*package\s+(\w+)/m.exec(readText(path)) ?? [];
  if (name !== 'main') {
    throw new Refusal(
      `${basename(path)} is a part of package ${name}: only a file of package main can be run.`,
    );
  }
  const beside = await sourcesBeside(path, /(?<!_test)\.go$/);
  const isInModule = foldersAbove(path).some((folder) => existsSync(join(folder, 'go.mod')));
  // What says when it is built is for other systems, or makes files.
  const isExercise = beside.some(({ text }) => GO_MAIN.test(text) && !/^\/\/go:build /m.test(text));
  return isInModule && !isExercise ? ['.'] : [basename(path), ...withoutStart(beside, GO_MAIN)];
}

interface Source {
  /** No compiler takes such a path for an option. */
  readonly path: string;
  readonly text: string;
}

async function sourcesBeside(path: string, ending: RegExp): Promise<Source[]> {
  const folder = dirname(path);
  const names = (await readdir(folder)).filter((name) => ending.test(name) && name !== basename(path));
  return names.map((name) => ({ path: `./${name}`, text: readText(join(folder, name)) }));
}

/** Those that belong to whichever program needs them. */
const withoutStart = (sources: readonly Source[], start: RegExp): string[] =>
  sources.flatMap(({ path, text }) => (start.test(text) ? [] : path));

/** A program under the name that it has here. With a `path`, which the person has started, the one of its project. */
export async function onThisSystem([program, ...args]: List, path?: string): Promise<List> {
  if (program === 'python3') {
    const own = path && ownPython(path);
    return [own || (isWindows ? 'python' : (await personalEnvironment()).PYTHON_BIN || program), ...args];
  }
  return [isWindows && program === 'npx' ? 'npx.cmd' : program, ...args];
}

/**
 * The Python that a project brings along with its packages. It came with the folder, so that nothing but the start of a
 * program may start it.
 */
export function ownPython(path: string): string | undefined {
  for (const at of above(path)) {
    for (const name of ['.venv', 'venv', 'env']) {
      const python = join(at, name, ...(isWindows ? ['Scripts', 'python.exe'] : ['bin', 'python']));
      if (existsSync(join(at, name, 'pyvenv.cfg')) && existsSync(python)) return python;
    }
  }
  return undefined;
}

/** The folders around a file, from the nearest to the open one. */
const above = (path: string): string[] =>
  foldersAbove(path).filter((folder) => isWithin(activeWorkspace(), folder));

// ---- what is there

/** Whether there is something that runs this file. */
export const canRun = async ({ id }: Runtime, path: string): Promise<boolean> =>
  (id === 'python' && ownPython(path) !== undefined) || checkRuntimeToolAvailable(id);

const LIMIT_MS = 20_000;
/** Found once, a tool counts as there until the host ends. */
const found = new Set<string>();

/** Whether the tool of a runtime answers when it is asked for its version. */
export async function checkRuntimeToolAvailable(id: string): Promise<boolean> {
  const runtime = findRuntime(id);
  if (!runtime) return false;
  const command = await onThisSystem(runtime.check);
  if (found.has(command[0])) return true;
  // Some look for settings where they start, and in the system's folder for passing files anybody can leave them.
  const { code } = await runProgram(command, { folder: homedir(), limitMs: LIMIT_MS });
  if (code === 0) found.add(command[0]);
  return code === 0;
}

const missing = (program: string, runtime: Runtime): string =>
  `Runtime command not found: "${program}". Install it or fix PATH, then try again.${howToInstall(runtime)}`;

const MANAGERS: readonly (readonly [PackageManager, command: string, program: string])[] = [
  ['apt', 'sudo apt install', '/usr/bin/apt-get'],
  ['dnf', 'sudo dnf install', '/usr/bin/dnf'],
  ['pacman', 'sudo pacman -S', '/usr/bin/pacman'],
];

/** The command that installs the tool of a runtime on this system, as a sentence; empty where we know of none. */
export function howToInstall({ packages }: Runtime): string {
  const [manager, install] =
    process.platform === 'win32'
      ? (['winget', 'winget install'] as const)
      : process.platform === 'darwin'
        ? (['brew', 'brew install'] as const)
        : (MANAGERS.find(([, , program]) => existsSync(program)) ?? []);
  const name = manager && (packages[manager] ?? (manager === 'winget' ? undefined : packages.any));
  return name ? `\nTo install it: ${install} ${name}` : '';
}
