/**
 * What a repository brings along that git would start, or that leads git to other servers than one expects: its hooks, and some
 * settings of its own, also of its submodules. Looking starts nothing of it.
 */
import { existsSync, readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs';
import { basename, isAbsolute, join, relative, resolve } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { isFolder, liesIn, readText, realPath } from '../../../real-path.ts';
import type { Program } from '../../consent/channels.ts';
import { serverOf, withoutCredentials } from '../remote-url.ts';
import { look, orNone, type Ways, waysOfData, waysOfShell } from './looking.ts';
import { asArguments, type Setting } from './settings.ts';

export const LOOKS = 'When Git looks at your files or shows them';
const STEPS = 'When you commit, merge, push or change branches';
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
  // Who agrees to "git st" means a command of git's.
  [/^alias\./, STEPS, /^[^!]/],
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
  [/\.\w*(?:command|hook|program|helper)$/s, STEPS],
];

function purposeOf({ key, value }: Setting): string {
  const [, purpose = '', harmless] = SETTINGS.find(([known]) => known.test(key)) ?? [];
  return harmless?.test(value) ? '' : purpose;
}

/** Arguments that keep a look from starting the filters of a folder. */
export function withoutFilters(settings: readonly Setting[]): string[] {
  const brought = settings.filter((setting) => setting.isOfFolder && purposeOf(setting));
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

/** Also what repositories name in which git works along with this one. */
export async function programsOf(ways: Ways, seen = new Set<string>()): Promise<Program[]> {
  const { top, place, shared } = ways;
  seen.add(place);
  const found = namedBy(ways);
  const addFrom = (path: string, programs: readonly Program[]) =>
    found.push(...programs.map(({ purpose, what }) => ({ purpose, what: `${path}: ${what}` })));
  for (const path of await submodulesIn(ways)) {
    const inside = await waysOfShell(join(top, path)).catch(orNone);
    if (inside && !seen.has(inside.place)) addFrom(path, await programsOf(inside, seen));
  }
  for (const data of [...dataIn(join(shared, 'modules')), ...remotesIn(ways)]) {
    const other = seen.has(data) ? undefined : await waysOfData(data).catch(orNone);
    seen.add(data);
    if (other) addFrom(relative(top, data), namedBy(other));
  }
  return found;
}

const namedBy = ({ top, place, shared, settings }: Ways): Program[] => [
  ...linksFrom(place).map((path) => ({
    purpose: STEPS,
    what: `${relative(top, path)} → ${readlinkSync(path)}`,
  })),
  ...settings
    .filter((setting) => setting.isOfFolder && purposeOf(setting))
    .map((setting) => ({ purpose: purposeOf(setting), what: line(setting) })),
  ...pushedElsewhere(settings).map((setting) => ({ purpose: SERVERS, what: line(setting) })),
  ...hooksOf(settings, shared, top),
  ...GOING_ON.flatMap(([file, programs]) => readText(join(place, file)).match(programs) ?? []).map(
    (what) => ({
      purpose: STEPS,
      what,
    }),
  ),
];

/** One sees the first address of a remote, "origin" above all. Commits also go to its others, and where a branch names another one. */
function pushedElsewhere(settings: readonly Setting[]): Setting[] {
  const addresses = settings.filter(({ key }) => /^remote\..*\.url$/s.test(key));
  const addressOf = (remote: string) => addresses.find(({ key }) => key === `remote.${remote}.url`)?.value;
  const usual = addressOf('origin') ?? addresses[0]?.value ?? '';
  return settings.filter(({ isOfFolder, key, value }) => {
    const [, remote] = /^remote\.(.*)\.(?:push)?url$/s.exec(key) ?? [];
    const isChoice = /^(?:remote\.pushdefault|branch\..*\.(?:push)?remote)$/s.test(key);
    const server = serverOf(isChoice ? (addressOf(value) ?? value) : remote ? value : '');
    return isOfFolder && server !== '' && server !== serverOf((remote && addressOf(remote)) ?? usual);
  });
}

/**
 * What somebody has left half done goes on with what stands here: commands, and ways to merge, which with a slash are files of the
 * folder.
 */
const GOING_ON: readonly (readonly [file: string, programs: RegExp])[] = [
  ['rebase-merge/git-rebase-todo', /^[ \t]*(?:exec|x)[ \t][^\n]*/gm],
  ['rebase-merge/strategy', /.*\/.*/g],
  ['sequencer/opts', /.*\/.*/g],
];

/** Git writes through links, into whatever file of the person's they lead to. */
const linksFrom = (place: string, folder = place): string[] =>
  readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isSymbolicLink()) return liesIn(place, realPath(path)) ? [] : [path];
    return entry.isDirectory() && !/^(?:objects|hooks|modules|worktrees)$/.test(entry.name)
      ? linksFrom(place, path)
      : [];
  });

