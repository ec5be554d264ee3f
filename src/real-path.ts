/** What stands at a path, and where it leads once its links are followed. */
import { lstatSync, readFileSync, readlinkSync, realpathSync, type Stats, statSync } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';

/** What stands at a path; a link is there even when its target is not. */
export function entryAt(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** The same with links followed: what nobody may look at counts as missing, too. */
export function targetAt(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

export const isFile = (path: string): boolean => targetAt(path)?.isFile() ?? false;
export const isFolder = (path: string): boolean => targetAt(path)?.isDirectory() ?? false;

/** Nothing is wrong with the file: the machine has no room for it now. */
const IS_FULL = /^E(?:[MN]FILE|NOMEM|IO)$/;

/** The text of an ordinary file; empty where there is none, or none that may be read. */
export function readText(path: string): string {
  try {
    return isFile(path) ? readFileSync(path, 'utf8') : '';
  } catch (error) {
    if (IS_FULL.test((error as NodeJS.ErrnoException).code ?? '')) throw error;
    return '';
  }
}

/** In ms: the steps in which drives count the time of a change. Some know whole seconds alone, and count two at a time. */
const [STEP, LONG_STEP] = [50, 2_050];
let young = 0;

/**
 * Tells whether somebody has written there since, links followed: then it is another text. Within one step of the clock a file may
 * be written again and look the same, so that the state of one that is so young is like no other.
 */
export function stateAt(path: string): string {
  try {
    const { dev, ino, size, mtimeNs, ctimeNs, ctimeMs } = statSync(path, { bigint: true });
    const step = ctimeNs % 1_000_000_000n ? STEP : LONG_STEP;
    const isYoung = Date.now() - Number(ctimeMs) < step;
    return [dev, ino, size, mtimeNs, ctimeNs, ...(isYoung ? [++young] : [])].join();
  } catch {
    return '';
  }
}

/** Links that point to each other end somewhere. */
const MOST_LINKS = 40;

/**
 * The place that a path names, and where a write to it would land: links are followed also above what does not exist
 * yet, and where a link's target is still missing.
 */
export function realPath(path: string, links = 0): string {
  const absolute = resolve(path);
  try {
    return realpathSync.native(absolute);
  } catch {
    if (dirname(absolute) === absolute) return absolute;
    const parent = realPath(dirname(absolute), links);
    const isLink = links < MOST_LINKS && entryAt(absolute)?.isSymbolicLink();
    return isLink
      ? realPath(resolve(parent, readlinkSync(absolute)), links + 1)
      : join(parent, basename(absolute));
  }
}

/**
 * Whether a real path lies in a folder, given by its real path. Letter case counts, unlike in `isWithin` of `paths.ts`, which is
 * for paths as people and pages write them: two spellings of one place have the same real path.
 */
export const liesIn = (folder: string, path: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);

/** The folders around a path, from the nearest to the root. */
export function foldersAbove(path: string): string[] {
  const above = dirname(path);
  return above === path ? [] : [above, ...foldersAbove(above)];
}
