/**
 * Agents may count from above the open folder, "shop/cart.js" in "shop", or take it for the root of all, "/cart.js". Where a file
 * stands at the rest of such a path, all changes of that answer are read so.
 */
import { basename } from '../workspace/paths.ts';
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
  const restOf = ({ path }: FileActionRecord, above: string) =>
    path.startsWith(above) ? path.slice(above.length) : '';
  // What is edited or deleted has to be there.
  const beginsFile = ({ path }: FileActionRecord) =>
    changes.some((action) => writesWhole(action) && action.path === path);
  const isMeant = (above: string) =>
    changes.every((action) => restOf(action, above)) &&
    changes.some(
      (action) => files.includes(restOf(action, above)) && (above.startsWith('/') || !beginsFile(action)),
    );
  const above = ['/', `/${name}`, ...(hasOwn ? [] : [name])].find(isMeant);
  return actions.map((action) => {
    if (above) return { ...action, path: restOf(action, above) || action.path };
    // A whole text may also begin a folder of the same name, as packages have it: the person decides.
    const twin = hasOwn ? '' : restOf(action, name);
    return files.includes(twin) ? { ...action, meta: { ...action.meta, twin } } : action;
  });
}
