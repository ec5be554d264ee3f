/** Puts a small program or website into a folder of its own that others can run, and an archive of it. */
import { chmod, copyFile, mkdir, mkdtemp, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { release, tmpdir, type } from 'node:os';
import { basename, delimiter, dirname, extname, join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { runProgram } from '../../processes/host/program.ts';
import type { PackageResult } from '../channels.ts';
import { detectPackageKindFromPath, type PackageKind } from '../package-kind.ts';
import { findRuntime } from '../runtimes.ts';
import { checkRuntimeToolAvailable, compileWithParts, howToInstall, onThisSystem } from './launch.ts';
import { archive, collectFiles, copyInto, isSecret } from './package-files.ts';

interface PackageRequest {
  readonly workspace: string;
  readonly runtime: string;
  readonly targetPath: string;
}

/** A package that is being made. */
interface Draft {
  readonly workspace: string;
  readonly target: string;
  /** Its own folder. */
  readonly folder: string;
  readonly notes: string[];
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
  const { workspace, targetPath: target } = request;
  const kind = await resolvePackageKind(request.runtime, target);
  const isFolder = (await stat(target)).isDirectory();
  const site = isFolder ? target : dirname(target);
  const name = sanitizeBaseName(basename(kind === 'web' ? site : target));
  const stamp = new Date().toISOString().replace(/[-:]|\..*/g, '');
  const folder = join(workspace, 'qav-package', `${name}-${platformLabel}-${stamp}`);
  await mkdir(folder, { recursive: true });

  const draft: Draft = { workspace, target, folder, notes: [] };
  const made = kind === 'web' ? await packWeb(draft, site) : await PACKERS[kind](draft);
  await writeFile(join(folder, 'README.md'), readme(made));
  const archived = await archive(folder);
  const about = `Packaged ${kind} for ${platformLabel}`;
  return {
    message: 'path' in archived ? about : `${about} (folder ready; archive: ${archived.problem})`,
    kind,
    platform: platformLabel,
    packageDir: folder,
    zipPath: 'path' in archived ? archived.path : '',
    artifactPath: made.artifactPath,
    notes: draft.notes,
  };
}

async function resolvePackageKind(runtime: string, target: string): Promise<PackageKind> {
  const kind = detectPackageKindFromPath(target, runtime);
  const isScript = runtime.toLowerCase() !== 'web' && /\.(jsx?|mjs)$/i.test(target);
  const beside = kind === 'web' && isScript ? await readdir(dirname(target)) : [];
  if (kind && (kind !== 'web' || !isScript || beside.some((name) => /\.html?$/i.test(name)))) return kind;
  throw new Refusal(
    'Package supports Python (.py), C (.c), C++ (.cpp), and simple web (.html). Select one of those targets.',
  );
}

function sanitizeBaseName(name: string): string {
  const safe = name.replace(/\.[^.]+$/, '').replace(/[^\w.-]+/g, '-');
  return safe.replace(/^-+|-+$/g, '').slice(0, 48) || 'project';
}

/** Copies the program under a name of its own, and with it what lies in its folder: modules, headers, data. */
async function copyProgram({ target, folder, notes }: Draft, mainName: string): Promise<string> {
  if (await isSecret(target)) throw new Refusal(`${basename(target)} may hold secrets: it is not packaged.`);
  const own = dirname(target);
  const { files, isCut } = await collectFiles(own, basename(target), false);
  const others = files.slice(1).filter((file) => file !== mainName);
  await copyInto(own, others, folder);
  await copyFile(target, join(folder, mainName));
  if (others.length) notes.push(`Included ${others.length} more file(s) from its folder`);
  if (isCut) notes.push('Its folder holds more than a package takes: some files were left out');
  return join(folder, mainName);
}

const runLine = (executable: string) => (isWindows ? `.\\${executable}` : `./${executable}`);
const bash = (...lines: string[]) => ['```bash', ...lines, '```'].join('\n');

// ---- Python

async function packPython(draft: Draft): Promise<Made> {
  const { workspace, target, folder, notes } = draft;
  const title = basename(target);
  const name = sanitizeBaseName(title);
  const mainName = name + extname(title).toLowerCase();
  const main = await copyProgram(draft, mainName);
  for (const place of [dirname(target), workspace]) {
    const list = join(place, 'requirements.txt');
    if (!(await stat(list).catch(() => undefined))?.isFile()) continue;
    await copyFile(list, join(folder, 'requirements.txt'));
    notes.push('Included requirements.txt');
    break;
  }
  const executable = await freeze(draft, main, name + (isWindows ? '.exe' : ''));
  // On another computer it goes by its usual name.
  const python = isWindows ? 'python' : 'python3';
  const frozen = executable
    ? `\n### Option B — run packaged binary (this OS only)\n${bash(runLine(basename(executable)))}\n`
    : '';
  return {
    title,
    artifactPath: executable || main,
    howToRun: `### Option A — run source
${bash(`${python} ${mainName}`)}
${frozen}
If you see missing modules, install from \`requirements.txt\` when present:
${bash(`${python} -m pip install -r requirements.txt`)}`,
  };
}

const PYINSTALLER_LIMIT_MS = 180_000;

/** One file that needs no Python, where PyInstaller is there to make it; else empty. */
async function freeze({ folder, notes }: Draft, main: string, executable: string): Promise<string> {
  const [python] = await onThisSystem(['python3']);
  const probe = [python, '-c', 'import PyInstaller; print(PyInstaller.__version__)'] as const;
  if ((await runProgram(probe, { folder: tmpdir(), limitMs: 8_000 })).code !== 0) {
    notes.push('PyInstaller not available — shipped source only (still shareable)');
    return '';
  }
  const work = await mkdtemp(join(tmpdir(), 'qav-pyinst-'));
  try {
    const dist = join(work, 'dist');
    const places = ['--distpath', dist, '--workpath', join(work, 'build'), '--specpath', work];
    const name = ['--name', executable.replace(/\.exe$/, '')];
    // What the program reads from beside itself.
    const data = ['--add-data', `${folder}${delimiter}.`];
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
  const { target, folder, notes } = draft;
  const title = basename(target);
  const source = await copyProgram(draft, title);
  const runtime = findRuntime(compiler === 'gcc' ? 'c' : 'cpp')!;
  const executable = sanitizeBaseName(title) + (isWindows ? '.exe' : '');
  const path = join(folder, executable);
  const compile = (...more: string[]) =>
    compileWithParts(source, (parts) => {
      const version = compiler === 'g++' ? ['-std=c++17'] : [];
      const rest = [source, '-o', path, '-O2', ...version, '-lm', ...more, ...parts];
      return runProgram([compiler, ...rest], { folder, limitMs: COMPILE_LIMIT_MS });
    });
  // With all that it needs in it, it runs where no compiler ever was.
  let made = await compile('-static');
  if (made.code !== 0) made = await compile();
  if (made.code !== 0) {
    const isThere = await checkRuntimeToolAvailable(runtime.id);
    const missing = isThere ? '' : `${compiler} is not installed.${howToInstall(runtime)}`;
    const reason = missing || made.stderr || made.stdout || made.failure?.message || `${compiler} failed`;
    throw new Refusal(`Compile failed: ${reason.trim()}`);
  }
  if (!isWindows) await chmod(path, 0o755).catch(() => {});
  notes.push(`Compiled with ${compiler} for ${platformLabel}`);
  return {
    title,
    artifactPath: path,
    howToRun: `Run the compiled program (built for this computer):
${bash(runLine(executable))}

Source file included for teachers/students to rebuild:
- \`${title}\``,
  };
}

const PACKERS = {
  python: packPython,
  c: (draft: Draft) => packCompiled(draft, 'gcc'),
  cpp: (draft: Draft) => packCompiled(draft, 'g++'),
};

// ---- websites

async function packWeb({ target, folder, notes }: Draft, site: string): Promise<Made> {
  const isPage = (name: string) => /\.html?$/i.test(name);
  const hasIndex = await stat(join(site, 'index.html')).catch(() => undefined);
  const first = isPage(target) && site !== target ? basename(target) : hasIndex ? 'index.html' : '';
  const { files, isCut } = await collectFiles(site, first, true);
  if (!files.length) throw new Refusal('No HTML/CSS/JS files found to package');
  await copyInto(site, files, folder);
  notes.push(`Copied ${files.length} web file(s)`);
  if (isCut) notes.push('The site holds more than a package takes: some files were left out');
  const entry = first || files.find(isPage);
  return {
    title: basename(site),
    artifactPath: entry ? join(folder, entry) : folder,
    howToRun: `Open the HTML file in a browser:
- Double-click \`${entry ?? 'index.html'}\`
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
