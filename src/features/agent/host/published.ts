/** What a command of the agent's may show to others, beside code: all of it belongs into the question whether it may run. */
import { join } from 'node:path';
import { parseJson, recordOf } from '../../../json.ts';
import { isFolder, readText } from '../../../real-path.ts';
import { pathsIn, treesIn } from '../../git/host/consent.ts';
import { readAny } from '../../git/host/git.ts';
import { isRuledOut } from '../../workspace/asked.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { programsIn } from '../../workspace/host/unasked.ts';
import { NO_TEXT } from '../../workspace/language.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';
import { followerIn, publishes } from '../command-rules.ts';

/** By name, as seen from the repository or the open folder. Code is told where the person keeps it from the agent, too. */
export async function publishedBy(command: string, ruledOut: readonly string[]): Promise<string[]> {
  const isProgram = programsIn();
  const asked = { shown: new Set<string>(), ruledOut: new Set(ruledOut) };
  const isTold = (path: string) => !isProgram(path) || isRuledOut(path, asked);
  const lines = linesOf(command);
  const pushes = lines.filter((line) => PUSHES.test(line));
  // "npm run deploy" may push and do nothing else, and "git switch deploy" publishes nothing.
  const others = pushes.length || !followerIn(command) ? lines.slice(1) : lines;
  const found = [...pushes.map(pushedBy), lyingIn(foldersPublished(others))];
  const told = (await Promise.all(found))
    .flat()
    .filter(({ root, name }) => name !== '' && isTold(join(root, name)));
  const names = [...new Set(told.map(({ name }) => name))].sort();
  // Of a website's many pictures the first would hide a list of people.
  return [...names.filter((name) => !NO_TEXT.test(name)), ...names.filter((name) => NO_TEXT.test(name))];
}

interface Found {
  readonly root: string;
  readonly name: string;
}

const PUSHES = /\bgit\b.*?\spush\b(.*)/;

/** What others have not had before. */
async function pushedBy(command: string): Promise<Found[]> {
  const [, pushed = ''] = PUSHES.exec(command) ?? [];
  const added = ['log', '-z', '--format=', '--name-only', '--diff-filter=A', '--ignore-missing'];
  const from = [...branchesIn(pushed), '--not', '--remotes', '--'];
  const of = async (root: string) =>
    (await readAny([...added, ...from], { folder: root })).split('\0').map((name) => ({ root, name }));
  return (await Promise.all(treesIn(command).map(of))).flat();
}

/** What a push sends, as the words behind it say. */
function branchesIn(pushed: string): string[] {
  const words = pushed.match(/[^\s"']+/g) ?? [];
  if (words.some((word) => /^--(?:all|branches|mirror)$/.test(word))) return ['--branches'];
  const [, ...named] = words.filter((word) => !word.startsWith('-'));
  return named.length ? named.flatMap((name) => name.replace(/^\+|:.*/g, '') || []) : ['HEAD'];
}

/** Those that a line names which publishes some, else the open one: only the program knows what its settings say. */
function foldersPublished(lines: readonly string[]): string[] {
  const publishing = lines.filter(publishes);
  if (!publishing.length) return [];
  const open = activeWorkspace();
  const isBelow = (path: string) => path !== open && isWithin(open, path) && isFolder(path);
  const named = publishing.flatMap(pathsIn).filter(isBelow);
  return named.length ? named : [open];
}

/** With those behind the names of the project's scripts. */
function linesOf(command: string): string[] {
  const lines = [command];
  if (!followerIn(command)) return lines;
  const file = recordOf(parseJson(readText(join(activeWorkspace(), 'package.json'))));
  const scripts = new Map(Object.entries(recordOf(file.scripts)));
  for (const line of lines) {
    for (const name of line.split(/\s+/).flatMap((word) => [`pre${word}`, word, `post${word}`])) {
      if (scripts.has(name)) lines.push(...String(scripts.get(name)).split(/[;&|]+/));
      scripts.delete(name);
    }
  }
  return lines;
}

/** Also what git leaves out: nobody else does. */
async function lyingIn(folders: readonly string[]): Promise<Found[]> {
  const root = activeWorkspace();
  const lists = await Promise.all(folders.map((folder) => openFiles().files(folder, () => true)));
  return lists.flatMap(({ paths }) => paths.map((path) => ({ root, name: relativePath(root, path) })));
}
