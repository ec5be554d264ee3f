/** Replaces words in all files of the open folder: looked at first, then done, then taken back if need be. */
import { computed, effect, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { counted, someOf } from '../../../text.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { confirmWithRemember } from '../../dialogs/page/remembered.tsx';
import {
  documentsUnder,
  reloadOpenEditorsAfterAiDiskChange,
  unsavedUnder,
} from '../../editor/page/documents.ts';
import { rewritten } from '../../editor/page/events.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import { askFor, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, relativePath } from '../../workspace/paths.ts';
import type { FileLeft, Hashes, ReplaceProgress } from '../channels.ts';
import { countOf, linesWith, MOST_SNIPPETS } from '../matching.ts';
import {
  formatRestorePointTime,
  generateDefaultRestoreLabel,
  keepRestorePoint,
  newPointId,
  type ReplaceRestorePoint,
  recoverRestorePoints,
  removeRestorePoint,
} from './restore-points.ts';
import { results, SEARCHING, searchText, showResults, unsavedDocuments } from './search.ts';

/**
 * Preview reads it as it stands when the button is pressed. One letter more or less makes canApply
 * false until the next preview.
 */
export const replaceText = signal('');
/**
 * Read only when the replacement is done. Blanks alone count as no label, and then one is made
 * from the query and the time.
 */
export const restoreLabel = signal('');

/** What was looked at and can now be done. */
const previewed = signal<
  { readonly query: string; readonly replaceWith: string; readonly found: string } | undefined
>(undefined);
/** The last replacement, as long as its button can take it back. */
const lastPoint = signal<ReplaceRestorePoint | undefined>(undefined);
/** Files are being written. */
let isReplacing = false;

/** Only what was looked at can be applied: other words need another look. */
export const canApply = computed(
  () => previewed.value?.query === searchText.value && previewed.value.replaceWith === replaceText.value,
);
/**
 * False again after a new preview, a change of folder, or a full undo. The point itself can then
 * still stand in the list of restore points.
 */
export const canUndoReplace = computed(() => lastPoint.value !== undefined);

/** The search itself finds more than this. */
const EXACTLY = 'Capital and small letters, fixed blanks and marks must match.';

/** How long a message with reasons stays, in ms. */
const LONG = 8_000;

const ask = newest((signal, query: string, unsaved: readonly string[]) =>
  desktopIDE.previewReplaceInFiles({ folderPath: folder.peek(), query, unsaved }, signal),
);

/**
 * Looks without writing. Texts that are unsaved here are searched in the page, the rest by the
 * host, and both lists are joined into one. What it leaves in previewed is what applyReplace
 * needs.
 */
export async function previewReplace(): Promise<void> {
  // With the blanks around it: of "Tel. " for "Phone: " one would stay behind.
  const query = searchText.peek();
  const replaceWith = replaceText.peek();
  if (!folder.peek()) return showStatus('Open a folder first');
  if (!query.trim()) return askFor('Enter search text first', '#projectSearchInput');
  const root = folder.peek();
  showStatus(SEARCHING, 0);
  // The host gets these paths along with the query. Their matches are added from the open texts
  // below, so that what is typed but not saved counts.
  const unsaved = await unsavedUnder(root);
  const open = openTextsWith(query).map((document) => {
    const text = document.read();
    const lines = linesWith(text, query, { isExact: true, most: MOST_SNIPPETS });
    return { path: document.path, matches: countOf(text, query), lines };
  });
  // A call that fails becomes an answer with ok false, so that only one place below has to tell of
  // it.
  const answer = await ask(query, unsaved).catch(() => ({ ok: false }) as const);
  // While the host was looking, another folder may have been opened. Results of the earlier one
  // would then stand under the wrong root, so they are dropped without a word.
  if (!answer || folder.peek() !== root) return;
  if (!answer.ok) return showStatus('Preview failed');
  const onDisk = answer.files.map(({ filePath, matches, snippets }) => ({
    path: filePath,
    matches,
    lines: snippets.map(({ before: text, ...place }) => ({ ...place, text })),
  }));
  const files = [...open, ...onDisk];
  // The totals cover also what the host has counted but not listed. With 2 open files of 3 and 4
  // matches, and 5 files with 20 matches from the host, this gives 7 files and 27 matches.
  const totalFiles = open.length + answer.totalFiles;
  const totalMatches = open.reduce((sum, { matches }) => sum + matches, answer.totalMatches);
  // A mark of what was seen: matches, files, then each listed path, one to a line. applyReplace
  // compares it as a whole, so another count, another file or another order of the files all make
  // it differ.
  const found = [totalMatches, totalFiles, ...files.map(({ path }) => path)].join('\n');
  // Without a match nothing is kept, canApply stays false, and the button to apply does not
  // appear.
  previewed.value = totalMatches ? { query, replaceWith, found } : undefined;
  // The next step is now to apply, so the button no longer offers to take the replacement before
  // this one back.
  lastPoint.value = undefined;
  showResults({
    query,
    replaceWith,
    note: files.length ? EXACTLY : `No matches found for replace preview. ${EXACTLY}`,
    ...(files.length && {
      summary: `Preview: ${counted(totalMatches, 'replacement')} across ${counted(totalFiles, 'file')}`,
    }),
    files,
    unlisted: totalFiles - files.length,
    left: answer.left.filter(isShut),
  });
  const ready = `Preview ready: ${totalMatches} matches`;
  showStatus(answer.isCut ? `${ready}. The folder is too large to look through all of it.` : ready, 5000);
}

/** Of what is open here the text counts, and not what its file still holds. */
const isShut = (file: FileLeft) => !unsavedDocuments().some(({ path }) => path === file.path);

const openTextsWith = (query: string) =>
  unsavedDocuments().filter((document) => document.read().includes(query));

/**
 * Looks once more, saves the open files concerned, lets the host write, and keeps a restore point
 * from the first progress on. Nothing is written unless the second look finds what the first one
 * did.
 */
export async function applyReplace(): Promise<void> {
  // Taken before the second preview, which puts its own findings into the same signal. Without
  // this there would be nothing to compare.
  const wanted = previewed.peek();
  if (!wanted || !canApply.peek()) return showStatus('Run preview first');
  // A pull may have brought others since, or another branch.
  await previewReplace();
  // The new findings are on screen by now and stand in previewed, so the next press compares with
  // these.
  if (previewed.peek()?.found !== wanted.found)
    return showStatus('Other places hold it by now: look again', LONG);
  const { query, replaceWith } = wanted;
  await whileReplacing(async (root) => {
    // The host works on files, so open texts with the query have to be saved first. If one cannot
    // be saved, the replacement ends here, before the host has changed anything.
    for (const { path } of openTextsWith(query)) if (!(await saveForProgram(path))) return;
    const now = new Date();
    const timestamp = now.toISOString();
    const label = restoreLabel.peek().trim() || generateDefaultRestoreLabel(query, timestamp);
    const about = { id: newPointId(now), timestamp, query, label, replaceWith, folder: root };
    let isKept = true;
    // The point is kept while files are still being written, so that a replacement that breaks off
    // halfway can be taken back too. As the id stays the same, each report overwrites the one
    // before.
    takeProgress = (progress) => {
      isKept = keepRestorePoint({ ...about, ...progress });
      if (progress.changedFiles) showStatus(`Replacing... ${progress.changedFiles} files`, 0);
    };
    // Asked again, as the saves above have changed which files are unsaved.
    const unsaved = await unsavedUnder(root);
    const answer = await desktopIDE
      .replaceInFiles({ folderPath: root, query, replaceWith, unsaved })
      .catch(() => ({ ok: false }) as const);
    // A late report must not overwrite the final point, nor bring back one that is removed below.
    takeProgress = () => {};
    if (!answer.ok) return showStatus('Replace failed');
    const { batch, changedFiles, changedMatches, problem } = answer;
    const left = answer.left.filter(isShut);
    const done = `Replaced ${changedMatches} matches in ${changedFiles} files`;
    // The final numbers replace those of the last report. If no file was changed, there is nothing
    // to take back, and a point kept on the way goes.
    if (changedFiles) {
      lastPoint.value = { ...about, batch, changedFiles, changedMatches };
      isKept = keepRestorePoint(lastPoint.value);
    } else removeRestorePoint(about.id);
    const notes = [
      problem && `Replace failed: ${problem}`,
      left.length && `Left as they are: ${names(left.map(({ path }) => path))}`,
      !isKept && 'The restore point lasts until this window closes',
    ].filter(Boolean);
    // The same preview cannot be applied twice. NextStep then shows the undo button, if there is a
    // point.
    previewed.value = undefined;
    const shown = results.peek();
    const asBefore = new Set(left.map(({ path }) => path));
    // Files that were left alone go from the list. With isWhole the others no longer offer more
    // lines, as their count of matches belongs to the text before.
    const files =
      shown?.files.filter(({ path }) => !asBefore.has(path)).map((file) => ({ ...file, isWhole: true })) ??
      [];
    if (shown) results.value = { ...shown, summary: done, note: '', files, left };
    showStatus([done, ...notes].join('. '), notes.length ? LONG : 5000);
  });
}

/**
 * Does nothing between replacements. followProgress looks it up at every report, so a new function
 * put here takes effect at once.
 */
let takeProgress: (progress: ReplaceProgress) => void = () => {};

/** One at a time; clean tabs then show what stands in their files. */
async function whileReplacing(run: (root: string) => Promise<void>): Promise<void> {
  const root = folder.peek();
  // A second call while one runs, or one without a folder, ends without a message. The flag is set
  // before the first await, so two quick clicks cannot both get through.
  if (isReplacing || !root) return;
  isReplacing = true;
  try {
    await run(root);
    // Told also when run has stopped early, but not when it throws. Only the flag is cleared in
    // every case.
    rewritten.tell();
    await reloadOpenEditorsAfterAiDiskChange(documentsUnder(root).map(({ path }) => path));
  } finally {
    isReplacing = false;
  }
}

// ---- the way back

export async function undoReplace(): Promise<void> {
  const point = lastPoint.peek();
  if (!point) return showStatus('Nothing to undo');
  const message = 'Undo last replace operation?';
  if (!(await confirmWithRemember('Undo replace', message, 'undo_replace_operation'))) return;
  await putBack(point, 'Undo failed', (files) => `Undo complete: restored ${files} files`);
}

export async function restorePoint(point: ReplaceRestorePoint): Promise<void> {
  const message = `Restore replace point from ${formatRestorePointTime(point.timestamp)}?`;
  if (!(await confirmWithRemember('Restore files', message, 'restore_replace_point'))) return;
  await putBack(point, 'Restore failed', (files) => `Restore complete: ${files} files`);
}

/** What is new in a file since stays. Where it stands in the same lines, the file is named and waits for the person's word. */
const putBack = (point: ReplaceRestorePoint, failed: string, done: (files: number) => string) =>
  whileReplacing(async (root) => {
    const { id, batch, query, replaceWith } = point;
    // Grows over all rounds: 5 files in the first and 2 after the question make 7 in the message.
    let restoredFiles = 0;
    const restore = async (evenChanged: Hashes = {}) => {
      const unsaved = await unsavedUnder(root);
      const answer = await desktopIDE.restoreFiles({ batch, query, replaceWith, unsaved, evenChanged });
      if (!answer.ok) throw new Error(answer.message);
      restoredFiles += answer.restoredFiles;
      // Of the files kept as they are, those not listed as changed are taken to be waiting for a
      // save.
      return { ...answer, unsaved: answer.kept.filter((path) => !(path in answer.changed)) };
    };
    try {
      // First round without asking. Files that were only unsaved are then saved and tried once
      // more; what is still changed after that needs the person's word, and its hashes go along as
      // evenChanged.
      let result = await restore();
      for (const path of result.unsaved) await saveForProgram(path);
      if (result.unsaved.length) result = await restore();
      // What has changed while the question stood is in the next one.
      while (Object.keys(result.changed).length && (await mayOverwrite(Object.keys(result.changed))))
        result = await restore(result.changed);
      const { kept, refused } = result;
      const left = [...kept, ...refused.map(({ path }) => path)];
      // The point goes only when every file is back. Otherwise it stays in the list, and the rest
      // can be tried again later.
      if (!left.length) {
        removeRestorePoint(id);
        if (lastPoint.peek()?.id === id) lastPoint.value = undefined;
      }
      const notes = [
        kept.length && `Left as they are now: ${names(kept)}`,
        refused.length && `Not restored: ${names(refused.map(({ path }) => path))}. ${refused[0]!.message}`,
      ].filter(Boolean);
      // The lines listed so far show the text before or after the replacement, which no longer
      // holds.
      showResults(undefined);
      showStatus([done(restoredFiles), ...notes].join('. '), notes.length ? LONG : 5000);
    } catch (failure) {
      showStatus(`${failed}. ${failure instanceof Error ? failure.message : ''}`, LONG);
    }
  });

const mayOverwrite = (paths: readonly string[]) =>
  confirm({
    title: 'Changed since',
    message: `${paths.map((path) => relativePath(folder.peek(), path)).join(', ')} ${paths.length === 1 ? 'has' : 'have'} been changed since the replace. Put the earlier text back all the same? The later changes are then gone.`,
    confirmLabel: 'Restore them too',
    cancelLabel: 'Leave them',
    danger: true,
    // it follows another question: a second Enter for that one is no answer to this
    unasked: true,
  });

const names = (paths: readonly string[]): string => someOf(paths.map(basename));

/**
 * Has to run once for progress to arrive at all. The effect runs at once and at each change of
 * folder: preview and undo belong to one folder, so both are dropped before its stored points are
 * fetched.
 */
export function followProgress(): void {
  desktopIDE.onReplaceProgress((progress) => takeProgress(progress));
  effect(() => {
    previewed.value = undefined;
    lastPoint.value = undefined;
    if (folder.value) recoverRestorePoints(folder.value).catch(() => {});
  });
}
