/**
 * What a repository brings along that git would start, or that leads git elsewhere than one expects: its hooks, and
 * some settings of its own configuration, also of the repositories inside it. Looking starts nothing of it.
 */
import { existsSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { runProgram } from '../../processes/host/program.ts';
import type { GitProgram } from '../channels.ts';
import { withoutCredentials } from '../remote-url.ts';

export interface Place {
  /** The folder with the repository's ".git", or a bare repository itself. */
  readonly folder: string;
  readonly gitFolder: string;
}

/** The repository that git finds from a folder; undefined where it would find none. */
export async function placeOf(folder: string): Promise<Place | undefined> {
  const found = await look(['rev-parse', '--absolute-git-dir'], folder);
  if (!found.isDone) return undefined;
  const gitFolder = resolve(found.text.trimEnd());
  let at = realpathSync.native(folder);
  while (at !== gitFolder && !existsSync(join(at, '.git')) && dirname(at) !== at) at = dirname(at);
  return { folder: at, gitFolder };
}

const HOOKS = 'When you commit, merge, push or change branches';
const WAY = 'On the way to other repositories, where your sign-in may go along';

/** Keys as git lists them, what they are for, and values that do no harm. */
const SETTINGS: readonly (readonly [key: RegExp, purpose: string, harmless?: RegExp])[] = [
  [/^core\.fsmonitor$/, 'To see which files have changed', /^(?:true|false|yes|no|on|off|[01]?)$/i],
  [/^filter\..*\.(?:clean|smudge|process)$/s, 'To read and write files'],
  [/^lfs\.(?:customtransfer|extension)\..*\.(?:path|clean|smudge)$/s, 'To read and write files'],
  [/^(?:merge\..*\.driver|diff\.external|diff\..*\.(?:command|textconv))$/s, 'To merge and compare files'],
  [/^gpg\.(?:.*\.)?(?:program|defaultkeycommand)$/s, 'To sign commits'],
  [/^(?:credential\.(?:.*\.)?helper|core\.askpass)$/s, 'To sign in', /^$/],
  [/^submodule\..*\.update$/s, 'To bring submodules', /^(?!!)/],
  [/^core\.(?:sshcommand|gitproxy|alternaterefscommand)$/, 'To reach other repositories'],
  [/^remote\..*\.(?:uploadpack|receivepack|vcs)$/s, 'To reach other repositories'],
  // An address like "name::address" is one for a program of that name.
  [
    /^(?:remote|branch|submodule)\..*\.(?:url|pushurl|remote)$/s,
    'To reach other repositories',
    /^(?![\w+.-]+::)/,
  ],
  // These only say how much and how fast.
  [/^http\.(?:.*\.)?(?:postbuffer|lowspeed\w+|version|maxrequests|minsessions)$/s, ''],
  [/^(?:http|url)\./, WAY],
  [/^remote\..*\.proxy$/s, WAY, /^$/],
  [/^protocol\.(?:.*\.)?allow$/s, WAY],
  [/^include(?:if\..*)?\.path$/s, 'Further settings, which may change'],
  // These have git work also in repositories that no commit names yet.
  [
    /^(?:submodule|push)\.recurse(?:submodules)?$/,
    'In repositories inside this one',
    /^(?:false|no|off|0)$/i,
  ],
  // Whatever else git runs, or a later one may. An alias never takes a command's place, and nobody pages here.
  [/^(?!alias\.|pager\.).*\.\w*(?:command|hook|program|helper)$/s, 'Other programs'],
];

interface Setting {
  readonly scope: string;
  readonly key: string;
  readonly value: string;
}

const isOfFolder = ({ scope }: Setting) => scope === 'local' || scope === 'worktree';

export async function programsOf({ folder: root, gitFolder }: Place): Promise<GitProgram[]> {
  const seen = new Set<string>();
  const shown = (path: string) => relative(root, path) || path;

  /** `folder` is missing where its files are not in use: it waits inside this one, or commits are pushed to it. */
  async function visit(gitFolder: string, folder?: string): Promise<GitProgram[]> {
    const at = { GIT_DIR: gitFolder };
    const places = await look(['rev-parse', '--absolute-git-dir', '--git-common-dir'], root, at);
    const [own = '', common = ''] = places.text.split('\n').map((path) => resolve(root, path));
    // Where git sees no repository, nothing of it counts.
    if (!places.isDone || seen.has(own)) return [];
    seen.add(own);
    const [list, index] = await Promise.all([
      given(['config', '--list', '--show-scope', '-z'], root, at),
      folder ? given(['ls-files', '--stage', '--full-name', '-z'], folder, at) : '',
    ]);
    const settings = readSettings(list);
    const where = folder === root ? '' : `${shown(folder ?? own)}: `;
    const found = [
      ...settings.filter(isOfFolder).flatMap(purposeOf),
      ...(folder ? filesElsewhere(settings, own, folder) : []),
      ...otherHooks(settings, common, folder ?? root),
    ].map(({ purpose, what }) => ({ purpose, what: where + what }));
    const hooks = hasUsualHooks(settings, common, folder ?? root) ? hooksIn(join(common, 'hooks')) : [];
    found.push(...hooks.map((path) => ({ purpose: HOOKS, what: shown(path) })));

    const used = index
      .split('\0')
      .filter((entry) => entry.startsWith('160000 '))
      .flatMap((entry) => repositoriesAt(join(folder!, entry.slice(entry.indexOf('\t') + 1))));
    const inside = await Promise.all(used.map((place) => visit(join(place, '.git'), place)));
    const kept = [
      ...[own, common].flatMap((path) => gitFoldersIn(join(path, 'modules'))),
      ...(folder ? settings.filter(isOfFolder).flatMap((setting) => gitFoldersAt(setting, folder)) : []),
    ];
    const others = await Promise.all(kept.filter((path) => !seen.has(path)).map((path) => visit(path)));
    return [...found, ...inside.flat(), ...others.flat()];
  }

  const all = await visit(gitFolder, root);
  return all.map(({ purpose, what }) => ({ purpose, what: visible(what) }));
}

function purposeOf(setting: Setting): GitProgram[] {
  const [, purpose, harmless] = SETTINGS.find(([key]) => key.test(setting.key)) ?? [];
  return purpose && !harmless?.test(setting.value) ? [{ purpose, what: line(setting) }] : [];
}

function filesElsewhere(settings: readonly Setting[], gitFolder: string, folder: string): GitProgram[] {
  const other = settings.findLast(({ key }) => key === 'core.worktree');
  if (!other || !isOfFolder(other) || isSame(resolve(gitFolder, other.value), folder)) return [];
  return [{ purpose: 'Files elsewhere, which git reads and replaces', what: line(other) }];
}

const hooksPathIn = (settings: readonly Setting[]) =>
  settings.findLast(({ key }) => key === 'core.hookspath');

function hasUsualHooks(settings: readonly Setting[], gitFolder: string, folder: string): boolean {
  const other = hooksPathIn(settings);
  return !other || isSame(resolve(folder, other.value), join(gitFolder, 'hooks'));
}

function otherHooks(settings: readonly Setting[], gitFolder: string, folder: string): GitProgram[] {
  const other = hooksPathIn(settings);
  if (!other || other.value === '/dev/null' || hasUsualHooks(settings, gitFolder, folder)) return [];
  // The person's own setting may still mean a folder among the project's files.
  const isBrought = !isAbsolute(other.value) && existsSync(resolve(folder, other.value));
  return isOfFolder(other) || isBrought ? [{ purpose: HOOKS, what: line(other) }] : [];
}

function readSettings(list: string): Setting[] {
  const parts = list.split('\0');
  return parts.flatMap((scope, at) => {
    if (at % 2 || at + 1 >= parts.length) return [];
    const [key = '', ...value] = parts[at + 1]!.split('\n');
    return [{ scope, key, value: value.join('\n') }];
  });
}

/** Whole, but for what signs somebody in. */
const line = ({ key, value }: Setting): string =>
  `${key} = ${/\.extraheader$/.test(key) ? value.replace(/:.*/s, ': …') : withoutCredentials(value)}`;

/** No sign is there that one does not see, or that puts others in another order. */
const visible = (text: string): string =>
  text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (sign) =>
    sign === '\n' ? '\\n' : `\\u{${sign.codePointAt(0)!.toString(16)}}`,
  );

