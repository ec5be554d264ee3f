/** Keeps what the page and the agent ask for inside the open folder. */
import { lstatSync, readlinkSync, realpathSync, type Stats } from 'node:fs';
import ownRules, { basename, dirname, join, type PlatformPath, resolve, sep } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { userDataFolder } from '../../../shell/folders.ts';
import { normalizeGuardPath } from '../../userdata/host/userdata.ts';
import { activePlace, activeWorkspace } from './active.ts';
import { isRepositoryData } from './repository-data.ts';

export interface GuardOptions {
  /** False refuses the open folder itself: it can be neither deleted nor replaced. Default true. */
  readonly allowRoot?: boolean;
  /**
   * The agent wants to change the file: no link may lead it out of the folder, and git's own data is not its to
   * change. A person may do both.
   */
  readonly byAgent?: boolean;
}

/** The path with its links resolved; refuses one that is not in the open folder. */
export function requireWorkspacePath(path: string, options: GuardOptions = {}): string {
  if (!activeWorkspace()) throw new Refusal('Open a folder first');
  if (!path) throw new Refusal('Missing target path');
  if (/(^|[\\/])\.\.([\\/]|$)/.test(path.trim())) throw new Refusal('Path traversal is not allowed.');
  refuseSystemPath(path);
  const place = activePlace();
  if (!isInWorkspace(path, place) || (options.byAgent && !isWithin(place, destinationOf(path)))) {
    throw new Refusal('Path outside active workspace');
  }
  if (options.byAgent) [resolve(path), destinationOf(path)].forEach(refuseOwnData);
  const resolved = normalizeGuardPath(path);
  if (options.allowRoot === false && resolved === place) {
    throw new Refusal('Operation not allowed at workspace root');
  }
  return resolved;
}

export function refuseSystemPath(path: string): void {
  if (isSystemPath(path.trim())) throw new Refusal('Access to system paths is blocked.');
}

/** For deleting an entry in the agent's name or bringing it back. A link is meant itself, wherever it leads. */
export function requireAgentEntry(path: string): void {
  requireWorkspacePath(path, { allowRoot: false });
  requireWorkspacePath(dirname(path), { byAgent: true });
  refuseOwnData(entryPath(path));
}

/** What says which programs may start is nobody's to change but the person's, whichever folder is open. */
export function refuseOwnData(path: string): void {
  if (isRepositoryData(path)) throw new Refusal(`"${basename(path)}" belongs to git's own data.`);
  if (isWithin(destinationOf(userDataFolder()), path)) {
    throw new Refusal(`"${basename(path)}" belongs to the workbench's own data.`);
  }
}

/** Whether a path lies in the open folder, as it is written or as its links lead. */
const isInWorkspace = (path: string, place: string): boolean =>
  !isUnknownServer(path) &&
  (isWithin(place, normalizeGuardPath(path)) || isWithin(activeWorkspace(), resolve(path)));

/**
 * Whether a path like `\\server\share` leads to another server than that of one's own places. On Windows a mere look there
 * signs in, in the person's name, and anybody may have written the path.
 */
export function leadsToServer(
  place: string,
  homes: () => readonly string[],
  { parse, resolve }: PlatformPath = ownRules,
): boolean {
  const rootOf = (one: string) => parse(resolve(one)).root.toLowerCase();
  const root = rootOf(place);
  return root.startsWith('\\\\') && !homes().some((home) => rootOf(home) === root);
}

const isUnknownServer = (path: string) =>
  leadsToServer(path, () => [activeWorkspace(), normalizeGuardPath(activeWorkspace())]);

const isSystemPath = (path: string) =>
  /^(\/etc(\/|$)|[a-z]:\\windows(\\|$))/i.test(path.replaceAll('/', sep));

/** For absolute paths. Letter case counts: a folder in another spelling has the same real path anyway. */
export const isWithin = (folder: string, path: string) =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);

/** Links that point to each other end somewhere. */
const MOST_LINKS = 40;

/**
 * Where a write to the path would land: its links followed, also those of the folders above a file that does
 * not exist yet and a link whose target is still missing.
 */
export function destinationOf(path: string, links = 0): string {
  const absolute = resolve(path);
  if (isUnknownServer(absolute)) return absolute;
  try {
    return realpathSync.native(absolute);
  } catch {
    if (dirname(absolute) === absolute) return absolute;
    const parent = destinationOf(dirname(absolute), links);
    const target = links < MOST_LINKS ? readLink(absolute) : undefined;
    return target === undefined
      ? join(parent, basename(absolute))
      : destinationOf(resolve(parent, target), links + 1);
  }
}

/** The path of an entry itself, which may be a link, with the links above it followed. */
export const entryPath = (path: string): string => join(destinationOf(dirname(path)), basename(path));

const readLink = (path: string) => (entryAt(path)?.isSymbolicLink() ? readlinkSync(path) : undefined);

/** What stands at a path; a link is there even when its target is not. */
export function entryAt(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch {
    return undefined;
  }
}
