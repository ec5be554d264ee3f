/**
 * What the person has said to the programs that a repository brings along. It is kept outside the folder. A yes holds for
 * good; a no is not kept, so that their next step asks again.
 */
import { homedir } from 'node:os';
import { basename, dirname, resolve } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isFolder } from '../../../real-path.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { findWorkingTree, sharedFolder } from '../../workspace/host/repository.ts';
import { isRepositoryData } from '../../workspace/host/repository-data.ts';
import { hashOf } from '../../workspace/host/text.ts';
import { flattenDirTree } from '../../workspace/tree.ts';
import { type GitProgram, gitChannels } from '../channels.ts';
import { isWorkingTree } from './looking.ts';
import { linksIn, mayStartSomething } from './nearby.ts';
import { ENTERED, INSIDE, LARGE_FILES, type Place, placeOf, programsOf } from './programs.ts';

interface Answer {
  readonly isAllowed?: boolean;
  /** What stood there when git made the repository here: the person's own programs have put it there. */
  readonly own?: string;
}

const FILE = 'git-consent.json';
let trustIn: UserData['trustIn'];
const filesOf = (place: Place) => trustIn(mainFolderOf(place), sharedFolder(place.gitFolder));
const answerTo = (place: Place) => filesOf(place).readJson<Answer | undefined>(FILE, undefined);
const keepAnswer = (place: Place, answer: Answer) => filesOf(place).writeJson(FILE, answer);

export function registerConsent(bridge: Bridge, userData: UserData): void {
  ({ trustIn } = userData);
  bridge.handle(gitChannels.gitAllowPrograms, async ({ folder, id }) => {
    const place = await placeOf(folder);
    if (!place || idOf(await programsOf(place)) !== id) {
      throw new Refusal('The repository names other programs by now. Try again to see them.');
    }
    keepAnswer(place, { isAllowed: true });
    return {};
  });
  bridge.handle(gitChannels.gitMayStart, async ({ command }) => {
    // The shell finds them, and a search has git start wherever it comes to.
    if (/(?:^|\s)(?:-C|--(?:git-dir|work-tree|chdir))[\s=]*\S*[*?[]|\s-execdir\s/.test(command)) {
      throw new Refusal('The command does not say in which folder.');
    }
    const folders = new Set([...foldersIn(command), ...(command ? [] : await repositoriesBelow())]);
    for (const folder of folders) await requireConsent(folder, command ? 'command' : 'prompt');
    return {};
  });
}

/** Whoever goes on to one of them in a shell has its prompt look there. */
async function repositoriesBelow(): Promise<string[]> {
  if (!activeWorkspace() || isRepositoryData(activeWorkspace())) return [];
  const { tree } = await openFiles().tree(activeWorkspace());
  return flattenDirTree(tree)
    .map(({ fullPath }) => fullPath)
    .filter(mayStartSomething);
}

/** All working trees of a repository have its hooks and settings, so that one answer serves them. */
function mainFolderOf({ folder, gitFolder }: Place): string {
  const shared = sharedFolder(gitFolder);
  if (shared === gitFolder || !isWorkingTree(gitFolder, folder)) return folder;
  return basename(shared) === '.git' ? dirname(shared) : shared;
}

/** The open one, and those that a command line names: `git -C ~/shop/api status`. */
export function foldersIn(command: string): Set<string> {
  const words = command.match(/(?:"[^"]*"|'[^']*'|\\.|[^\s"'\\])+/g) ?? [];
  const named = words.flatMap((word) => [word, word.replace(/^(?:[^=]*=|-C)/, '')]).map(asShellReads);
  const folders = named.map((path) => resolve(activeWorkspace(), path)).filter(isFolder);
  return new Set([activeWorkspace(), ...folders]);
}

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

/**
 * Fails, with all that the person has to know for their answer, where they have not allowed what would start. True when
 * they have allowed whatever may come, false when there is nothing to allow. `by`: a step of the workbench's own, a command as
 * somebody enters it, or the prompt of a shell.
 */
export async function requireConsent(
  folder: string,
  by: 'step' | 'command' | 'prompt' = 'step',
): Promise<boolean> {
  const place = await placeOf(folder);
  const { isAllowed, own }: Answer = (place && answerTo(place)) ?? {};
  if (!place || isAllowed) return isAllowed === true;
  if (by === 'prompt' && !(await programsOf(place, { isLook: true })).length) return false;
  const programs = await programsOf(place);
  const due = by === 'step' ? programs.filter(({ purpose }) => purpose !== ENTERED) : programs;
  if (!due.length || idOf(due) === own) return false;
  throw new Refusal(
    'Not done: this repository brings programs or settings for git that you have not allowed. The next step asks again.',
    { asks: { folder: place.folder, id: idOf(programs), programs } },
  );
}

/** Where links lead git to another repository's data, nobody has shown that to anybody: it takes the same yes. */
export async function requireOwnData(folder: string): Promise<void> {
  const place = await placeOf(folder);
  if (!place) return;
  const data = [place.gitFolder, sharedFolder(place.gitFolder)];
  if (data.some((path) => linksIn(path).length)) await requireConsent(folder);
}

/** For a repository that git has just made here. */
export async function knowAsOwn(folder: string): Promise<void> {
  const place = await placeOf(folder);
  const all = place ? await programsOf(place) : [];
  // What stands among the files came with them.
  const programs = all.filter(
    ({ purpose, what }) => ![INSIDE, LARGE_FILES].includes(purpose) && !what.endsWith('(core.hooksPath)'),
  );
  // Whatever was said of another one at this place does not count for it.
  if (place && (programs.length || answerTo(place))) keepAnswer(place, { own: idOf(programs) });
}

const idOf = (programs: readonly GitProgram[]): string => hashOf(JSON.stringify(programs));