/** Git starts those that may run, and knows none with a dot in its name. */
const hooksIn = (folder: string): string[] =>
  entriesOf(folder)
    .filter((name) => !name.replace(/\.exe$/i, '').includes('.'))
    .map((name) => join(folder, name))
    .filter((path) => {
      const file = statSync(path, { throwIfNoEntry: false });
      return file?.isFile() && (process.platform === 'win32' || file.mode & 0o111);
    });

/** Where git would look for a remote that is a folder of this machine. */
function gitFoldersAt({ key, value }: Setting, folder: string): string[] {
  if (!/^remote\..*\.(?:url|pushurl)$/s.test(key)) return [];
  const path = resolve(folder, value.replace(/^file:\/\//i, ''));
  return [path, `${path}.git`].flatMap((at) => [join(at, '.git'), at]).filter((at) => existsSync(at));
}

/** A submodule's folder is empty until it is used: what lies in it all the same may hold repositories of its own. */
function repositoriesAt(path: string): string[] {
  if (existsSync(join(path, '.git'))) return [path];
  if (!existsSync(path)) return [];
  const all = readdirSync(path, { recursive: true, encoding: 'utf8' });
  return all
    .filter((name) => basename(name).toLowerCase() === '.git')
    .map((name) => join(path, dirname(name)));
}

/** What git has kept of submodules, by their names, which may hold slashes. */
function gitFoldersIn(folder: string, seen = new Set<string>()): string[] {
  const real = existsSync(folder) ? realpathSync.native(folder) : '';
  if (!real || seen.has(real)) return [];
  seen.add(real);
  const names = entriesOf(real);
  if (names.includes('HEAD')) return [real];
  return names.flatMap((name) => gitFoldersIn(join(real, name), seen));
}

function entriesOf(folder: string): string[] {
  return statSync(folder, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(folder).sort() : [];
}

const isSame = (one: string, other: string): boolean =>
  one === other ||
  (existsSync(one) && existsSync(other) && realpathSync.native(one) === realpathSync.native(other));

// ---- git, which here starts nothing and reaches nobody

type Environment = Readonly<Record<string, string>>;

async function given(args: readonly string[], folder: string, env: Environment): Promise<string> {
  const { isDone, text, reason } = await look(args, folder, env);
  if (isDone) return text;
  throw new Refusal(reason);
}

async function look(args: readonly string[], folder: string, env: Environment = {}) {
  const { code, stdout, stderr } = await runProgram(['git', '-c', 'core.fsmonitor=false', ...args], {
    folder,
    env: { LC_ALL: 'C.UTF-8', LANGUAGE: '', GIT_OPTIONAL_LOCKS: '0', GIT_ALLOW_PROTOCOL: 'none', ...env },
  });
  return { isDone: code === 0, text: stdout, reason: stderr.trim() };
}
