/** What git's configuration says in a repository, and who has said it. */
export interface Setting {
  readonly isOfFolder: boolean;
  /** Where it stands, as git names that. */
  readonly origin: string;
  readonly key: string;
  readonly value: string;
}

export const LIST_SETTINGS = ['config', '--list', '--show-scope', '--show-origin', '-z'];

const OF_PERSON = new Set(['system', 'global', 'command']);

/** For one call. */
export type OwnSettings = readonly (readonly [key: string, value: string])[];

/** For a mere look. */
export const QUIET: OwnSettings = [
  ['core.fsmonitor', 'false'],
  ['core.hookspath', '/dev/null'],
  // Whoever owns it, it starts nothing.
  ['safe.directory', '*'],
  // Else a difference writes down what it has found, in the way of a terminal.
  ['diff.autorefreshindex', 'false'],
];

/** From what `LIST_SETTINGS` prints, without what the workbench itself says for the look. */
export function readSettings(list: string): Setting[] {
  const fields = list.split('\0');
  const settings: Setting[] = [];
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [scope, origin, setting] = fields.slice(at, at + 3) as [string, string, string];
    const [key = '', ...lines] = setting.split('\n');
    const value = lines.join('\n');
    if (scope === 'command' && QUIET.some((own) => own[0] === key && own[1] === value)) continue;
    settings.push({ isOfFolder: !OF_PERSON.has(scope), origin, key, value });
  }
  return settings;
}

export const asArguments = (settings: OwnSettings): string[] =>
  settings.flatMap(([key, value]) => ['-c', `${key}=${value}`]);

/** Where no list of programs shows them. */
export const asEnvironment = (settings: OwnSettings) =>
  Object.fromEntries([
    ...(settings.length ? [['GIT_CONFIG_COUNT', `${settings.length}`]] : []),
    ...settings.flatMap(([key, value], at) => [
      [`GIT_CONFIG_KEY_${at}`, key],
      [`GIT_CONFIG_VALUE_${at}`, value],
    ]),
  ]) as Record<string, string>;
