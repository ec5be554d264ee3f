/** How Python is told which file to run. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, sep } from 'node:path';
import { foldersAbove, isFile, liesIn, readText } from '../../../real-path.ts';
import { runProgram } from '../../processes/host/program.ts';
import { hasMain } from '../runtimes.ts';

/** Python itself only reads a file of tests: it would end well, and none of them has run. */
const IS_TEST = /(?:^|[\\/])(?:tests|test_[^\\/]*|[^\\/]*_test)\.py$/;
const HOLDS_TESTS = /^\s*(?:async )?def test/m;
/** They need a database of their own, and `manage.py` makes them one. */
const IS_OF_DJANGO = /^from django\.test\b/m;
/** A `speed_test.py` that calls them by itself is a program. */
const CALLS_THEM = /\bdef (test\w*)\([\s\S]*(?<!def |[.\w])\1\(/;
/** What it imports: the first name of each, or a dot for what lies beside it in its package. */
const IMPORTED = /^[ \t]*(?:from|import)[ \t]+(\.|\w+)/gm;

/**
 * A file alone finds only what lies beside it. One that imports from the open folder, where it runs, is a module of that: so
 * its project starts it too.
 */
export async function pythonTarget(path: string, folder: string, python: string): Promise<string[]> {
  const text = readText(path);
  const names = [...text.matchAll(IMPORTED)].map(([, name]) => name!);
  const beside = dirname(path);
  if (IS_TEST.test(path) && HOLDS_TESTS.test(text) && !hasMain(text) && !CALLS_THEM.test(text)) {
    const isProject = (place: string) => liesIn(folder, place) && isFile(join(place, 'manage.py'));
    const project = IS_OF_DJANGO.test(text) && foldersAbove(path).find(isProject);
    if (project && !(await modulesOf(python)).has('pytest_django'))
      return [join(project, 'manage.py'), 'test', moduleAt(relative(project, path))];
    // What it keeps to itself of a test's output it would keep of the debugger's, too.
    if (!names.includes('unittest') || (await modulesOf(python)).has('pytest'))
      return ['-m', 'pytest', '-s', path];
    // Python has a package "test" of its own, which it would take for a mere folder of that name.
    const isInPackage = existsSync(join(beside, '__init__.py'));
    return ['-m', 'unittest', ...(isInPackage ? [path] : ['discover', '-s', beside, '-p', basename(path)])];
  }
  const isIn = (place: string) => (name: string) =>
    existsSync(join(place, `${name}.py`)) || existsSync(join(place, name, '__init__.py'));
  const isNamed = /^[^.]+\.py$/.test(relative(folder, path));
  if (!isNamed || beside === folder || !liesIn(folder, path)) return [path];
  const isModule =
    names.includes('.') ||
    (!names.some(isIn(beside)) && (await hasOther(names.filter(isIn(folder)), python)));
  return isModule ? ['-m', moduleAt(relative(folder, path))] : [path];
}

const moduleAt = (path: string): string => path.replace(/\.py$/, '').replaceAll(sep, '.');

/**
 * Whether one of the names is none that Python has anyway, as its own or installed: who has an exercise "random.py" or has downloaded
 * a "requests.py" means the other one elsewhere.
 */
async function hasOther(names: readonly string[], python: string): Promise<boolean> {
  if (!names.length) return false;
  const own = await modulesOf(python);
  return names.some((name) => !own.has(name));
}

/** Those that Python has anyway. */
async function modulesOf(python: string): Promise<ReadonlySet<string>> {
  const asked =
    known.get(python) ??
    runProgram([python, '-c', LIST], { folder: homedir(), limitMs: 8_000 }).then(
      ({ stdout }) => new Set(stdout.match(/\w+/g)),
    );
  known.set(python, asked);
  const own = await asked;
  // It was too slow to say so: the next run asks again.
  if (!own.size) known.delete(python);
  return own;
}

/** Without what lies in the folder where it is asked. */
const LIST = `import pkgutil, sys
sys.path = [place for place in sys.path if place]
print(*sys.stdlib_module_names, *(module.name for module in pkgutil.iter_modules()))`;
const known = new Map<string, Promise<ReadonlySet<string>>>();
