/** How Python is told which file to run. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, relative, sep } from 'node:path';
import { liesIn, readText } from '../../../real-path.ts';
import { runProgram } from '../../processes/host/program.ts';

/** What it imports: the first name of each, or a dot for what lies beside it in its package. */
const IMPORTED = /^[ \t]*(?:from|import)[ \t]+(\.|\w+)/gm;

/**
 * A file alone finds only what lies beside it. One that imports from the open folder, where it runs, is a module of that: so
 * its project starts it too.
 */
export async function pythonTarget(path: string, folder: string): Promise<string[]> {
  const names = [...readText(path).matchAll(IMPORTED)].map(([, name]) => name!);
  const isIn = (place: string) => (name: string) =>
    existsSync(join(place, `${name}.py`)) || existsSync(join(place, name, '__init__.py'));
  const beside = dirname(path);
  const [, module] = /^([^.]+)\.py$/.exec(relative(folder, path)) ?? [];
  if (!module || beside === folder || !liesIn(folder, path)) return [path];
  const isModule =
    names.includes('.') || (!names.some(isIn(beside)) && (await hasOther(names.filter(isIn(folder)))));
  return isModule ? ['-m', module.replaceAll(sep, '.')] : [path];
}

/** Whether one of the names is none of Python's own: who has an exercise "random.py" means the other one elsewhere. */
async function hasOther(names: readonly string[]): Promise<boolean> {
  if (!names.length) return false;
  known ??= runProgram([process.platform === 'win32' ? 'python' : 'python3', '-c', LIST], {
    folder: homedir(),
    limitMs: 8_000,
  }).then(({ stdout }) => new Set(stdout.match(/\w+/g)));
  const own = await known;
  // It was too slow to say so: the next run asks again.
  if (!own.size) known = undefined;
  return names.some((name) => !own.has(name));
}

const LIST = 'import sys; print(*sys.stdlib_module_names)';
let known: Promise<ReadonlySet<string>> | undefined;
