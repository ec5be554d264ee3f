/** Files in conflict: in which of them one has settled it already, and taking the text of one side. */
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { entryAt, realPath } from '../../../real-path.ts';
import { rewriteFile } from '../../userdata/host/atomic-write.ts';
import { readBytes } from '../../workspace/host/reading.ts';
import type { ResolveStrategy } from '../channels.ts';
import { holdsMarks, takeSide } from '../conflict-marks.ts';
import { isConflict } from '../status.ts';
import { exactly, git, gitOnline, read, stage } from './git.ts';
import { type Repository, repository } from './repository.ts';

/** Of the rest, one side's text stands there, and nobody has said yet whether it stays. */
interface Conflicts {
  /** Git's marks stand in these. */
  readonly marked: readonly string[];
  /** None are left in these: somebody has settled all by hand. */
  readonly edited: readonly string[];
  readonly deleted: readonly string[];
}

export async function lookAtConflicts({ root, files, conflicts }: Repository): Promise<Conflicts> {
  const found = { marked: [] as string[], edited: [] as string[], deleted: [] as string[] };
  if (!conflicts.length) return found;
  const whole = await mergedWhole(root, conflicts);
  for (const { filePath, status } of files.filter(isConflict)) {
    const place = join(root, filePath);
    const entry = entryAt(place);
    if (!entry) found.deleted.push(filePath);
    // It leaves marks only where both sides have a text.
    if (!entry?.isFile() || !/^(?:UU|AA)$/.test(status) || whole.has(filePath) || !isText(place)) continue;
    const isMarked = holdsMarks(await readFile(place, 'latin1'));
    (isMarked ? found.marked : found.edited).push(filePath);
  }
  const unmerged = await withoutText(root, found.edited);
  return { ...found, edited: found.edited.filter((path) => !unmerged.has(path)) };
}

/** So many bytes tell git whether it is a text. */
const JUDGED = 8_000;
const isText = (path: string): boolean => readBytes(path, JUDGED)?.includes(0) === false;

/** Those that are no text on one of the sides, as a table is that somebody has saved in UTF-16: git keeps the other side's as it is. */
async function withoutText(root: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const found = new Set<string>();
  if (!paths.length) return found;
  const list = await read(['ls-files', '--unmerged', '-z', '--', ...paths.map(exactly)], { folder: root });
  const sides = Array.from(list.matchAll(/ (\w+) \d\t([^\0]+)/g), ([, id = '', path = '']) => ({ id, path }));
  const input = sides.map(({ id }) => `${id}\n`).join('');
  const texts = await read(['cat-file', '--batch'], { folder: root, input, encoding: 'latin1' });
  let at = 0;
  for (const { path } of sides) {
    const start = texts.indexOf('\n', at) + 1;
    const size = Number(texts.slice(at, start).split(' ')[2]);
    if (texts.slice(start, start + Math.min(size, JUDGED)).includes('\0')) found.add(path);
    at = start + size + 1;
  }
  return found;
}

/** Of the files named, those that git merges as a whole. */
async function mergedWhole(root: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const list = await read(['check-attr', '-z', 'merge', '--', ...paths], { folder: root });
  return new Set(Array.from(list.matchAll(/([^\0]+)\0merge\0(?:unset|binary)\0/g), ([, path = '']) => path));
}

/** Those that were in conflict, in what is under way now. */
export async function settledFiles({ root, underway, files }: Repository): Promise<string[]> {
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
  const { edited, deleted } = await lookAtConflicts(now);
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
