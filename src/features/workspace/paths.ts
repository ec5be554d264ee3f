/**
 * Paths as text, for both ends of the bridge. Whether letter case tells two files apart, and whether a
 * backslash separates folders, depends on the system that the host runs on; a path that begins with a drive
 * letter follows the rules of Windows everywhere.
 */

export type System = 'windows' | 'mac' | 'linux';

export function pathRules(system: System) {
  const isWindowsPath = (path: string) => system === 'windows' || /^[a-z]:[\\/]/i.test(path);
  const slashed = (path: string) => (isWindowsPath(path) ? path.replaceAll('\\', '/') : path);
  /** Two spellings of one place come out equal. */
  const placeOf = (path: string) => {
    const plain = slashed(path).replace(/\/+/g, '/');
    const trimmed = plain.length > 1 ? plain.replace(/\/$/, '') : plain;
    return system === 'linux' && !isWindowsPath(path) ? trimmed : trimmed.toLowerCase();
  };

  /** Whether two paths name the same file; nothing equals an empty path. */
  function isSamePath(a: string, b: string): boolean {
    return a !== '' && b !== '' && (a === b || placeOf(a) === placeOf(b));
  }

  /** Whether a path is the folder itself or lies in it, at any depth. */
  function isWithin(folder: string, path: string): boolean {
    if (!folder || !path) return false;
    const place = placeOf(folder);
    return isSamePath(folder, path) || placeOf(path).startsWith(place.endsWith('/') ? place : `${place}/`);
  }

  /** The last piece of a path; a path without pieces comes back unchanged. */
  function basename(path: string): string {
    const plain = slashed(path);
    let end = plain.length;
    while (plain[end - 1] === '/') end -= 1;
    return end ? plain.slice(plain.lastIndexOf('/', end - 1) + 1, end) : path;
  }

  /** The folder that holds a path, with the path's own separators; a root is its own folder. */
  function dirname(path: string): string {
    const plain = slashed(path);
    const end = plain.replace(/\/+$/, '').lastIndexOf('/');
    if (end < 0) return path;
    const isRoot = end === 0 || /^[a-z]:$/i.test(plain.slice(0, end));
    return path.slice(0, isRoot ? end + 1 : end);
  }

  /** A path as seen from a folder, with forward slashes: "." for the folder, unchanged outside it. */
  function relativePath(folder: string, path: string): string {
    // Nearly all begin with the folder as it is written, and a prompt asks about every file of a project.
    const rest = folder && path.startsWith(folder) ? slashed(path).slice(folder.length) : '';
    if (/^\/[^/]/.test(rest)) return rest.slice(1);
    if (!isWithin(folder, path)) return path;
    if (isSamePath(folder, path)) return '.';
    return slashed(path).slice(slashed(folder).replace(/\/+$/, '').length).replace(/^\/+/, '');
  }

  /** Where a path is after a rename of itself or of a folder above it; unchanged when neither moved. */
  function movedPath(path: string, from: string, to: string): string {
    if (!isWithin(from, path)) return path;
    return to + path.slice(from.length);
  }

  return { isSamePath, isWithin, basename, dirname, relativePath, movedPath };
}

export function hostSystem(): System {
  // The host runs on the machine that shows the page.
  const { process, navigator } = globalThis as {
    process?: { platform?: string };
    navigator?: { platform?: string };
  };
  const name = process?.platform ?? navigator?.platform ?? '';
  if (/^win/i.test(name)) return 'windows';
  return /^(darwin|mac)/i.test(name) ? 'mac' : 'linux';
}

export const { isSamePath, isWithin, basename, dirname, relativePath, movedPath } = pathRules(hostSystem());

/** What tells a file from others of the same name: the nearest folder that is not called alike. Empty where no other has it. */
export function folderThatDiffers(path: string, others: readonly string[]): string {
  let twins = others
    .filter((other) => !isSamePath(other, path) && basename(other) === basename(path))
    .map(dirname);
  if (!twins.length) return '';
  let folder = dirname(path);
  while (true) {
    const name = basename(folder);
    twins = twins.filter((twin) => basename(twin) === name).map(dirname);
    if (!twins.length || !name) return name;
    folder = dirname(folder);
  }
}

/** "csv"; undefined for a name without one. */
export const endingOf = (path: string): string | undefined => /\.(\w+)$/.exec(path)?.[1]?.toLowerCase();
