/**
 * The host's half of the file dialog. The page shows a folder and says what the person wishes: another
 * folder, a new one, or this very path; the host looks it up and shows the next view, until a wish is a choice.
 */
import { existsSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { basename, dirname, join, parse, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isFolder } from '../real-path.ts';
import { homeFolder, personalFolder } from './folders.ts';
import type { Entry, PickerView, PickerWish, Place } from './questions.ts';

export interface PickerRequest extends Pick<PickerView, 'pick' | 'title' | 'confirmLabel' | 'filters'> {
  readonly folder: string;
  readonly name: string;
  readonly whyNot?: ((path: string) => string | undefined) | undefined;
}

/** The chosen path, or undefined when the dialog was dismissed. */
export async function pickPath(
  { whyNot, ...request }: PickerRequest,
  show: (view: PickerView) => Promise<PickerWish | undefined>,
): Promise<string | undefined> {
  const { pick } = request;
  const places = standingPlaces();
  let folder = nearestFolder(resolve(request.folder));
  let name = request.name;
  let problem: string | undefined;
  let exists = false;

  const enter = (path: string, keep = '') => {
    folder = path;
    name = keep;
  };
  for (;;) {
    const listing = listFolder(folder);
    const wish = await show({
      ...request,
      places,
      folder: withSeparator(folder),
      separator: sep,
      name,
      entries: listing.entries,
      isMissing: listing.isMissing ?? false,
      problem: problem ?? listing.problem,
      exists,
    });
    problem = undefined;
    exists = false;
    if (!wish) return undefined;

    if ('show' in wish) {
      enter(absolute(wish.show, folder), wish.keep);
    } else if ('create' in wish) {
      const made = absolute(wish.create, folder);
      problem = makeFolder(made);
      if (!problem) enter(made, wish.keep);
    } else {
      const path = absolute(wish.take, folder);
      const found = statSync(path, { throwIfNoEntry: false });
      const isFolderThere = found?.isDirectory();
      // Typed quickly, it may lie elsewhere than the folder that was looked up last.
      enter(dirname(path), basename(path));
      if (!found && pick !== 'save') problem = `There is no "${name}" here.`;
      else if (isFolderThere && pick !== 'folder') enter(path);
      else if (!isFolderThere && pick === 'folder') problem = `"${name}" is a file.`;
      else if (found && pick === 'save' && !wish.replace) {
        problem = `"${name}" already exists.`;
        exists = true;
      } else {
        problem = whyNot?.(path) ?? makeFolder(dirname(path));
        if (!problem) return path;
      }
    }
  }
}

/** Says why it could not be made. */
function makeFolder(path: string): string | undefined {
  try {
    mkdirSync(path, { recursive: true });
    return undefined;
  } catch {
    return `The folder "${basename(path)}" could not be created here.`;
  }
}

/** What a person may write or paste as a path: with `~`, in quotes, as a `file:` address, or relative. */
function absolute(text: string, folder: string): string {
  const plain = text.trim().replace(/^(["'])(.*)\1$/, '$2');
  if (/^file:\/\//i.test(plain) && URL.canParse(plain)) return fileURLToPath(plain);
  return resolve(folder, plain.replace(/^~(?=$|[\\/])/, homeFolder()));
}

const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

function listFolder(folder: string): { entries: Entry[]; isMissing?: boolean; problem?: string } {
  try {
    const entries = readdirSync(folder, { withFileTypes: true }).map((entry) => ({
      name: entry.name,
      isFolder: entry.isDirectory() || (entry.isSymbolicLink() && isFolder(join(folder, entry.name))),
    }));
    entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName.compare(a.name, b.name));
    return { entries };
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    return { entries: [], ...(isMissing ? { isMissing } : { problem: 'This folder cannot be opened.' }) };
  }
}

/** The folder itself, or what still stands of its way. */
function nearestFolder(path: string): string {
  return isFolder(path) || path === dirname(path) ? path : nearestFolder(dirname(path));
}

const withSeparator = (folder: string) => (folder.endsWith(sep) ? folder : folder + sep);

function standingPlaces(): Place[] {
  const home = homeFolder();
  const places = [
    { label: 'Home', path: home },
    ...(['Documents', 'Desktop', 'Downloads'] as const).map((kind) => ({
      label: kind,
      path: personalFolder(kind),
    })),
  ].filter((place) => existsSync(place.path));
  if (process.platform !== 'win32') return [...places, { label: 'Computer', path: parse(home).root }];
  const drives = [...'CDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => ({
    label: `${letter}:`,
    path: `${letter}:\\`,
  }));
  return [...places, ...drives.filter((drive) => existsSync(drive.path))];
}
