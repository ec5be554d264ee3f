/**
 * The replacements that can be taken back. The list lies in page storage, the earlier texts with the host. It has the
 * list too: when the browser ends at once, its storage has lost the last minutes.
 */
import { computed } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { isJsonObject } from '../../../json.ts';
import { openStoredList } from '../../../ui/stored-list.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isSamePath, isWithin } from '../../workspace/paths.ts';

export interface ReplaceRestorePoint {
  readonly id: string;
  /** ISO 8601, in UTC. */
  readonly timestamp: string;
  readonly query: string;
  readonly label: string;
  readonly replaceWith: string;
  readonly changedFiles: number;
  readonly changedMatches: number;
  /** Under this name the host keeps the earlier texts, for this folder. */
  readonly batch: string;
  readonly folder: string;
}

/** Of each folder. */
const MOST_POINTS = 5;

/** As earlier versions kept it: with the texts themselves. The host takes them when their folder opens. */
interface EarlierPoint {
  readonly id: string;
  readonly backups: readonly { readonly filePath: string }[];
}

const isPoint = (value: unknown): value is ReplaceRestorePoint =>
  isJsonObject(value) && typeof value.id === 'string' && typeof value.batch === 'string';
const isEarlier = (value: unknown): value is EarlierPoint =>
  isJsonObject(value) &&
  Array.isArray(value.backups) &&
  value.backups.every((file) => isJsonObject(file) && typeof file.filePath === 'string');

const points = openStoredList(
  'kuv_ide_replace_restore_points',
  (value): value is ReplaceRestorePoint | EarlierPoint => isPoint(value) || isEarlier(value),
);
const pointsOf = (of: string) =>
  points.now.value.filter(isPoint).filter((point) => isSamePath(point.folder, of));

/** Those of the open folder, the newest first. */
export const restorePoints = computed(() => pointsOf(folder.value));

/** Puts a point first, or in the place that it has; false when it lasts only until the window closes. */
export const keepRestorePoint = (point: ReplaceRestorePoint): boolean =>
  change(point.folder, (now) => {
    if (now.some(({ id }) => id === point.id))
      return now.map((each) => (each.id === point.id ? point : each));
    const fellows = now.filter(isPoint).filter((each) => isSamePath(each.folder, point.folder));
    const tooOld = new Set<unknown>(fellows.slice(MOST_POINTS - 1));
    return [point, ...now.filter((each) => !tooOld.has(each))];
  });

export const removeRestorePoint = (id: string): void =>
  void change(folder.peek(), (now) => now.filter((each) => each.id !== id));

function change(of: string, next: Parameters<typeof points.change>[0]): boolean {
  const isKept = points.change(next);
  desktopIDE.keepRestorePoints({ folderPath: of, points: pointsOf(of) }).catch(() => {});
  return isKept;
}

export async function recoverRestorePoints(of: string): Promise<void> {
  await readFromHost(of);
  const isIn = ({ backups }: EarlierPoint) => backups.some(({ filePath }) => isWithin(of, filePath));
  const earlier = points.now.peek().filter(isEarlier).filter(isIn);
  if (!earlier.length) return;
  const answer = await desktopIDE.keepRestorePoints({
    folderPath: of,
    points: [...pointsOf(of), ...earlier].slice(0, MOST_POINTS),
  });
  if (!answer.ok) return;
  const taken = new Set(earlier.map(({ id }) => id));
  points.change((now) => now.filter((point) => isPoint(point) || !taken.has(point.id)));
  await readFromHost(of);
}

async function readFromHost(of: string): Promise<void> {
  const answer = await desktopIDE.readRestorePoints({ folderPath: of });
  const its = answer.ok && answer.points?.filter(isPoint);
  if (!its) return;
  points.change((now) => [
    ...its,
    ...now.filter((point) => !isPoint(point) || !isSamePath(point.folder, of)),
  ]);
}

export const newPointId = (now: Date): string => `${now.getTime()}_${Math.random().toString(36).slice(2, 8)}`;

const LONGEST_NAME = 36;

export function generateDefaultRestoreLabel(query: string, time: string): string {
  const words = query.trim() || 'replace';
  const name = words.length > LONGEST_NAME ? `${words.slice(0, LONGEST_NAME)}...` : words;
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return `Refactor - ${name}`;
  const [hour, minute] = [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0'));
  return `Refactor - ${name} - ${hour}:${minute}`;
}

export function formatRestorePointTime(timestamp: string): string {
  const date = new Date(timestamp);
  return Number.isNaN(date.getTime())
    ? timestamp
    : date.toLocaleString(undefined, { dateStyle: 'short', timeStyle: 'short' });
}
