/** Keeps what the page and the agent ask for inside the open folder. */
import ownRules, { basename, dirname, join, type PlatformPath, resolve, sep } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { liesIn, realPath } from '../../../real-path.ts';
import { userDataFolder } from '../../../shell/folders.ts';
import { activePlace, activeWorkspace, requireFolder } from './active.ts';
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

/** The path with its links followed; refuses one that is not in the open folder. */
export function requireWorkspacePath(
  path: string,
  { allowRoot = true, byAgent = false }: GuardOptions = {},
): string {
  const folder = requireFolder();
  if (!path) throw new Refusal('Missing target path');
  if (/(^|[\\/])\.\.([\\/]|$)/.test(path.trim())) throw new Refusal('Path traversal is not allowed.');
  refuseSystemPath(path);
  if (isNoName(path)) throw new Refusal('On Windows no name can contain any of < > : " | ? *');
  const [place, written, real] = [activePlace(), resolve(path), destinationOf(path)];
  const isInside = liesIn(place, real) || (!byAgent && liesIn(folder, written));
  if (!isInside) throw new Refusal('Path outside active workspace');
  if (byAgent) [written, real].forEach(refuseOwnData);
  if (!allowRoot && real === place) throw new Refusal('Operation not allowed at workspace root');
  return real;
}

export function refuseSystemPath(path: string): void {
  if (isSystemPath(path.trim())) throw new Refusal('Access to system paths is blocked.');
}

/** The path for deleting an entry in the agent's name or bringing it back. A link is meant itself, wherever it leads. */
export function requireAgentEntry(path: string): string {
  requireWorkspacePath(path, { allowRoot: false });
  requireWorkspacePath(dirname(path), { byAgent: true });
  const entry = entryPath(path);
  refuseOwnData(entry);
  return entry;
}

/** Whose data it is that says which programs may start, whichever folder is open; empty for anything else. */
export function ownerOf(path: string): string {
  if (isRepositoryData(path)) return 'git';
  return liesIn(destinationOf(userDataFolder()), path) ? 'the workbench' : '';
}

/** That is nobody's to change but the person's. */
export function refuseOwnData(path: string): void {
  const owner = ownerOf(path);
  if (owner) throw new Refusal(`"${basename(path)}" belongs to ${owner}'s own data.`);
}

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

/**
 * What Windows takes in no name it reports as missing. Only ":" it takes, for another text in the same file: `.env::$DATA` is
 * `.env` under a name that no rule knows, and `notes.txt:more` is seen by nobody.
 */
export const isNoName = (path: string, { parse, sep }: PlatformPath = ownRules): boolean =>
  sep === '\\' && /[<>:"|?*]/.test(path.slice(parse(path).root.length));

/** Where a path leads that anybody may have written. */
export const destinationOf = (path: string): string =>
  leadsToServer(path, () => [activeWorkspace(), realPath(activeWorkspace())])
    ? resolve(path)
    : realPath(path);

const isSystemPath = (path: string) =>
  /^(\/etc(\/|$)|[a-z]:\\windows(\\|$))/i.test(path.replaceAll('/', sep));

/** The path of an entry itself, which may be a link, with the links above it followed. */
export const entryPath = (path: string): string => join(destinationOf(dirname(path)), basename(path));
