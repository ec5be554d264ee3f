/** How Python is told which file to run. */
import { existsSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { liesIn, readText } from '../../../real-path.ts';

/** What it imports: the first name of each, or a dot for what lies beside it in its package. */
const IMPORTED = /^[ \t]*(?:from|import)[ \t]+(\.|\w+)/gm;

/**
 * A file alone finds only what lies beside it. One that imports from the open folder, where it runs, is a module of that: so
 * its project starts it too.
 */
export function pythonTarget(path: string, folder: string): string[] {
  const names = [...readText(path).matchAll(IMPORTED)].map(([, name]) => name!);
  const isIn = (place: string) => (name: string) =>
    existsSync(join(place, `${name}.py`)) || existsSync(join(place, name, '__init__.py'));
  const beside = dirname(path);
  const isModule = names.includes('.') || (names.some(isIn(folder)) && !names.some(isIn(beside)));
  const [, module] = /^([^.]+)\.py$/.exec(relative(folder, path)) ?? [];
  return isModule && module && beside !== folder && liesIn(folder, path)
    ? ['-m', module.replaceAll(sep, '.')]
    : [path];
}
