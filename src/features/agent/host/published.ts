/** What a command of the agent's may show to others, beside code: all of it belongs into the question whether it may run. */
import { join, resolve } from 'node:path';
import { isFolder, targetAt } from '../../../real-path.ts';
import { treesIn } from '../../git/host/consent.ts';
import { readAny } from '../../git/host/git.ts';
import { wordsInCommand } from '../../processes/host/command-words.ts';
import { isInFolderOf, isRuledOut } from '../../workspace/asked.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { programsIn } from '../../workspace/host/unasked.ts';
import { NO_TEXT } from '../../workspace/language.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';
import { followerIn, publishes } from '../command-rules.ts';
import { isOneOf, placesIn } from './at-stake.ts';

/** By name, as seen from the repository or the open folder. Code is told where the person keeps it from the agent, too. */
export async function publishedBy(command: string, ruledOut: readonly string[]): Promise<string[]> {
  const isProgram = programsIn();
  const kept = new Set(ruledOut);
  // Also those behind the names of the project's scripts.
  const words = wordsInCommand([command], activeWorkspace());
  const isPush = words.includes('git') && words.includes('push');
  const isImage = [command, ...words].some((line) => /^docker\b.*\bpush\b/.test(line));
  const isFolder = isImage || (followerIn(command) !== '' && publishes(words));
  const found = isPush ? await pushedBy(command) : isFolder ? await lyingIn(words) : [];
  const told = found.filter((path) => !isProgram(path) || isRuledOut(path, kept));
  const names = [...new Set(told.map((path) => relativePath(activeWorkspace(), path)))].sort();
  // Of a website's many pictures the first would hide a list of people.
  return names.sort((a, b) => Number(NO_TEXT.test(a)) - Number(NO_TEXT.test(b)));
}

/** What others have not had before. */
async function pushedBy(command: string): Promise<string[]> {
  const [, pushed = ''] = /\spush\b(.*)/.exec(command) ?? [];
  const added = ['log', '-z', '--format=', '--name-only', '--diff-filter=A', '--ignore-missing'];
  const from = ['--not', '--remotes', '--not', ...branchesIn(pushed), '--'];
  const of = async (root: string) =>
    (await readAny([...added, ...from], { folder: root }))
      .split('\0')
      .flatMap((name) => (name ? join(root, name) : []));
  return (await Promise.all(treesIn(command).map(of))).flat();
}

/** What a push sends, as the words behind it say: "+--output=notes.txt:x" would have the mere look write there. */
function branchesIn(pushed: string): string[] {
  const words = pushed.match(/[^\s"']+/g) ?? [];
  if (words.some((word) => /^--(?:all|branches|mirror)$/.test(word))) return ['--branches'];
  const [, ...named] = words.filter((word) => !word.startsWith('-'));
  const names = named.length ? named.flatMap((name) => name.replace(/^\+|:.*/g, '') || []) : ['HEAD'];
  return ['--end-of-options', ...names];
}

/** All in the folders that are named, also what git leaves out; else in the open one, as only the program knows its settings. */
async function lyingIn(words: readonly string[]): Promise<string[]> {
  const open = activeWorkspace();
  const named = words.map((word) => resolve(open, word));
  const below = named.filter((path) => path !== open && isWithin(open, path) && isFolder(path));
  const lists = (below.length ? below : [open]).map((folder) => openFiles().files(folder, () => true));
  return (await Promise.all(lists)).flatMap(({ paths }) => paths);
}

/** Names may say as much as texts. */
const READS =
  /^\s*(?:awk|cat|diff|find|git\s(?:.*\s)?(?:blame|diff|grep|ls-files|log(?=.*\s-(?:p|-patch))|show)|grep|head|ls(?=\s(?:.*\s)?(?:-\w*R|[^-\s]))|sed|sort|tail|uniq)\b/;

/** What somebody keeps from the agent, and a command may read out to it all the same: "grep -r" names none of it. */
export function keptTextsIn(command: string, ruledOut: readonly string[]): string[] {
  if (!READS.test(command)) return [];
  const named = placesIn(command);
  // A link may have another name.
  const places = (named.length ? named : [activeWorkspace()]).flatMap((path) => [path, destinationOf(path)]);
  const isNamed = isOneOf(places);
  const isRead = (path: string) =>
    isNamed(path) || places.some((place) => isInFolderOf(new Set([path]), place));
  const there = ruledOut.filter((path) => targetAt(path) && isRead(path));
  return there.map((path) => relativePath(activeWorkspace(), path.replace(/[\\/]$/, ''))).sort();
}
