/** What git's configuration says in a repository, and who has said it. */
import { isAbsolute } from 'node:path';

export interface Setting {
  readonly isOfFolder: boolean;
  readonly key: string;
  readonly value: string;
}

export const LIST_SETTINGS = ['config', '--list', '--show-scope', '-z'];

const OF_PERSON = new Set(['system', 'global']);

/** For one call. */
type OwnSettings = readonly (readonly [key: string, value: string])[];

/** For a mere look. */
export const QUIET: OwnSettings = [
  ['core.fsmonitor', 'false'],
  ['core.hookspath', '/dev/null'],
  // Whoever owns it, it starts nothing.
  ['safe.directory', '*'],
  // Else a difference writes down what it has found, in the way of a terminal.
  ['diff.autorefreshindex', 'false'],
];

/** From what `LIST_SETTINGS` prints, without what holds for the look alone. */
export function readSettings(list: string): Setting[] {
  const fields = list.split('\0');
  const settings: Setting[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [scope, setting] = fields.slice(at, at + 2) as [string, string];
    const [key = '', ...lines] = setting.split('\n');
    if (scope === 'command') continue;
    settings.push({ isOfFolder: !OF_PERSON.has(scope), key, value: lines.join('\n') });
  }
  return settings;
}

export const asArguments = (settings: OwnSettings): string[] =>
  settings.flatMap(([key, value]) => ['-c', `${key}=${value}`]);

/** Where hooks lie among a repository's files, as whoever wrote these has left them; empty where they lie elsewhere. */
export function hooksAmongFiles(settings: readonly Setting[]): string {
  const place = settings.findLast(({ key }) => key === 'core.hookspath')?.value ?? '';
  return isAbsolute(place) || /^[~%]/.test(place) ? '' : place;
}

export const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null'];
