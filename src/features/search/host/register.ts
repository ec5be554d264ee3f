/** Answers the search section: what stands where, what a replacement would change, and the way there and back. */
import { join, resolve } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject, recordOf } from '../../../json.ts';
import { keepReplacedFiles } from '../../changes/host/replaced-files.ts';
import type { UnsavedTest } from '../../editor/host/drafts.ts';
import { readJsonFile, writeJsonFile } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { type ProjectSearchHit, searchChannels } from '../channels.ts';
import { MOST_HITS } from '../matching.ts';
import { keepTexts, replaceIn, restore } from './replace.ts';
import { collectFilesForSearch } from './text-files.ts';
import { findReplacementsBeside, searchBeside } from './threads.ts';

interface SearchHost {
  readonly bridge: Bridge;
  readonly userData: UserData;
  readonly unsavedTest: UnsavedTest;
}

/**
 * Takes "a.ts", "a.mjs" and "a.jsx", but neither "a.json" nor "A.JS": the ending must close the
 * path and is in lower case.
 */
const IS_SCRIPT = /\.[cm]?[jt]sx?$/;

/**
 * Every handler works on the store of one folder, which storeOf finds by its path. Search and
 * preview only read; replacing fills a batch in that store, and restoring looks the batch up again
 * by its id.
 */
export function registerSearch({ bridge, userData, unsavedTest }: SearchHost): void {
  const storeOf = keepReplacedFiles(userData, 'replaced-by-search');

  bridge.handle(searchChannels.searchInFiles, async (asked, window, signal) => {
    const { search, isName, inScripts, evenLong, ...request } = asked;
    // Only a search trims its words. A replacement takes them as typed, so " id " finds "id" here
    // but is replaced there only with both blanks.
    const { query, isCut, paths: all } = await filesFor({ ...request, query: request.query?.trim() });
    const paths = inScripts ? all.filter((path) => IS_SCRIPT.test(path)) : all;
    const results: ProjectSearchHit[] = [];
    if (!paths.length) return { results, searchedFiles: 0, left: [], isCut, isFull: false };
    // Hits go to the page as they are found and are also gathered for the answer. The number in
    // `search` lets the page tell which search a portion belongs to.
    const left = await searchBeside({ query, paths, isName, evenLong }, signal, (hits) => {
      results.push(...hits);
      bridge.push(window, searchChannels.onSearchHits, { search, results: hits });
    });
    // Exactly MOST_HITS hits count as full even if there are no others, hence "may be more" in the
    // result.
    return { results, searchedFiles: paths.length, left, isCut, isFull: results.length === MOST_HITS };
  });

  bridge.handle(searchChannels.previewReplaceInFiles, async ({ unsaved = [], ...request }, _, signal) => {
    const { isCut, ...job } = await filesFor(request);
    // The full list of paths stays with the host; the page gets the counts and the first files.
    const { paths: _paths, ...preview } = await findReplacementsBeside({ ...job, unsaved }, signal);
    return { ...preview, isCut };
  });

  bridge.handle(searchChannels.replaceInFiles, async (request, window, signal) => {
    const { unsaved = [], replaceWith = '' } = request;
    const { isCut: _, ...job } = await filesFor(request);
    // The files are looked through anew, so what is replaced follows from their present text and
    // not from an earlier preview.
    const found = await findReplacementsBeside({ ...job, unsaved }, signal);
    const workspace = activeWorkspace();
    const result = await replaceIn(storeOf(workspace), found.paths, {
      query: job.query,
      replaceWith,
      isUnsaved: unsavedTest(unsaved, window),
      tell: (progress) => bridge.deliver(window, searchChannels.onReplaceProgress, progress),
      // Asked before each file. Files already changed stay so, and the reason comes back as the
      // result's problem.
      stops: () => {
        if (activeWorkspace() !== workspace) return 'Another folder was opened.';
        return signal.aborted ? 'The window was closed.' : '';
      },
    });
    // Files can be left by the look beforehand or by the change itself, and the person is told of
    // both.
    return { ...result, left: [...found.left, ...result.left] };
  });

  bridge.handle(searchChannels.restoreFiles, ({ batch, unsaved, ...asked }, window) => {
    // The batch is sought in the open folder's store only, so one made in another folder is
    // refused as no longer kept.
    const store = storeOf(requireFolder());
    const found = store.batches().find(({ id }) => id === batch);
    if (!found) throw new Refusal('The earlier texts of these files are no longer kept.');
    return restore(store, found, { ...asked, isUnsaved: unsavedTest(unsaved, window) });
  });

  const pointsOf = (folder: string) => join(userData.workspaceFolder(folder), 'restore-points.json');
  bridge.handle(searchChannels.readRestorePoints, ({ folderPath }) => {
    const points = readJsonFile<unknown>(pointsOf(folderPath), null);
    const batches = new Set<unknown>(
      storeOf(folderPath)
        .batches()
        .map(({ id }) => id),
    );
    // A point whose batch is gone has no texts to put back, so it is not offered.
    const isThere = (point: unknown) => isJsonObject(point) && batches.has(point.batch);
    return { points: Array.isArray(points) ? points.filter(isThere) : null };
  });
  bridge.handle(searchChannels.keepRestorePoints, ({ folderPath, points }) => {
    const store = storeOf(folderPath);
    // The texts go into the store before the list that names their batches is written. If keeping
    // fails, the earlier list still stands.
    const kept = points.map((point) => keepTexts(store, recordOf(point), folderPath));
    writeJsonFile(pointsOf(folderPath), kept);
    return {};
  });
}

/** Nothing is looked for without words. */
async function filesFor({ folderPath, query: typed = '' }: { folderPath: string; query: string }) {
  // Blanks alone become an empty query, while blanks around words are kept: "  " gives "", and "
  // a" stays " a".
  const query = typed.trim() && typed;
  if (!folderPath || !query) return { query, paths: [], isCut: false };
  requireWorkspacePath(folderPath);
  return { query, ...(await collectFilesForSearch(resolve(folderPath))) };
}
