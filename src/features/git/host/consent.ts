/** What a repository brings along for git to start or to follow: a yes to that counts for whatever comes later, too. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { isFolder, realPath } from '../../../real-path.ts';
import { askedBy, type Brought, GIT, type Kept, keptIn, requireYes } from '../../consent/host/consent.ts';
import { startFiles } from '../../processes/host/start-files.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { everythingThere, openFiles } from '../../workspace/host/open-files.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { isRepositoryData } from '../../workspace/host/repository-data.ts';
import { isWithin } from '../../workspace/paths.ts';
import { isWorkingTree } from './looking.ts';
import { linksIn, mayStartSomething, refuseUnreadable } from './nearby.ts';
import { ENTERED, type Place, placeOf, programsOf, repositoriesAmong } from './programs.ts';

/**
 * All working trees of a repository have its hooks and settings, so that one answer serves them. One about the repository that holds
 * the data of a submodule serves that, too.
 */
function keptFor(place: Place): Kept {
  const own = keptIn(mainFolderOf(place), place.shared);
  const [, around] = /^(.*?[\\/]\.git)[\\/]modules[\\/]/.exec(place.gitFolder) ?? [];
  const tree = place.settings.findLast(({ key }) => key === 'core.worktree')?.value;
  // Any folder could name it as its own.
  if (!around || !tree || realPath(resolve(place.gitFolder, tree)) !== place.folder) return own;
  return { ...own, has: (name) => own.has(name) || keptIn(dirname(around), around).has(GIT) };
}

/**
 * How to look for what git brings along where a command line leads it. An empty one stands for a shell that shows the state of git as
 * soon as it opens.
 */
export async function looksOfShell(command: string): Promise<(() => Promise<Brought>)[]> {
  // The shell finds them, and a search has git start wherever it comes to.
  if (/(?:^|\s)(?:-C|--(?:git-dir|work-tree|chdir))[\s=]*\S*[*?[]|\s-execdir\s/.test(command)) {
    throw new Refusal('The command does not say in which folder.');
  }
  const named = foldersIn(command);
  // A line may go through all of them, too.
  const others = (await repositoriesBelow()).filter((folder) => !named.has(folder));
  // Some prompts fetch by themselves, to show what is new.
  const prompt = /gitprompt\.sh|git-auto-fetch/.test(startFiles()) ? 'step' : 'prompt';
  const look = (by: By) => (folder: string) => async () => {
    const place = await placeOf(folder);
    return place ? broughtIn(place, by) : askedBy(folder, []);
  };
  return [...[...named].map(look(command ? 'command' : prompt)), ...others.map(look(prompt))];
}

/** Whoever goes on to one of them in a shell has its prompt look there. */
async function repositoriesBelow(): Promise<string[]> {
  if (!activeWorkspace() || isRepositoryData(activeWorkspace())) return [];
  const all = await everythingThere();
  const folders = all.flatMap(({ fullPath, isDirectory }) => (isDirectory ? fullPath : []));
  for (const folder of folders)
    if (folder.includes('\uFFFD') && !existsSync(folder)) refuseUnreadable(folder);
  const { mayBeRepository } = openFiles();
  return folders.filter((folder) => mayBeRepository(folder) && mayStartSomething(folder));
}

function mainFolderOf({ folder, gitFolder, shared }: Place): string {
  if (shared === gitFolder || !isWorkingTree(gitFolder, folder)) return folder;
  return basename(shared) === '.git' ? dirname(shared) : shared;
}

/** What a command line may name, whatever stands there: `git -C ~/shop/api status`. */
export function pathsIn(command: string): string[] {
  const words = command.match(/(?:"[^"]*"|'[^']*'|\\.|[^\s"'\\])+/g) ?? [];
  const named = words.flatMap((word) => [word, word.replace(/^(?:[^=]*=|-C)/, '')]).map(asShellReads);
  return named.map((path) => resolve(activeWorkspace(), path));
}

/** The open one, and those that a command line names. */
export const foldersIn = (command: string): Set<string> =>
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

/** A step of the workbench's own, a command as somebody enters it, or the prompt of a shell. */
type By = 'step' | 'command' | 'prompt';

async function broughtIn(place: Place, by: By): Promise<Brought> {
  const { folder } = place;
  const kept = keptFor(place);
  const isNothing = kept.has(GIT) || (by === 'prompt' && !(await programsOf(place, { isLook: true })).length);
  if (isNothing) return askedBy(folder, []);
  const all = await programsOf(place);
  const isEntered = by === 'step' && all.every(({ purpose }) => purpose === ENTERED);
  if (all.length && isEntered) return askedBy(folder, []);
  return {
    folder,
    programs: all,
    // Also for what lies in the repository by then: that has been named as well. What comes later is another one's. Where there is
    // nothing yet, whoever agrees to something else of the folder is not asked about the hooks that they install later.
    async allow() {
      const inside = (await repositoriesAmong(place)).map((each) => keptIn(each, join(each, '.git')));
      for (const each of [kept, ...inside]) each.add([GIT]);
    },
  };
}

/** Fails where the person has not allowed what a step would start. True when they have allowed whatever may come. */
export async function requireConsent(folder: string): Promise<boolean> {
  const place = await placeOf(folder);
  if (!place) return false;
  if (keptFor(place).has(GIT)) return true;
  await requireYes(() => broughtIn(place, 'step'));
  return false;
}

/** For staging a folder, also one that is allowed: git looks into the repositories among its files. */
export async function requireInside(folder: string): Promise<void> {
  const place = (await requireConsent(folder)) && (await placeOf(folder));
  const inside = place ? await repositoriesAmong(place) : [];
  for (const each of inside) if (isWithin(folder, each)) await requireConsent(each);
}

/** Where links lead git to another repository's data, nobody has shown that to anybody: it takes the same yes. */
export async function requireOwnData(folder: string): Promise<void> {
  const place = await placeOf(folder);
  if (!place) return;
  if ([place.gitFolder, place.shared].some((path) => linksIn(path).length)) await requireConsent(folder);
}
