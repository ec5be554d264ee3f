/**
 * Checks the syntax of files as they stand on disk, with the languages' own programs. None of the folder's own code
 * runs: the programs start elsewhere, and nothing leads them back to it.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, join, parse } from 'node:path';
import { type ParseError, parse as parseJson, printParseErrorCode } from 'jsonc-parser';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import { eachOf } from '../../../in-turn.ts';
import { isFile } from '../../../real-path.ts';
import { allowsComments } from '../../editor-component/json-comments.ts';
import { openOwnFolder } from '../../processes/host/own-folder.ts';
import { runProgram } from '../../processes/host/program.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { problemsChannels } from '../channels.ts';
import type { LintDiagnostic } from '../diagnostic.ts';
import { summarizeLintParseError } from '../summary.ts';

const MOST_FILES = 24;
const AT_ONCE = 4;

export function registerChecks({ bridge }: { readonly bridge: Bridge }): void {
  bridge.handle(
    problemsChannels.lintFiles,
    async ({ paths }, _window, signal) => {
      if (!activeWorkspace()) return { ok: false, diagnostics: [], message: 'Open a workspace first' };
      const files = [...filesAt(Array.isArray(paths) ? paths.slice(0, MOST_FILES) : [])];
      const found: LintDiagnostic[][] = files.map(() => []);
      await eachOf(files.entries(), AT_ONCE, async ([index, [absPath, relPath]]) => {
        if (!signal.aborted) found[index] = await lintFileOnDisk(absPath, relPath, signal);
      });
      return { diagnostics: found.flat() };
    },
    'Lint failed',
  );
}

/** The files that may be looked at, each once: the name by which it was asked for, by its real path. */
function filesAt(paths: readonly unknown[]): Map<string, string> {
  const files = new Map<string, string>();
  for (const path of paths) {
    const relPath = String(path ?? '')
      .replaceAll('\\', '/')
      .replace(/^\/+/, '');
    if (!relPath) continue;
    try {
      const absPath = requireWorkspacePath(join(activeWorkspace(), relPath));
      if (!files.has(absPath)) files.set(absPath, relPath);
    } catch {
      // What lies outside the folder is none of ours.
    }
  }
  return files;
}

const PYTHON_LIMIT_MS = 20_000;
const LIMIT_MS = 15_000;

type Command = readonly [program: string, ...args: string[]];

/** The first that is there does it. */
const COMMANDS: Readonly<Record<string, readonly Command[]>> = {
  '.php': [['php', '-l']],
  '.py': [
    ['python3', '-m', 'py_compile'],
    ['python', '-m', 'py_compile'],
  ],
  '.js': [['node', '--check']],
  '.mjs': [['node', '--check']],
  '.cjs': [['node', '--check']],
};

/** A folder that holds no modules, and no word of others. */
const ELSEWHERE = parse(homedir()).root;
const NOTHING_OF_OTHERS = {
  PYTHONPATH: '',
  PYTHONSAFEPATH: '1',
  PYTHONIOENCODING: 'utf-8',
  NODE_OPTIONS: '',
};

/** Markup in a script, and modules where an older program expects none: the person's tools know what to do. */
const FOR_OTHER_TOOLS = /Unexpected token ('<'|'?export)|outside a module|top level bodies of modules/;

/** Node.js takes a ".js" file for a script of the older kind, and finds no fault in modules: it has to be told. */
const AS_MODULE: Command = ['node', '--check', '--input-type=module', '-'];
const IS_MODULE = /^(?:import\b(?!\s*\()|export\b)/m;

/** Python leaves there what it has compiled for a check. */
const compiled = openOwnFolder('compiled');

async function lintFileOnDisk(
  absPath: string,
  relPath: string,
  signal: AbortSignal,
): Promise<LintDiagnostic[]> {
  const extension = extname(relPath).toLowerCase();
  if (!isFile(absPath)) return [];
  if (extension === '.json') return lintJson(absPath, relPath);
  const script = extension === '.js' ? await readFile(absPath, 'utf8').catch(() => '') : '';
  const module = IS_MODULE.test(script) ? script : '';
  for (const command of COMMANDS[extension] ?? []) {
    const { code, failure, stdout, stderr } = await runProgram(module ? AS_MODULE : [...command, absPath], {
      input: module,
      folder: ELSEWHERE,
      env: { ...NOTHING_OF_OTHERS, PYTHONPYCACHEPREFIX: compiled() },
      owner: signal,
      limitMs: extension === '.py' ? PYTHON_LIMIT_MS : LIMIT_MS,
    });
    if (failure) continue;
    if (code === 0) return [];
    const output = `${stdout}\n${stderr}`.replaceAll(module ? '[stdin]' : absPath, relPath);
    const problem = summarizeLintParseError(output, relPath);
    if (problem && FOR_OTHER_TOOLS.test(problem.message)) return [];
    // A file that was deleted meanwhile is not broken.
    if (problem) return isFile(absPath) ? [{ ...problem, source: command.join(' ') }] : [];
  }
  return [];
}

/** Longer texts would hold up the host. */
const LONG_JSON = 5_000_000;

async function lintJson(absPath: string, relPath: string): Promise<LintDiagnostic[]> {
  const text = (await readFile(absPath, 'utf8').catch(() => '')).replace(/^\uFEFF/, '');
  if (!text || text.length > LONG_JSON) return [];
  const errors: ParseError[] = [];
  const isLenient = allowsComments(relPath);
  parseJson(text, errors, { disallowComments: !isLenient, allowTrailingComma: isLenient });
  const [error] = errors;
  if (!error) return [];
  const words = printParseErrorCode(error.error).replace(/\B[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
  const place = jsonPositionToLineCol(text, error.offset);
  return [{ path: relPath, ...place, severity: 'error', message: words, source: 'json' }];
}

function jsonPositionToLineCol(text: string, position: number): { line: number; column: number } {
  const before = text.slice(0, position).split('\n');
  return { line: before.length, column: before.at(-1)!.length + 1 };
}
