/** Files in conflict: in which of them one has settled it already, and taking the text of one side. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { entryAt, realPath } from '../../../real-path.ts';
import { rewriteFile } from '../../userdata/host/atomic-write.ts';
import type { ResolveStrategy } from '../channels.ts';
import { takeSide } from '../conflict-marks.ts';
import { isConflict } from '../status.ts';
import { exactly, git, gitOnline, read, readAny, stage } from './git.ts';
import { type Repository, repository } from './repository.ts';

/** Of the rest, one side's text stands there, and nobody has said yet whether it stays. */
interface Conflicts {
  /** Git's marks stand in these. */
  readonly marked: readonly string[];
  /** None are left in these: somebody has settled all by hand. */
  readonly edited: readonly string[];
  readonly deleted: readonly string[];
}

/** Where git has not kept how it left the files, those without marks count as edited for a question, and for no step. */
export async function lookAtConflicts(
  { root, files }: Repository,
  use: 'question' | 'step',
): Promise<Conflicts> {
  const paths = files.filter(isConflict).map(({ filePath }) => filePath);
  if (!paths.length) return { marked: [], edited: [], deleted: [] };
  const theirs = await marksBeside('-3', root, paths);
  const withMarks = (await marksBeside('-2', root, paths)).filter((path) => theirs.includes(path));
  const changed = await changedSince(root).catch(() => (use === 'question' ? paths : []));
  const isThere = (path: string) => entryAt(join(root, path)) !== undefined;
  return {
    marked: paths.filter((path) => withMarks.includes(path)),
    edited: paths.filter((path) => changed.includes(path) && !withMarks.includes(path) && isThere(path)),
    deleted: paths.filter((path) => !isThere(path)),
  };
}

const MARKS = '^(<{7,} |>{7,} |={7}[[:space:]]*$)';

/** Files with a line like a mark that one side does not have: a heading may be underlined like the middle of a conflict. */
async function marksBeside(side: '-2' | '-3', root: string, paths: readonly string[]): Promise<string[]> {
  const list = ['diff', side, '--diff-filter=M', '--name-only', '--no-renames', '-z', '--text', `-G${MARKS}`];
  return (await read([...list, '--', ...paths.map(exactly)], { folder: root })).split('\0');
}

/** Files that are not as git left them when it stopped: it keeps that. Any line counts, but not the time alone. */
export async function changedSince(root: string): Promise<string[]> {
  const list = ['diff', '--name-only', '--no-renames', '-z', '--text', '-G^', 'AUTO_MERGE', '--'];
  return (await read(list, { folder: root })).split('\0').filter(Boolean);
}

/**
 * Files that nobody can take out of the next commit: those in conflict would pass for settled, and without what a merge has changed
 * it would undo there what others have done.
 */
export async function boundToCommit(): Promise<readonly string[]> {
  const { root, underway, conflicts } = await repository();
  if (underway !== 'merge') return conflicts;
  const list = ['diff', '--name-only', '--no-renames', '-z', 'HEAD', 'AUTO_MERGE', '--'];
  const changed = await readAny(list, { folder: root });
  return [...conflicts, ...changed.split('\0').filter(Boolean)];
}

/** Those that were in conflict, in what is under way now. */
async function settledFiles({ root, underway, files }: Repository): Promise<string[]> {
  if (!underway) return [];
  const undo = await read(['ls-files', '--resolve-undo', '-z'], { folder: root });
  const were = new Set(undo.split('\0').map((line) => line.slice(line.indexOf('\t') + 1)));
  return files.flatMap((file) => (were.has(file.filePath) && !isConflict(file) ? file.filePath : []));
}

/**
 * Whoever goes on means also the files that they have settled by hand or deleted, and what they have corrected in settled ones since.
 * Gives back those that are still in conflict.
 */
export async function stageSettled(): Promise<string[]> {
  const now = await repository();
  const { edited, deleted } = await lookAtConflicts(now, 'step');
  const settled = new Set(await settledFiles(now));
  const corrected = now.files.filter(({ filePath, status }) => settled.has(filePath) && status[1] === 'M');
  const meant = [...edited, ...deleted, ...corrected.map(({ filePath }) => filePath)];
  if (meant.length) await stage(meant.map(exactly));
  return now.conflicts.filter((path) => !meant.includes(path));
}

/** How the index numbers the texts of the two sides. */
const STAGES = { ours: 2, theirs: 3 };
const TURNED = { ours: 'theirs', theirs: 'ours' } as const;

/** Takes one side, or what stands there. */
export async function settle(path: string, way: ResolveStrategy): Promise<void> {
  const place = exactly(path);
  if (way !== 'mark-resolved') {
    const { root, areSidesTurned } = await repository();
    const side = areSidesTurned ? TURNED[way] : way;
    const texts = await read(['ls-files', '--unmerged', '-z', '--', place]);
    const isThere = texts.split('\0').some((line) => line.split('\t')[0]!.endsWith(` ${STAGES[side]}`));
    // Git would take it as it is staged, and what has been written since would be gone.
    if (!texts) throw new Refusal(`${path} is not in conflict any more`);
    // A side that has deleted the file wants it gone.
    if (!isThere) return void (await git(['rm', '--quiet', '--force', '--', place]));
    if (!(await takeInMarks(root, path, side))) await gitOnline(['checkout', `--${side}`, '--', place]);
  }
  await stage([place]);
}

/**
 * Git would take the side's whole file, and what the other one has changed elsewhere in it would be gone without a word. False where
 * it holds no marks, as no picture does.
 */
async function takeInMarks(root: string, path: string, side: 'ours' | 'theirs'): Promise<boolean> {
  const place = join(realPath(root), path);
  // Through a link it would land elsewhere.
  if (!entryAt(place)?.isFile() || realPath(place) !== place) return false;
  const taken = takeSide(readFileSync(place, 'latin1'), side);
  if (taken === undefined) return false;
  // Git ends the last line of each conflict, also where the side does not.
  const whole = await read(['cat-file', 'blob', `:${STAGES[side]}:${path}`], { encoding: 'latin1' });
  const text = whole.endsWith('\n') ? taken : taken.replace(/\r?\n$/, '');
  rewriteFile(place, Buffer.from(text, 'latin1'));
  return true;
}
