/** What git's configuration says in a repository, and who has said it. */
export interface Setting {
  readonly isOfFolder: boolean;
  /** The workbench itself says it, for this one call. */
  readonly isOurs: boolean;
  /** Where it stands, as git names that. */
  readonly origin: string;
  readonly key: string;
  readonly value: string;
}

export const LIST_SETTINGS = ['config', '--list', '--show-scope', '--show-origin', '-z'];

const OF_PERSON = new Set(['system', 'global', 'command']);

/** From what `LIST_SETTINGS` prints. */
export function readSettings(list: string): Setting[] {
  const fields = list.split('\0');
  const settings: Setting[] = [];
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [scope, origin, setting] = fields.slice(at, at + 3) as [string, string, string];
    const [key = '', ...value] = setting.split('\n');
    const isOfFolder = !OF_PERSON.has(scope);
    settings.push({ isOfFolder, isOurs: scope === 'command', origin, key, value: value.join('\n') });
  }
  return settings;
}

/** For one call. */
export type OwnSettings = readonly (readonly [key: string, value: string])[];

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
