/**
 * What a repository brings along that git would start, or that leads git to other servers than one expects: its hooks, and some
 * settings of its own, also of its submodules. Looking starts nothing of it.
 */
import { existsSync, readdirSync, readlinkSync } from 'node:fs';
import { isAbsolute, join, relative, resolve } from 'node:path';
import { isFile, isFolder, liesIn, readText, realPath } from '../../../real-path.ts';
import type { Program } from '../../consent/channels.ts';
import { serverOf, withoutCredentials } from '../remote-url.ts';
import { hooksOf } from './hooks.ts';
import { look, orNone, type Ways, waysIn, waysOfData } from './looking.ts';
import { broughtSettings, SERVERS, type Setting, STEPS } from './settings.ts';

/** Also what repositories name in which git works along with this one. */
export async function programsOf(ways: Ways, seen = new Set<string>()): Promise<Program[]> {
  const { top, place, shared, settings } = ways;
  seen.add(place);
  const found = namedBy({ ...ways, settings: [...settings, ...(await ofLargeFiles(top))] });
  const addFrom = (path: string, programs: readonly Program[]) =>
    found.push(...programs.map(({ purpose, what }) => ({ purpose, what: `${path}: ${what}` })));
  for (const path of [...(await submodulesIn(ways)), ...remotesIn(ways)]) {
    const other = await waysIn(resolve(top, path)).catch(orNone);
    if (other && !seen.has(other.place)) addFrom(path, await programsOf(other, seen));
  }
  for (const data of dataIn(join(shared, 'modules'))) {
    const other = seen.has(data) ? undefined : await waysOfData(data).catch(orNone);
    seen.add(data);
    if (other) addFrom(relative(top, data), namedBy(other));
  }
  return found;
}

function namedBy(ways: Ways): Program[] {
  const { top, place, settings } = ways;
  const links = linksFrom(place).map((path) => `${relative(top, path)} → ${readlinkSync(path)}`);
  const goingOn = GOING_ON.flatMap(([file, programs]) => readText(join(place, file)).match(programs) ?? []);
  return [
    ...broughtSettings(settings).map(({ purpose, ...setting }) => ({ purpose, what: line(setting) })),
    ...pushedElsewhere(settings).map((setting) => ({ purpose: SERVERS, what: line(setting) })),
    ...oldRemotesIn(ways).map((what) => ({ purpose: SERVERS, what })),
    ...hooksOf(ways),
    ...[...links, ...goingOn].map((what) => ({ purpose: STEPS, what })),
  ];
}

/** Among the files of a repository Git LFS, the person's own, finds where to send the large ones. */
async function ofLargeFiles(top: string): Promise<Setting[]> {
  const name = '.lfsconfig';
  if (!isFile(join(top, name))) return [];
  const list = (await look(['config', '--file', name, '--list', '-z'], { folder: top }).catch(orNone)) ?? '';
  return Array.from(list.matchAll(/([^\0\n]*url)\n([^\0]*)/g), ([, key = '', value = '']) => {
    return { isOfFolder: true, key, value };
  });
}

/**
 * One sees the first address of a remote, "origin" above all. Commits also go to its others, and where a branch names another one, and
 * large files where Git LFS is told to.
 */
function pushedElsewhere(settings: readonly Setting[]): Setting[] {
  const addresses = settings.filter(({ key }) => /^remote\..*\.url$/s.test(key));
  const addressOf = (remote: string) => addresses.find(({ key }) => key === `remote.${remote}.url`)?.value;
  const usual = addressOf('origin') ?? addresses[0]?.value ?? '';
  return settings.filter(({ isOfFolder, key, value }) => {
    const [isAddress, remote] = /^(?:lfs|remote\.(.*))\.(?:lfs)?(?:push)?url$/s.exec(key) ?? [];
    const isChoice = /^(?:remote\.pushdefault|branch\..*\.(?:push)?remote)$/s.test(key);
    const server = serverOf(isChoice ? (addressOf(value) ?? value) : isAddress ? value : '');
    const isOther = server !== '' && server !== serverOf((remote && addressOf(remote)) ?? usual);
    return isOfFolder && (isOther || (ADDRESSES.test(key) && LEADS_BACK.test(value)));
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

/** Addresses in files of their own, which git has left long ago and still follows. */
const oldRemotesIn = ({ top, shared }: Ways): string[] =>
  ['remotes', 'branches']
    .map((name) => join(shared, name))
    .flatMap((folder) => (isFolder(folder) ? readdirSync(folder).map((name) => join(folder, name)) : []))
    .map((path) => `${relative(top, path)}: ${withoutCredentials(readText(path).trim())}`);

const ADDRESSES = /^(?:remote\.pushdefault|remote\..*\.(?:push)?url|branch\..*\.(?:push)?remote)$/s;

/**
 * Repositories among the files or beside them that commits are pushed to, which starts their hooks here. Git takes a folder "origin"
 * for one, too. Where a whole path leads elsewhere, only the person can have known that place.
 */
const remotesIn = ({ top, settings }: Ways): string[] =>
  ['origin', ...settings.flatMap(({ key, value }) => (ADDRESSES.test(key) ? value : []))]
    .map((address) => address.replace(/^file:\/\//, ''))
    .filter((path) => !isAbsolute(path) || liesIn(top, path))
    .flatMap((path) => [path, `${path}.git`])
    .filter((path) => ['HEAD', '.git'].some((name) => existsSync(resolve(top, path, name))));

/** Whole paths that lead to the folder itself wherever it lies, or may do so: "/proc/self/cwd/hub". */
const LEADS_BACK = /^(?:~|file:.*%|(?:file:\/\/)?\/(?:(?:proc|dev)\/|(?:.*\/)?\.{0,2}\/))/s;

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

/** Whole, but for what signs somebody in on the way to a server: in a command that would start, too. */
const line = ({ key, value }: Setting): string => {
  const isAddress = /(?:url|\.proxy|insteadof)$/.test(key) && !value.includes('::');
  const shown = isAddress ? withoutCredentials(value) : value;
  return `${key} = ${/\.extraheader$/.test(key) ? value.replace(/:.*/s, ': …') : shown}`;
};
