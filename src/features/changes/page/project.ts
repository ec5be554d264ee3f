/** Tells what stands in the open folder, for deciding about changes: their targets as they are on disk, the rest as listed. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { latestTree, refreshTree } from '../../workspace/page/tree.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';
import { flattenFileTree } from '../../workspace/tree.ts';
import type { FileActionRecord } from '../actions.ts';
import type { ChangeTarget } from '../channels.ts';
import type { Project } from '../said.ts';

/**
 * Asks the host about all targets in one call and keeps the answers by place, so the returned
 * functions answer without waiting, from the disk and tree as they were then.
 */
export async function lookAtProject(actions: readonly FileActionRecord[]): Promise<Project> {
  await refreshTree();
  const root = folder.peek();
  const placeOf = (path: string): string | null => {
    // `src/` and `src` become one place; the lookbehind keeps a lone `/` from vanishing.
    const whole = resolveActionFilePath(path, root).replace(/(?<=.)[\\/]+$/, '');
    if (!root) return path;
    return isWithin(root, whole) ? relativePath(root, whole) : null;
  };
  const asked = new Set(actions.map(({ path }) => placeOf(path)));
  // Drops targets outside the folder (null); without an open folder nothing is asked.
  const places = [...asked].flatMap((place) => (place && root ? place : []));
  const paths = places.map((place) => resolveActionFilePath(place, root));
  const found = paths.length ? await desktopIDE.getChangeTargets(paths) : { ok: true as const, targets: [] };
  if (!found.ok) throw new Error(found.message);
  const targets = new Map<string, ChangeTarget>();
  // Answers are matched to places by position alone, so `places` and `paths` must keep the same
  // order.
  for (const [at, { files, ...target }] of found.targets.entries()) {
    targets.set(places[at]!, { ...target, files: files.map((file) => relativePath(root, file)) });
  }
  // Slashes at both ends make whole names match: `src/a` finds `/src/a/b.ts/` but not
  // `/src/ab.ts/`.
  const listed = flattenFileTree(latestTree.peek()).map(
    ({ fullPath }) => `/${relativePath(root, fullPath)}/`,
  );
  return {
    placeOf,
    exists(path) {
      const place = placeOf(path);
      if (!place) return false;
      // The host's false stands; only a place it gave no answer for falls back to the list.
      return targets.get(place)?.isThere ?? listed.some((file) => file.startsWith(`/${place}/`));
    },
    targetOf: (place) => targets.get(place) ?? { files: [place], owner: '', actor: '' },
    hasFile: (name) => listed.some((file) => file.endsWith(`/${name}/`)),
  };
}
