/**
 * Agents may count from above the open folder, "shop/cart.js" in "shop", or take it for the root of all, "/cart.js". Where a file
 * stands at the rest of such a path, that answer means all paths that begin so. Names may also be spelled in another way, or
 * stand without their folders.
 */
import { basename, isWithin } from '../workspace/paths.ts';
import { type FileActionRecord, isAiFileMutationAction, writesWhole } from './actions.ts';

/** The `files` of the folder, relative to it. */
export function asMeant(
  actions: readonly FileActionRecord[],
  folder: string,
  files: readonly string[],
): readonly FileActionRecord[] {
  const changes = actions.filter(isAiFileMutationAction);
  const name = `${basename(folder)}/`;
  const hasOwn = files.some((file) => file.startsWith(name));
  const restOf = (path: string, above: string) =>
    path.startsWith(above) && !isWithin(folder, path) ? path.slice(above.length) : '';
  // What is edited or deleted has to be there.
  const beginsFile = ({ path }: FileActionRecord) =>
    changes.some((action) => writesWhole(action) && action.path === path);
  const isMeant = (above: string) =>
    changes.some(
      (action) =>
        files.includes(restOf(action.path, above)) && (above.startsWith('/') || !beginsFile(action)),
    );
  const roots = (hasOwn ? ['/'] : [`/${name}`, name, '/']).filter(isMeant);
  const spelled = spelledAs(files);
  const meant = (path: string) => spelled(roots.map((above) => restOf(path, above)).find(Boolean) ?? path);
  return actions.map((action) => {
    const { path, to } = action;
    const place = meant(path);
    // One that is to go may have gone already: another of its name stays.
    const isWorkedOn = /^(?:apply_edit|write_full_file)$/.test(action.type);
    const alike = inOtherCase(place, files) || (isWorkedOn ? elsewhere(place, files) : '');
    if (alike && !beginsFile(action)) return { ...action, path: alike };
    // With nothing that it takes the place of, an edit begins a file.
    const isBeginning = action.type === 'apply_edit' && !action.edits && !!action.content?.trim();
    if (isBeginning && place && !files.includes(place) && !isWithin(folder, place))
      return { ...action, type: 'create_file', path: place };
    if (place !== path) return { ...action, path: place, ...(to && { to: meant(to) }) };
    // A whole text may also begin a folder of the same name, as packages have it: the person decides.
    const twin = alike || (hasOwn ? '' : restOf(path, name));
    return files.includes(twin) ? { ...action, meta: { ...action.meta, twin } } : action;
  });
}

/** Macs and their archives write "ü" as two signs, models as one: a second file or folder would look the same. */
function spelledAs(files: readonly string[]): (path: string) => string {
  const known = new Map<string, string>();
  for (const file of files) {
    if (file.normalize() === file) continue;
    for (const start of startsOf(file)) known.set(start.normalize(), start);
  }
  return (path) => {
    if (!known.size || files.includes(path)) return path;
    const start = startsOf(path).find((one) => known.has(one.normalize()));
    return start ? known.get(start.normalize()) + path.slice(start.length) : path;
  };
}

/** The path and all folders around it. */
function startsOf(path: string): string[] {
  const starts: string[] = [];
  for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) starts.push(path.slice(0, end));
  return starts;
}

/** The file that is called so but for capital letters. */
function inOtherCase(path: string, files: readonly string[]): string {
  const small = path.toLowerCase();
  return onlyOne(path, files, (file) => file.length === path.length && file.toLowerCase() === small);
}

/** The file of a mere name in some folder. */
const elsewhere = (path: string, files: readonly string[]): string =>
  path.includes('/') ? '' : onlyOne(path, files, (file) => file.endsWith(`/${path}`));

/** Empty where the path itself is there, or it may mean several. */
function onlyOne(path: string, files: readonly string[], isAlike: (file: string) => boolean): string {
  const alike = path && !files.includes(path) ? files.filter(isAlike) : [];
  return alike.length === 1 ? alike[0]! : '';
}
