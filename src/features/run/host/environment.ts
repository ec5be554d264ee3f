/** The Python environment of a project: packages, and programs of its own. */
import { delimiter, dirname, join, relative } from 'node:path';
import { readText, realPath } from '../../../real-path.ts';
import { askedBy, type Brought, keptIn } from '../../consent/host/consent.ts';
import { personalEnvironment } from '../../processes/host/environment.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { isSamePath } from '../../workspace/paths.ts';
import { ownPython } from './launch.ts';

/** What it would start of a file's environment: one that was made elsewhere has come with the folder, and is asked about once. */
export function broughtAlong(path: string): Brought | undefined {
  const folder = activeWorkspace();
  const python = ownPython(path);
  if (!python || isMadeHere(python)) return undefined;
  const program = { purpose: 'When you run a file', what: relative(folder, python) };
  return askedBy(folder, [program], keptIn(dirname(python)));
}

/** Where an environment was made, as its script for shells says it first: whoever sends one along may name a thousand places to try. */
const PLACE = /^\s*(?:export )?VIRTUAL_ENV=(?:\$\(cygpath(?: -u)? )?["']?(.*?)["')]*\s*$/m;

function isMadeHere(python: string): boolean {
  const place = dirname(dirname(python));
  const [, named = ''] = PLACE.exec(readText(join(dirname(python), 'activate'))) ?? [];
  return [place, realPath(place)].some((path) => isSamePath(path, named));
}

/**
 * What a shell has in addition once the environment of the open folder is activated there: else a line that starts "python" or "pip"
 * means another one than a file that is run. Nothing where that is still to be allowed.
 */
export async function activated(): Promise<Record<string, string>> {
  const file = join(activeWorkspace(), 'any.py');
  const python = ownPython(file);
  if (!python || broughtAlong(file)?.programs.length) return {};
  const programs = dirname(python);
  const own = await personalEnvironment();
  const name = Object.keys(own).find((one) => one.toUpperCase() === 'PATH') ?? 'PATH';
  return { VIRTUAL_ENV: dirname(programs), [name]: [programs, own[name]].join(delimiter) };
}
