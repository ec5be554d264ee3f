/**
 * Agents may count from above the open folder, "shop/cart.js" in "shop", or take it for the root of all, "/cart.js". Where a file
 * stands at the rest of such a path, that answer means all paths that begin so.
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
  const meant = (path: string) => roots.map((above) => restOf(path, above)).find(Boolean) ?? path;
  return actions.map((action) => {
    const { path, to } = action;
    if (meant(path) !== path) return { ...action, path: meant(path), ...(to && { to: meant(to) }) };
    // A whole text may also begin a folder of the same name, as packages have it: the person decides.
    const twin = hasOwn ? '' : restOf(path, name);
    return files.includes(twin) ? { ...action, meta: { ...action.meta, twin } } : action;
  });
}
