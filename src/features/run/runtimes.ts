/** The one table of the languages whose files can be run, debugged or packaged, and what each needs. */

/** A program with the arguments that stand before those of the person. */
type Program = readonly [program: string, ...args: string[]];

export interface Runtime {
  readonly id: string;
  readonly label: string;
  /** Names of files that are run with it, in lower case; without any the person chooses it. */
  readonly endings?: readonly string[];
  /** Runs a file, whose path follows. */
  readonly run?: Program;
  /** npm brings what runs it. */
  readonly isOfNpm?: true;
  /** Makes an executable of a file first. */
  readonly build?: (source: string, executable: string) => Program;
  /** Succeeds where its tool is there. */
  readonly check: Program;
  /** The package that holds its tool, by package manager; `any` for all that are not named. */
  readonly packages: Readonly<Partial<Record<PackageManager | 'any', string>>>;
}

export type PackageManager = 'apt' | 'dnf' | 'pacman' | 'brew' | 'winget';

/** In the order in which they are offered. */
export const RUNTIMES: readonly Runtime[] = [
  {
    id: 'node',
    label: 'Node.js',
    endings: ['.js', '.cjs', '.mjs', '.jsx', '.node'],
    run: ['node'],
    check: ['node', '--version'],
    packages: { any: 'nodejs', brew: 'node', winget: 'OpenJS.NodeJS.LTS' },
  },
  {
    id: 'ts',
    label: 'TypeScript (tsx)',
    endings: ['.ts', '.tsx'],
    run: ['tsx'],
    isOfNpm: true,
    check: ['npx', '--version'],
    packages: { any: 'npm', brew: 'node', winget: 'OpenJS.NodeJS.LTS' },
  },
  {
    id: 'deno',
    label: 'Deno',
    run: ['deno', 'run', '-A'],
    check: ['deno', '--version'],
    packages: { pacman: 'deno', brew: 'deno', winget: 'DenoLand.Deno' },
  },
  {
    id: 'go',
    label: 'Go',
    endings: ['.go'],
    // The files of its package follow. Else it asks git for a version, and that starts what the folder names for it.
    build: (_source, executable) => ['go', 'build', '-buildvcs=false', '-o', executable],
    check: ['go', 'version'],
    packages: { any: 'go', apt: 'golang-go', dnf: 'golang', winget: 'GoLang.Go' },
  },
  {
    id: 'python',
    label: 'Python',
    endings: ['.py', '.pyw'],
    run: ['python3'],
    check: ['python3', '--version'],
    packages: { any: 'python3', pacman: 'python', brew: 'python', winget: 'Python.Python.3.13' },
  },
  {
    id: 'ruby',
    label: 'Ruby',
    endings: ['.rb'],
    run: ['ruby'],
    check: ['ruby', '--version'],
    packages: { any: 'ruby', winget: 'RubyInstallerTeam.Ruby.3.4' },
  },
  {
    id: 'php',
    label: 'PHP',
    endings: ['.php'],
    run: ['php'],
    check: ['php', '--version'],
    packages: { any: 'php', apt: 'php-cli', dnf: 'php-cli', winget: 'PHP.PHP.8.4' },
  },
  {
    id: 'java',
    label: 'Java',
    endings: ['.java'],
    run: ['java'],
    check: ['java', '--version'],
    packages: {
      any: 'default-jdk',
      dnf: 'java-latest-openjdk-devel',
      pacman: 'jdk-openjdk',
      brew: 'openjdk',
      winget: 'EclipseAdoptium.Temurin.21.JDK',
    },
  },
  {
    id: 'bash',
    label: 'Bash',
    endings: ['.sh', '.bash', '.zsh'],
    run: ['bash'],
    check: ['bash', '--version'],
    packages: { any: 'bash', winget: 'Git.Git' },
  },
  {
    id: 'sh',
    label: 'POSIX shell (sh)',
    run: ['sh'],
    check: ['sh', '-c', 'exit 0'],
    packages: { winget: 'Git.Git' },
  },
  {
    id: 'lua',
    label: 'Lua',
    endings: ['.lua'],
    run: ['lua'],
    check: ['lua', '-v'],
    packages: { any: 'lua', apt: 'lua5.4', winget: 'DEVCOM.Lua' },
  },
  {
    id: 'r',
    label: 'R (Rscript)',
    endings: ['.r'],
    run: ['Rscript'],
    check: ['Rscript', '--version'],
    packages: { any: 'r', apt: 'r-base', dnf: 'R', winget: 'RProject.R' },
  },
  {
    id: 'perl',
    label: 'Perl',
    endings: ['.pl', '.pm'],
    run: ['perl'],
    check: ['perl', '-v'],
    packages: { any: 'perl', winget: 'StrawberryPerl.StrawberryPerl' },
  },
  {
    id: 'swift',
    label: 'Swift',
    endings: ['.swift'],
    run: ['swift'],
    check: ['swift', '--version'],
    packages: { dnf: 'swift-lang', brew: 'swift', winget: 'Swift.Toolchain' },
  },
  {
    id: 'rust',
    label: 'Rust (rustc + run)',
    endings: ['.rs'],
    build: (source, executable) => ['rustc', source, '-o', executable],
    check: ['rustc', '--version'],
    packages: { any: 'rust', apt: 'cargo', winget: 'Rustlang.Rustup' },
  },
  {
    id: 'c',
    label: 'C (gcc + run)',
    endings: ['.c', '.h'],
    // Without "-lm" what uses <math.h> does not link everywhere.
    build: (source, executable) => ['gcc', source, '-o', executable, '-O2', '-g', '-lm'],
    check: ['gcc', '--version'],
    packages: { any: 'gcc', winget: 'BrechtSanders.WinLibs.POSIX.UCRT' },
  },
  {
    id: 'cpp',
    label: 'C++ (g++ + run)',
    endings: ['.cc', '.cpp', '.cxx', '.hpp'],
    build: (source, executable) => ['g++', source, '-o', executable, '-O2', '-g', '-std=c++17'],
    check: ['g++', '--version'],
    packages: { any: 'gcc', apt: 'g++', dnf: 'gcc-c++', winget: 'BrechtSanders.WinLibs.POSIX.UCRT' },
  },
];

export const findRuntime = (id: string): Runtime | undefined =>
  RUNTIMES.find((runtime) => runtime.id === id.toLowerCase());

const runtimeNamed = (path: string): string | undefined =>
  RUNTIMES.find(({ endings }) => endings?.some((ending) => path.toLowerCase().endsWith(ending)))?.id;

/** Whether a file begins something itself, and is not only a part of a program. */
export const hasMain = (text: string): boolean => /\bmain\s*\(|__main__|\brequire\.main\b/.test(text);

/** What runs a file whose name the person writes; what no name tells, like Deno, stays as they have chosen it. */
export const runtimeForName = (path: string, chosen: string): string =>
  (findRuntime(chosen)?.endings && runtimeNamed(path)) || chosen;

/** What a file is run with, by its name: Node.js unless the name tells something else. */
export const detectRuntimeFromPath = (path: string): string => runtimeNamed(path) ?? 'node';

/** What runs a file by its name or, as in "#!/usr/bin/env python3", by its first line; undefined for no program. */
export function runtimeOf(path: string, text: string): string | undefined {
  const [named = ''] = /^#!.*/.exec(text) ?? [];
  return runtimeNamed(path) ?? RUNTIMES.find(({ id }) => new RegExp(`\\b${id}(?![a-z])`).test(named))?.id;
}
