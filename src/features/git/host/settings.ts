/** What git's configuration says in a repository, who has said it, and what of it starts programs or leads to other servers. */
import { Refusal } from '../../../bridge/host/bridge.ts';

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

export const LOOKS = 'When Git looks at your files or shows them';
export const STEPS = 'When you commit, merge, push or change branches';
export const SERVERS = 'On the way to servers, with your commits and your sign-in';

/** Keys as git lists them, when they come into play, and values that do no harm. The first that fits a key counts. */
const SETTINGS: readonly (readonly [key: RegExp, purpose: string, harmless?: RegExp])[] = [
  // Values by which git watches files itself, or not at all.
  [/^core\.fsmonitor$/, LOOKS, /^(?:true|false|yes|no|on|off|[01]?)$/i],
  // The person's own Git LFS, as that sets itself up.
  [
    /^filter\..*\.(?:clean|smudge|process)$/s,
    LOOKS,
    /^git-lfs (?:(?:clean|smudge)(?: --skip)? -- %f|filter-process(?: --skip)?)$/,
  ],
  [/^lfs\.(?:customtransfer|extension)\..*\.(?:path|clean|smudge)$/s, LOOKS],
  [/^(?:diff\.external|diff\..*\.(?:command|textconv))$/s, LOOKS],
  [/^gpg\.(?:.*\.)?program$/s, STEPS, /^gpg2?$/],
  [/^merge\..*\.driver$/s, STEPS],
  [/^submodule\..*\.update$/s, STEPS, /^(?!!)/],
  // One has the words for a commit come from any file.
  [/^branch\..*\.mergeoptions$/s, STEPS, /^--[a-z-]+$/],
  // What merely looks. All else may run a file or throw changes away, and git starts helpers of its own, with a hyphen in their names.
  [/^alias\.\w+$/, STEPS, /^(?:diff|log|show|status)(?: --?[a-z-]+)*$/],
  [/^alias\./, STEPS],
  [/^core\.askpass$/, SERVERS, /^$/],
  // A bare name is one of git's own helpers, or one that the person has installed. "store" writes down what the others know.
  [/^credential\.(?:.*\.)?helper$/s, SERVERS, /^(?!store$)[a-z-]*$/],
  [/^core\.(?:sshcommand|gitproxy|alternaterefscommand)$/, SERVERS],
  [/^remote\..*\.(?:uploadpack|receivepack|vcs|proxy)$/s, SERVERS],
  // "name::address" is one for a program of that name.
  [/^remote\..*\.(?:push)?url$/s, SERVERS, /^(?![\w+.-]+::)/],
  // These only say how much and how fast.
  [/^http\.(?:.*\.)?(?:postbuffer|lowspeed\w+|version|maxrequests|minsessions)$/s, ''],
  [/^(?:http|url)\./, SERVERS],
  [/^protocol\.(?:.*\.)?allow$/s, SERVERS],
  // Whatever else git runs, or a later one may.
  [/\.\w*(?:cmd|command|hook|program|helper)$|^(?:browser|man|\w+tool)\..*\.path$/s, STEPS],
];

/** What a folder itself has git start or follow. */
export const broughtSettings = (settings: readonly Setting[]): (Setting & { readonly purpose: string })[] =>
  settings.flatMap((setting) => {
    const { isOfFolder, key, value } = setting;
    const [, purpose = '', harmless] = SETTINGS.find(([known]) => known.test(key)) ?? [];
    return isOfFolder && purpose && !harmless?.test(value) ? { ...setting, purpose } : [];
  });

/** Arguments that keep a look from starting the filters of a folder. */
export function withoutFilters(settings: readonly Setting[]): string[] {
  const brought = broughtSettings(settings);
  const names = new Set(brought.flatMap(({ key }) => /^filter\.(.*)\.\w+$/s.exec(key)?.[1] ?? []));
  // The person's own Git LFS would start what the folder adds to it.
  if (brought.some(({ key }) => key.startsWith('lfs.extension.'))) names.add('lfs');
  return [...names].flatMap((name) => {
    // From the command line git would read another name.
    if (/[=\uFFFD]/.test(name))
      throw new Refusal(`This folder names a git filter "${name}", so git is not used here.`);
    return asArguments([
      [`filter.${name}.clean`, ''],
      [`filter.${name}.process`, ''],
      [`filter.${name}.required`, 'false'],
    ]);
  });
}
