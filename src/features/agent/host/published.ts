/** What a command of the agent's may show to others, beside code: all of it belongs into the question whether it may run. */
import { join, resolve } from 'node:path';
import { isFolder, liesIn, targetAt } from '../../../real-path.ts';
import { isProgram } from '../../../search-path.ts';
import { pathsIn, treesIn } from '../../git/host/consent.ts';
import { readAny } from '../../git/host/git.ts';
import { wordsInCommand } from '../../processes/host/command-words.ts';
import { isInFolderOf, isRuledOut } from '../../workspace/asked.ts';
import { activePlace, activeWorkspace } from '../../workspace/host/active.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { programsIn } from '../../workspace/host/unasked.ts';
import { NO_TEXT } from '../../workspace/language.ts';
import { endingOf, isWithin, relativePath } from '../../workspace/paths.ts';
import { flattenDirTree, flattenFileTree } from '../../workspace/tree.ts';
import { followerIn, publishes } from '../command-rules.ts';
import { isOneOf, placesIn } from './at-stake.ts';

/** By name, as seen from the repository or the open folder. Code is told where the person keeps it from the agent, too. */
export async function publishedBy(command: string, ruledOut: readonly string[]): Promise<string[]> {
  const isPart = programsIn();
  const kept = new Set(ruledOut);
  // Also those behind the names of the project's scripts.
  const words = wordsInCommand([command], activeWorkspace());
  const isPush = words.includes('git') && words.includes('push');
  const isImage = [command, ...words].some((line) => /^docker\b.*\bpush\b/.test(line));
  const isFolder = isImage || (followerIn(command) !== '' && publishes(words));
  const found = isPush ? await pushedBy(command) : isFolder ? await lyingIn(words) : [];
  const told = found.filter((path) => !isPart(path) || isRuledOut(path, kept));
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

/** What the agent does not get by itself, and a command may read out to it all the same: "grep -r" names none of it. */
export async function keptTextsIn(command: string, ruledOut: readonly string[]): Promise<string[]> {
  const open = activeWorkspace();
  const named = placesIn(command);
  // A link may have another name.
  const places = (named.length ? named : [open]).flatMap((path) => [path, destinationOf(path)]);
  const isNamed = isOneOf(places);
  const isRead = (path: string) =>
    isNamed(path) || places.some((place) => isInFolderOf(new Set([path]), place));
  const kept = READS.test(command) ? ruledOut.filter((path) => targetAt(path) && isRead(path)) : [];
  const all = [...kept, ...(await hiddenBehind(command))];
  return [...new Set(all.map((path) => relativePath(open, path.replace(/[\\/]$/, ''))))].sort();
}

/** Where links lead that came with the folder: "cat docs/setup.md" may mean what the person keeps elsewhere, or a list of theirs. */
async function hiddenBehind(command: string): Promise<string[]> {
  const open = activeWorkspace();
  const named = pathsIn(command).filter((path) => path !== open && isWithin(open, path));
  const isFollowing = /\s-\w*[LR]/.test(command);
  const many = isFollowing ? [open] : placesIn(command).filter((path) => /[*?[{]/.test(path));
  const { tree } = many.length ? await openFiles().tree(open) : { tree: [] };
  const entries = [...flattenFileTree(tree), ...flattenDirTree(tree)];
  const links = entries.flatMap(({ fullPath, isLink }) => (isLink ? fullPath : []));
  const isPart = programsIn();
  return [...named, ...links.filter(isOneOf(many))].flatMap((path) => {
    const real = destinationOf(path);
    const isElsewhere = !liesIn(activePlace(), real);
    const isAsNamed = isElsewhere ? isProgram(real) : endingOf(real) === endingOf(path) || isPart(real);
    return isAsNamed ? [] : real;
  });
}
