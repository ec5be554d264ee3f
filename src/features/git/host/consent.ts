/**
 * What a repository brings along for git to start or to follow: a yes to that counts for whatever comes later, too, but for
 * other texts in the files that its settings name.
 */
import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { isFolder, readText, targetAt } from '../../../real-path.ts';
import type { Program } from '../../consent/channels.ts';
import { type Brought, GIT, keptIn, requireYes } from '../../consent/host/consent.ts';
import { wordsInCommand } from '../../processes/host/command-words.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { destinationOf, leadsToServer } from '../../workspace/host/guard.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { hashOf } from '../../workspace/host/text.ts';
import { isCode } from '../../workspace/language.ts';
import { isWithin } from '../../workspace/paths.ts';
import { placesOfHooks } from './hooks.ts';
import { orNone, type Ways, waysIn } from './looking.ts';
import { programsOf } from './programs.ts';
import { broughtSettings, LOOKS, SERVERS, type Setting } from './settings.ts';

/**
 * Whether git may start whatever it likes there. All working trees of a repository have its hooks and settings, and its submodules
 * keep their data in its own, so that one answer serves them.
 */
export function isAllowed(ways: Ways): boolean {
  const [, around] = /^(.*?[\\/]\.git)[\\/]modules[\\/]/.exec(ways.shared) ?? [];
  const name = nameOfYes(ways);
  return [ways.shared, around].some((place) => place && keptIn(place).has(name));
}

/** A yes is for the files behind the settings as they stand: somebody's branch may have others, and one may only look at that. */
function nameOfYes(ways: Ways): string {
  const texts = filesInSettings(ways).flatMap(textsAt);
  return texts.some(Boolean) ? `${GIT} ${hashOf(JSON.stringify(texts))}` : GIT;
}

/** `node tools` starts what lies there, and so does `python tidy.py` where that is a folder. */
const textsAt = (path: string): readonly string[] =>
  (isFolder(path) ? namesIn(path).map((name) => join(path, name)) : [path]).map(readText);

const namesIn = (folder: string): string[] => (isFolder(folder) ? readdirSync(folder).sort() : []);

/** `node tidy` starts tidy.js, but nothing a tidy.ipynb. What is not there yet may come. */
const withEnding = (path: string): string[] => {
  const others = targetAt(path) ? [] : namesIn(dirname(path));
  const isSame = (name: string) => name.startsWith(`${basename(path)}.`) && isCode(name);
  return [path, ...others.filter(isSame).map((name) => join(dirname(path), name))];
};

/**
 * What a setting has a program start. That itself lies in PATH if no path leads there: "main" is mostly a branch, and so it is in
 * an alias for a command of git's.
 */
const startedBy = ({ key, value }: Setting): string =>
  /^alias\./.test(key) && /^\w/.test(value) ? '' : value.replace(/^!?\s*[\w-]+(?=\s|$)/, '');

/** Places among the files that the settings have git start, as filters, or where they go on. */
export function filesInSettings({ top, shared, settings }: Ways): readonly string[] {
  const named = broughtSettings(settings).flatMap((setting) =>
    wordsInCommand([startedBy(setting)], top).map((word) => resolve(top, word)),
  );
  const more = settings.flatMap(({ key, value }) =>
    /^include(?:if)?\./.test(key) ? resolve(shared, value) : [],
  );
  return [...named, ...more].filter((path) => path !== top && isWithin(top, path)).flatMap(withEnding);
}

/** `isLook`: git is to change nothing. */
async function broughtIn(folder: string, { isLook = false } = {}): Promise<Brought | undefined> {
  const ways = await waysIn(folder).catch(orNone);
  if (!ways || isAllowed(ways)) return undefined;
  const programs = await programsOf(ways);
  // What is missing of a partial clone, a mere look fetches.
  const isPartial = ways.settings.some(({ key }) =>
    /^(?:extensions\.partialclone|remote\..*\.promisor)$/s.test(key),
  );
  const isForLook = ({ purpose }: Program) => purpose === LOOKS || (isPartial && purpose === SERVERS);
  if (isLook && !programs.some(isForLook)) return undefined;
  return { folder: ways.top, programs, allow: () => keptIn(ways.shared).add([GIT, nameOfYes(ways)]) };
}

/** Fails where the person has not allowed what a step would start. */
export const requireConsent = (folder: string): Promise<void> => requireYes(() => broughtIn(folder));

/** The same wherever a command line leads git. An empty one stands for a shell that shows the state of git as soon as it opens. */
export async function requireConsentForShell(command: string): Promise<void> {
  const isLook = !/\bgit\b/i.test(command);
  // Go asks git for the version of what it builds.
  if (command && isLook && !/\bgo\s/.test(command)) return;
  for (const folder of foldersIn(command)) await requireYes(() => broughtIn(folder, { isLook }));
}

/**
 * What a command line may name, whatever stands there: `git -C ~/shop/api status`. Not on another server: the agent's are looked at
 * before somebody has agreed to them.
 */
export function pathsIn(command: string): string[] {
  const words = command.match(/(?:"[^"]*"|'[^']*'|\\.|[^\s"'\\])+/g) ?? [];
  const named = words.flatMap((word) => [word, word.replace(/^(?:.*>|[^=]*=|-C)/, '')]).map(asShellReads);
  const homes = () => [activeWorkspace()];
  return named.map((path) => resolve(activeWorkspace(), path)).filter((path) => !leadsToServer(path, homes));
}

/** Real paths of files and folders: hooks, and what the settings name. */
export async function startedByGit(repository: string): Promise<string[]> {
  const ways = await waysIn(repository).catch(() => undefined);
  return [...placesOfHooks(repository, ways?.settings ?? []), ...(ways ? filesInSettings(ways) : [])].map(
    destinationOf,
  );
}

/** The open one, and those that a command line names. */
const foldersIn = (command: string): Set<string> =>
  new Set([activeWorkspace(), ...pathsIn(command).filter(isFolder)]);

/** The working trees of those: several may lie in the open folder, which then has none itself. */
export const treesIn = (command: string): string[] => [
  ...new Set([...foldersIn(command)].flatMap((folder) => findWorkingTree(folder)?.root ?? [])),
];

const isWindows = process.platform === 'win32';

function asShellReads(word: string): string {
  const variable = (_: string, name: string) =>
    /^(?:pwd|cd)$/i.test(name) ? activeWorkspace() : (process.env[name] ?? '');
  const plain = word.replace(/["']/g, '');
  if (isWindows) return plain.replace(/%(\w+)%/g, variable);
  return plain
    .replace(/^~(?=\/|$)/, homedir())
    .replace(/\$(\w+)/g, variable)
    .replace(/\\(.)/g, '$1');
}
