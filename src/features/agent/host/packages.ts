/** Which packages of npm a command of the agent's finds in a folder, and which one `npx` would bring. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseJson, recordOf } from '../../../json.ts';
import { foldersAbove, readText } from '../../../real-path.ts';
import { findProgram } from '../../../search-path.ts';

const isThere = (name: string, folder: string): boolean =>
  [folder, ...foldersAbove(folder)].some((at) => existsSync(join(at, 'node_modules', name)));

/**
 * Whether the project names packages that are not there yet. `npx biome` would bring what a stranger has published under the name of
 * such a program, and no terminal does that unasked.
 */
export function lacksPackages(folder: string): boolean {
  const { dependencies, devDependencies } = recordOf(parseJson(readText(join(folder, 'package.json'))));
  const names = Object.keys({ ...recordOf(dependencies), ...recordOf(devDependencies) });
  return !names.every((name) => isThere(name, folder));
}

/** The package that `npx` would get and start, as it is not here; empty for none. Agents make up names, and strangers publish under these. */
export function fetchedBy(command: string, folder: string): string {
  const [program, ...words] = command
    .replace(/["']/g, '')
    .trim()
    .split(/[\s=]+/);
  if (program !== 'npx' || lacksPackages(folder)) return '';
  const at = words.findIndex((word) => /^(?:-p|--package)$/.test(word));
  const named = at < 0 ? words.find((word) => !word.startsWith('-')) : words[at + 1];
  const name = named?.replace(/(?<=.)@.*/, '') ?? '';
  const isHere = [name, join('.bin', name)].some((one) => isThere(one, folder));
  return !name || isHere || findProgram(name, process.env) ? '' : name;
}
