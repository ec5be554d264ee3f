/** What a repository brings along for git to start or to follow: a yes to that counts for whatever comes later, too. */
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { isFolder } from '../../../real-path.ts';
import type { Program } from '../../consent/channels.ts';
import { type Brought, GIT, keptIn, requireYes } from '../../consent/host/consent.ts';
import { wordsInCommand } from '../../processes/host/command-words.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { destinationOf, leadsToServer } from '../../workspace/host/guard.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { isWithin } from '../../workspace/paths.ts';
import { placesOfHooks } from './hooks.ts';
import { orNone, type Ways, waysIn } from './looking.ts';
import { programsOf } from './programs.ts';
import { broughtSettings, LOOKS, SERVERS, type Setting } from './settings.ts';

/** All working trees of a repository have its hooks and settings, and its submodules keep their data in its own: one answer serves them. */
const placesOfYes = ({ shared }: Ways): readonly string[] =>
  [shared, /^(.*?[\\/]\.git)[\\/]modules[\\/]/.exec(shared)?.[1]].flatMap((place) => place ?? []);

/** Whether git may start whatever it likes there. */
export const isAllowed = (ways: Ways): boolean => placesOfYes(ways).some((place) => keptIn(place).has(GIT));

/**
 * A branch may have others of these files behind what the person has allowed, and they may only go there to look at it: then their
 * yes is forgotten. Gives back the settings that name such files.
 */
export function forgetYes(ways: Ways, files: readonly string[]): readonly Setting[] {
  const isOther = (setting: Setting) =>
    filesInSettings({ ...ways, settings: [setting] }).some((place) =>
      files.some((file) => isWithin(place, file)),
    );
  const others = isAllowed(ways) ? ways.settings.filter(isOther) : [];
  if (others.length) for (const place of placesOfYes(ways)) keptIn(place).remove(GIT);
  return others;
}

/** Places among the files that the settings have git start, as filters, or where they go on. */
function filesInSettings({ top, shared, settings }: Ways): readonly string[] {
  const named = broughtSettings(settings).flatMap(({ value }) =>
    wordsInCommand([value], top).map((word) => resolve(top, word)),
  );
  const more = settings.flatMap(({ key, value }) =>
    /^include(?:if)?\./.test(key) ? resolve(shared, value) : [],
  );
  return [...named, ...more].filter((path) => path !== top && isWithin(top, path));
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
  return { folder: ways.top, programs, allow: () => keptIn(ways.shared).add([GIT]) };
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
