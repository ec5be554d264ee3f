/** Puts a small program or website into a folder of its own that others can run, and an archive of it. */
import { existsSync, realpathSync } from 'node:fs';
import { chmod, copyFile, mkdir, mkdtemp, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { homedir, release, tmpdir, type } from 'node:os';
import { basename, delimiter, dirname, join, relative } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { isFile, liesIn } from '../../../real-path.ts';
import { decoded } from '../../../text.ts';
import { isHtmlPath } from '../../preview/pages.ts';
import { runProgram } from '../../processes/host/program.ts';
import { shellWord } from '../../processes/shell-line.ts';
import { holdsSecret } from '../../secrets/texts.ts';
import { PACKAGES_FOLDER } from '../../workspace/host/folder-files.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { freePath, isForEverything, projectAround } from '../../workspace/host/projects.ts';
import { beginningOf } from '../../workspace/host/reading.ts';
import { programsIn } from '../../workspace/host/unasked.ts';
import type { PackageResult } from '../channels.ts';
import { detectPackageKindFromPath } from '../package-kind.ts';
import { findRuntime } from '../runtimes.ts';
import {
  checkRuntimeToolAvailable,
  compileWithParts,
  howToInstall,
  onThisSystem,
  ownPython,
} from './launch.ts';
import { archive, collectFiles, copyInto, findNamed, isSecret, MOST_READ } from './package-files.ts';

interface PackageRequest {
  readonly workspace: string;
  readonly runtime: string;
  readonly targetPath: string;
  /** What belongs to it though the program does not name it, as `leftOut` tells it. Secrets never do. */
  readonly also: readonly string[];
}

/** A package that is being made. */
interface Draft {
  readonly workspace: string;
  readonly target: string;
  /** Its own folder. */
  readonly folder: string;
  readonly notes: string[];
  readonly also: readonly string[];
  /** What the program reads. */
  readonly data: string[];
  readonly leftOut: string[];
  isCut: boolean;
}

interface Made {
  readonly title: string;
  readonly artifactPath: string;
  /** Its part of the README. */
  readonly howToRun: string;
}

const isWindows = process.platform === 'win32';
const platformLabel = isWindows ? 'windows' : process.platform === 'darwin' ? 'macos' : 'linux';

export async function packageProject(request: PackageRequest): Promise<PackageResult> {
  // A path may also name the project by where its links lead.
  const isWritten = liesIn(request.workspace, request.targetPath);
  const [workspace, target] = [request.workspace, request.targetPath].map((path) =>
    isWritten ? path : realpathSync.native(path),
  ) as [string, string];
  const kind = detectPackageKindFromPath(target, request.runtime);
  const site = kind === 'web' ? await findSite(workspace, target) : undefined;
  if (!kind || (kind === 'web' && !site)) {
    throw new Refusal(
      'Package supports Python (.py), C (.c), C++ (.cpp), and simple web (.html). Select one of those targets.',
    );
  }
  const around = site?.folder ?? dirname(target);
  if (isForEverything(around)) {
    throw new Refusal(
      `All that lies in ${around} would be packaged, too. Put the program into a folder of its own first.`,
    );
  }
  const name = sanitizeBaseName(basename(site?.folder ?? target));
  const stamp = new Date().toISOString().replace(/[-:]|\..*/g, '');
  const folder = freePath(join(workspace, PACKAGES_FOLDER, `${name}-${platformLabel}-${stamp}`));
  // The folder of packages may be a link that came with the project.
  requireWorkspacePath(folder, { byAgent: true });
  await mkdir(folder, { recursive: true });
  // Packages hold data that git leaves out elsewhere.
  await writeFile(join(workspace, PACKAGES_FOLDER, '.gitignore'), '*\n', { flag: 'wx' }).catch(() => {});

  const { also } = request;
  const draft: Draft = { workspace, target, folder, also, notes: [], data: [], leftOut: [], isCut: false };
  const making = kind === 'web' ? packWeb(draft, site!) : PACKERS[kind](draft);
  const made = await making.catch(async (failure) => {
    // Half a package is none.
    await rm(folder, { recursive: true, force: true });
    throw failure;
  });
  // The project's own stays.
  const about = await freeName(folder, 'README.md', 'HOW-TO-RUN.md', 'HOW-TO-RUN-THIS.md');
  await writeFile(join(folder, about), readme(made));
  draft.notes.unshift(
    ...warn('read its data', draft.data),
    ...warn('use the passwords and keys in it', await withSecrets(folder)),
  );
  if (draft.isCut) draft.notes.push('There is more than a package takes: some files were left out');
  const archived = await archive(folder);
  // The folder of packages is not followed.
  openFiles().touch(folder);
  const message = `Packaged ${kind} for ${platformLabel}`;
  return {
    message: 'path' in archived ? message : `${message} (folder ready; archive: ${archived.problem})`,
    kind,
    platform: platformLabel,
    packageDir: folder,
    zipPath: 'path' in archived ? archived.path : '',
    artifactPath: made.artifactPath,
    notes: draft.notes,
    leftOut: draft.leftOut,
    isCut: draft.isCut,
  };
}

/** What belongs to a program though that names it nowhere. All else may be anything: letters, pictures of patients, a backup. */
const ABOUT = /^(?:readme|license|robots)\b|^(?:\.htaccess|favicon\.\w+)$|\.(?:so|pyd|dll|dylib|kv)$/i;

/** Nobody reads these. */
const MEDIA = /\.(?:png|jpe?g|gif|svg|webp|ico|woff2?|[ot]tf|mp[34]|wav|ogg)$/i;

/** Those of a package's texts with passwords or keys in them. */
async function withSecrets(folder: string): Promise<string[]> {
  const names = (await readdir(folder, { recursive: true })).sort();
  return names.filter((name) => holdsSecret(beginningOf(join(folder, name)) ?? ''));
}

const warn = (ofWhat: string, names: readonly string[]): string[] =>
  names.length ? [`Whoever gets the package can ${ofWhat}: ${names.join(', ')}`] : [];

function sanitizeBaseName(name: string): string {
  const safe = name.replace(/\.[^.]+$/, '').replace(/[^\w.-]+/g, '-');
  return safe.replace(/^-+|-+$/g, '').slice(0, 48) || 'project';
}

/** The first of some names that nothing in a folder has, in whatever letters: some systems take them for the same. */
async function freeName(folder: string, ...names: readonly string[]): Promise<string> {
  const taken = (await readdir(folder)).map((name) => name.toLowerCase());
  return names.find((name) => !taken.includes(name.toLowerCase())) ?? names.at(-1)!;
}

async function refuseSecret(path: string): Promise<void> {
  if (await isSecret(path)) throw new Refusal(`${basename(path)} may hold secrets: it is not packaged.`);
}

/**
 * Of what lies in a program's folder its own (modules and pages), and what that names there and elsewhere: its pictures and data.
 * All are relative to `top`, the first one leading.
 */
async function choose(draft: Draft, top: string, files: readonly string[]): Promise<readonly string[]> {
  const isOfProgram = programsIn(top);
  const isOwn = (file: string) => ABOUT.test(basename(file)) || isOfProgram(join(top, file));
  const own = files.filter((file, at) => at === 0 || isOwn(file));
  const named = await findNamed(top, own);
  const also = new Set(draft.also);
  const all = new Set([...own, ...named.files, ...files.filter((file) => also.has(file))]);
  const left = files.filter((file) => !all.has(file));
  if (left.length) draft.notes.push(`Left out, as the program does not name them: ${left.join(', ')}`);
  draft.leftOut.push(...left);
  draft.data.push(
    ...[...all].filter((file) => !isHtmlPath(file) && !isOwn(file) && !MEDIA.test(file)).sort(),
  );
  draft.isCut ||= named.isCut;
  return [...all];
}

/** Copies the program to where the project has it, with all that it needs. Gives back its path within the package. */
async function copyProgram(draft: Draft): Promise<string> {
  const { workspace, target, folder, notes } = draft;
  await refuseSecret(target);
  const at = relative(workspace, dirname(target));
  const { files, isCut } = await collectFiles(dirname(target), basename(target), false);
  draft.isCut = isCut;
  const all = await choose(
    draft,
    workspace,
    files.map((file) => join(at, file)),
  );
  await copyInto(workspace, all, folder);
  if (all.length > 1) notes.unshift(`Included ${all.length - 1} more file(s)`);
  return all[0]!;
}

/** The name of what is built, which lies at the top. Nothing else there has it. */
function nameBuilt({ target, folder }: Draft): Promise<string> {
  const name = sanitizeBaseName(basename(target));
  const ending = isWindows ? '.exe' : '';
  return freeName(folder, name + ending, `run-${name}${ending}`);
}

const runLine = (executable: string) => (isWindows ? `.\\${executable}` : `./${executable}`);
const bash = (...lines: string[]) => ['```bash', ...lines, '```'].join('\n');
const word = (path: string) => shellWord(path, isWindows);
const FROM_HERE = 'Open a terminal in this folder, and start it from here.';

// ---- Python

async function packPython(draft: Draft): Promise<Made> {
  const { workspace, target, folder, notes } = draft;
  const main = await copyProgram(draft);
  const places = [join(dirname(main), 'requirements.txt'), 'requirements.txt'];
  let list = 'requirements.txt';
  for (const place of places) {
    if (!isFile(join(workspace, place)) || (await isSecret(join(workspace, place)))) continue;
    await copyInto(workspace, [place], folder);
    notes.push('Included requirements.txt');
    list = place;
    break;
  }
  const executable = await freeze(draft, join(folder, main), await nameBuilt(draft));
  // On another computer it goes by its usual name.
  const python = isWindows ? 'python' : 'python3';
  const frozen = executable
    ? `\n### Option B — run packaged binary (this OS only)\n${bash(runLine(basename(executable)))}\n`
    : '';
  return {
    title: basename(target),
    artifactPath: executable || join(folder, main),
    howToRun: `${FROM_HERE}

### Option A — run source
${bash(`${python} ${word(main)}`)}
${frozen}
If you see missing modules, install from \`${list}\` when present:
${bash(`${python} -m pip install -r ${word(list)}`)}`,
  };
}

const PYINSTALLER_LIMIT_MS = 180_000;

/** One file that needs no Python, where PyInstaller is there to make it; else empty. */
async function freeze({ target, folder, notes }: Draft, main: string, executable: string): Promise<string> {
  if (ownPython(target)) {
    notes.push('Its packages are in a Python environment of its own — shipped source only (still shareable)');
    return '';
  }
  const [python] = await onThisSystem(['python3']);
  const probe = [python, '-c', 'import PyInstaller; print(PyInstaller.__version__)'] as const;
  if ((await runProgram(probe, { folder: homedir(), limitMs: 8_000 })).code !== 0) {
    notes.push('PyInstaller not available — shipped source only (still shareable)');
    return '';
  }
  const work = await mkdtemp(join(tmpdir(), 'qav-pyinst-'));
  try {
    const dist = join(work, 'dist');
    const places = ['--distpath', dist, '--workpath', join(work, 'build'), '--specpath', work];
    const name = ['--name', executable.replace(/\.exe$/, '')];
    // What the program reads from beside itself.
    const data = ['--add-data', `${dirname(main)}${delimiter}.`];
    const { code } = await runProgram(
      [python, '-m', 'PyInstaller', '--onefile', '--noconfirm', '--clean', ...places, ...name, ...data, main],
      { folder: work, limitMs: PYINSTALLER_LIMIT_MS },
    );
    const made = join(dist, executable);
    if (code === 0 && (await stat(made).catch(() => undefined))) {
      const path = join(folder, executable);
      await copyFile(made, path);
      if (!isWindows) await chmod(path, 0o755).catch(() => {});
      notes.push('Built standalone binary with PyInstaller (this OS)');
      return path;
    }
    notes.push('PyInstaller present but build failed — shipped source only');
  } catch {
    notes.push('PyInstaller skipped — shipped source only');
  } finally {
    await rm(work, { recursive: true, force: true });
  }
  return '';
}

// ---- C and C++

const COMPILE_LIMIT_MS = 120_000;

async function packCompiled(draft: Draft, compiler: 'gcc' | 'g++'): Promise<Made> {
  const { workspace, target, folder, notes } = draft;
  const main = await copyProgram(draft);
  const source = join(folder, main);
  const runtime = findRuntime(compiler === 'gcc' ? 'c' : 'cpp')!;
  const executable = await nameBuilt(draft);
  const path = join(folder, executable);
  const compile = (...more: string[]) =>
    compileWithParts(source, (parts) => {
      const version = compiler === 'g++' ? ['-std=c++17'] : [];
      const rest = [source, '-o', path, '-O2', ...version, '-lm', ...more, ...parts];
      return runProgram([compiler, ...rest], { folder: homedir(), limitMs: COMPILE_LIMIT_MS });
    });
  // With all that it needs in it, it runs where no compiler ever was.
  let made = await compile('-static');
  if (made.code !== 0) made = await compile();
  if (made.code !== 0) {
    const isThere = await checkRuntimeToolAvailable(runtime.id);
    const missing = isThere ? '' : `${compiler} is not installed.${howToInstall(runtime)}`;
    const reason = missing || made.stderr || made.stdout || made.failure?.message || `${compiler} failed`;
    // The lines that it names are read and mended in the project.
    throw new Refusal(`Compile failed: ${reason.trim().replaceAll(folder, workspace)}`);
  }
  if (!isWindows) await chmod(path, 0o755).catch(() => {});
  notes.push(`Compiled with ${compiler} for ${platformLabel}`);
  return {
    title: basename(target),
    artifactPath: path,
    howToRun: `${FROM_HERE}

Run the compiled program (built for this computer):
${bash(runLine(executable))}

Source file included for teachers/students to rebuild:
- \`${main}\``,
  };
}

const PACKERS = {
  python: packPython,
  c: (draft: Draft) => packCompiled(draft, 'gcc'),
  cpp: (draft: Draft) => packCompiled(draft, 'g++'),
};

// ---- websites

interface Site {
  readonly folder: string;
  /** Relative to it; empty where only folders below may have one. */
  readonly entry: string;
}

/** "../css/all.css", as a page names it. */
const FURTHER_UP = /(?<=["'(=])((?:\.\.\/)+)[^\s"'<>()?#]*/g;

/** It begins where the page leads up to, within its own project. */
function siteAround(page: string, workspace: string): Site {
  const beside = dirname(page);
  const named = (beginningOf(page, MOST_READ) ?? '').matchAll(FURTHER_UP);
  const tops = [...named].flatMap(([name, up]) =>
    existsSync(join(beside, decoded(name))) ? join(beside, up!, '.') : [],
  );
  const top = tops.reduce((highest, one) => (one.length < highest.length ? one : highest), beside);
  const project = projectAround(page, workspace);
  const folder = liesIn(project, top) ? top : project;
  return { folder, entry: relative(folder, page) };
}

/** A folder is one; a page's lies around it, and that of a script or style sheet is the nearest with a page. */
async function findSite(workspace: string, target: string): Promise<Site | undefined> {
  if (isHtmlPath(target)) return siteAround(target, workspace);
  const isFolder = (await stat(target)).isDirectory();
  const isOfProgram = programsIn(workspace);
  /** Letters and reports are pages, too. */
  const isPage = (path: string) =>
    isHtmlPath(path) && (isOfProgram(path) || beginningOf(path)?.includes(basename(target)));
  for (let folder = isFolder ? target : dirname(target); ; folder = dirname(folder)) {
    const pages = (await readdir(folder)).filter((name) => isPage(join(folder, name)));
    const entry = pages.find((name) => /^index\./i.test(name)) ?? pages[0];
    if (entry) return siteAround(join(folder, entry), workspace);
    if (isFolder) return { folder, entry: '' };
    if (folder === workspace || folder === dirname(folder)) return undefined;
  }
}

async function packWeb(draft: Draft, { folder: site, entry: first }: Site): Promise<Made> {
  const { folder, notes } = draft;
  const { files, isCut } = await collectFiles(site, first, true);
  const entry = first || files.find(isHtmlPath);
  if (!entry) throw new Refusal('No HTML/CSS/JS files found to package');
  await refuseSecret(join(site, entry));
  draft.isCut = isCut;
  const all = await choose(draft, site, [entry, ...files.filter((file) => file !== entry)]);
  await copyInto(site, all, folder);
  notes.unshift(`Copied ${all.length} web file(s)`);
  return {
    title: basename(site),
    artifactPath: join(folder, entry),
    howToRun: `Open the HTML file in a browser:
- Double-click \`${entry}\`
- Or drag it into Chrome / Edge / Firefox

No install required for a simple school website.`,
  };
}

const readme = ({ title, howToRun }: Made) => `# ${title}

Packaged with QAV (Quorvia) for **${platformLabel}** (${type()} ${release()}).

## How to run

${howToRun}

---
Note: packages are for **this OS only**. Rebuild on another computer if needed.
`;