const isData = (folder: string): boolean => existsSync(join(folder, 'HEAD'));

/**
 * What is kept of submodules, by their names, which may hold slashes: a branch that has one of them brings it back into use. Links
 * may lead in a circle.
 */
function dataIn(folder: string, seen = new Set<string>()): string[] {
  if (seen.has(folder) || !isFolder(folder)) return [];
  seen.add(folder);
  const paths = readdirSync(folder).map((name) => realPath(join(folder, name)));
  return paths.flatMap((path) =>
    isData(path) ? [path, ...dataIn(join(path, 'modules'), seen)] : dataIn(path, seen),
  );
}

/** Repositories among the files that commits are pushed to: their hooks start here. Git takes a folder "origin" for one, too. */
const remotesIn = ({ top, settings }: Ways): string[] =>
  ['origin', ...settings.flatMap(({ key, value }) => (/^remote\..*\.(?:push)?url$/s.test(key) ? value : []))]
    .map((address) => resolve(top, address))
    .filter((path) => liesIn(top, path))
    .flatMap((path) => [path, `${path}.git`, join(path, '.git')].filter(isData).map(realPath));

/** Those that are in use: git looks into each. */
async function submodulesIn({ top, place }: Ways): Promise<string[]> {
  const list = ['ls-files', '--stage', '-z'];
  // With a broken index git finds none either, and one mends that in a terminal.
  const entries = (await look(list, { folder: top, env: { GIT_DIR: place } }).catch(orNone)) ?? '';
  return entries
    .split('\0')
    .filter((entry) => entry.startsWith('160000 '))
    .map((entry) => entry.slice(entry.indexOf('\t') + 1))
    .filter((path) => existsSync(join(top, path, '.git')));
}

function hooksOf(settings: readonly Setting[], shared: string, top: string): Program[] {
  const usual = join(shared, 'hooks');
  const other = settings.findLast(({ key }) => key === 'core.hookspath');
  const place = other && resolve(top, other.value);
  // The person's own setting may still mean a folder among the project's files.
  const isOfFolder = place && (other.isOfFolder || (!isAbsolute(other.value) && existsSync(place)));
  if (!isOfFolder || realPath(place) === realPath(usual)) {
    // Those that somebody has for all repositories often go on to those of each.
    return hooksIn(usual).map((path) => ({ purpose: whenStarted(path), what: relative(top, path) }));
  }
  if (other.value === '/dev/null') return [];
  const purpose = hooksIn(place).map(whenStarted).includes(LOOKS) ? LOOKS : STEPS;
  return [{ purpose, what: `all hooks in ${other.value} (core.hooksPath)` }];
}

/** A look in a terminal writes the index, too. */
const whenStarted = (hook: string): string => (basename(hook) === 'post-index-change' ? LOOKS : STEPS);

/** Whole, but for what signs somebody in. */
const line = ({ key, value }: Setting): string =>
  `${key} = ${/\.extraheader$/.test(key) ? value.replace(/:.*/s, ': …') : withoutCredentials(value)}`;

/** What Git LFS, which is the person's own, writes into each repository that it comes to. It starts nothing else. */
const LFS_HOOK =
  /^#!\/bin\/sh\ncommand -v git-lfs >\/dev\/null 2>&1 \|\| \{ (?:echo|printf) >&2(?: "(?:[^"$`\\]|\\n)*")+; exit 2; \}\ngit lfs [a-z-]+ "\$@"\n*$/;

/** Git starts those that may run, and knows none with a dot in its name. */
const hooksIn = (folder: string): string[] =>
  (isFolder(folder) ? readdirSync(folder).sort() : [])
    .filter((name) => !name.replace(/\.exe$/i, '').includes('.'))
    .map((name) => join(folder, name))
    .filter((path) => {
      const file = statSync(path, { throwIfNoEntry: false });
      const mayRun = file?.isFile() && (process.platform === 'win32' || file.mode & 0o111);
      return mayRun && !LFS_HOOK.test(readFileSync(path, 'latin1'));
    });
