/** The section's own work over the real host: what shows, and what it keeps. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { type Host, openHost } from '../../../../test/in-process.ts';

/**
 * Mock factories run before the imports, so the list they write to has to be hoisted too. It lives
 * on from test to test: whoever expects a question empties it with `splice(0)`, or a later check
 * for no questions would fail.
 */
const asked = vi.hoisted(() => [] as string[]);
vi.mock('../../dialogs/page/dialogs.tsx', () => ({
  // `push` gives the new length, which is at least 1, so each question is noted and answered with
  // yes.
  confirm: async ({ message }: { message: string }) => asked.push(message) > 0,
}));
vi.mock('../../dialogs/page/remembered.tsx', () => ({ confirmWithRemember: async () => true }));

const load = async () => ({
  ...(await import('./search.ts')),
  ...(await import('./replace.ts')),
  ...(await import('./restore-points.ts')),
  ...(await import('../../editor/page/documents.ts')),
  ...(await import('../../editor/page/saving.ts')),
  ...(await import('../../workspace/page/folder.ts')),
  ...(await import('../../status/page/status.ts')),
});

let host: Host;
/**
 * Set anew by each `openWindow`, so helpers read it when they are called and not before. `labels`
 * in the restart test relies on that.
 */
let page: Awaited<ReturnType<typeof load>> & Awaited<ReturnType<Host['openWindow']>>;
let folderPath: string;
const at = (path: string) => join(folderPath, path);
const read = (path: string) => readFileSync(at(path), 'utf8');

/**
 * `followSearch` comes before the folder is adopted: its effect clears the results and raises the
 * search number when the folder changes.
 */
async function openWindow(): Promise<void> {
  page = await host.openWindow(load);
  page.followSearch();
  page.followProgress();
  await page.desktopIDE.setWorkspace({ folderPath });
  await page.adoptFolder(folderPath);
}
// Search history and older restore points lie in `localStorage`, so it is emptied before a window
// can read them.
beforeEach(async () => {
  localStorage.clear();
  host = await openHost({ files: { 'w/a.txt': 'foo\nbar\n', 'w/b.txt': 'foo\n' } });
  folderPath = join(host.home.folder, 'w');
  await openWindow();
});

/**
 * The last five characters are just the file name for names as short as `a.txt`, which gives
 * `a.txt:2`.
 */
const found = () =>
  page.resultRows.rows.peek().map(({ path, lineNumber }) => `${path.slice(-5)}:${lineNumber}`);

/**
 * The preview cannot be skipped: `applyReplace` refuses texts that were not previewed.
 */
async function replace(query: string, replaceWith: string): Promise<void> {
  page.searchText.value = query;
  page.replaceText.value = replaceWith;
  await page.previewReplace();
  await page.applyReplace();
}

// The search for `bar` raises `newestSearch` while `foo` is still under way. The answer for `foo`
// then returns before it reaches the rows or the history.
test('a late answer never takes the place of a newer search', async () => {
  const slow = page.searchFor('foo');
  const quick = page.searchFor('bar');
  await Promise.all([slow, quick]);
  expect(found()).toEqual(['a.txt:2']);
  expect(page.searchHistory.peek()).toEqual(['bar']);
  // Clearing searches for an empty text, which raises the number as well, so this answer cannot
  // refill the emptied history.
  const dropped = page.searchFor('foo');
  page.clearProjectSearchState();
  await dropped;
  expect(found()).toEqual([]);
  expect(page.searchHistory.peek()).toEqual([]);
});

test('what was typed and not saved is found as it stands, replaced like all else, and comes back', async () => {
  const document = (await page.openFileByPath(at('a.txt')))!;
  document.replace('one\ntwo foo\n');
  await page.searchFor('foo');
  expect(found()).toEqual(['a.txt:2', 'b.txt:1']);
  page.searchText.value = 'foo';
  page.replaceText.value = 'food';
  await page.previewReplace();
  // A preview writes nothing: the file still has its first text.
  expect([found(), read('a.txt')]).toEqual([['a.txt:2', 'b.txt:1'], 'foo\nbar\n']);
  await page.applyReplace();
  expect([read('a.txt'), read('b.txt'), document.read()]).toEqual([
    'one\ntwo food\n',
    'food\n',
    'one\ntwo food\n',
  ]);
  expect(page.statusText.peek()).toBe('Replaced 2 matches in 2 files');
  await page.undoReplace();
  // Undo leads back to the typed text as it was just before the replacement, not to what the file
  // held before that.
  expect([read('a.txt'), read('b.txt'), document.read()]).toEqual([
    'one\ntwo foo\n',
    'foo\n',
    'one\ntwo foo\n',
  ]);
});

// The typed `food` has no `foo` before a line break, though the file on disk still does. Only
// `b.txt` is changed, and the open text stays unsaved.
test('an open text that has the new words already is not told as left', async () => {
  const document = (await page.openFileByPath(at('a.txt')))!;
  document.replace('food\nbar\n');
  await replace('foo\n', 'food\n');
  expect([page.statusText.peek(), page.results.peek()!.left]).toEqual(['Replaced 1 matches in 1 files', []]);
  expect([document.isDirty, read('a.txt'), read('b.txt')]).toEqual([true, 'foo\nbar\n', 'food\n']);
});

test('open files show what a replacement made of them, and what Undo brings back', async () => {
  const document = (await page.openFileByPath(at('a.txt')))!;
  await replace('foo', 'new');
  expect(document.read()).toBe('new\nbar\n');
  // Nothing of the replacement is left in this text, so Undo asks before it puts the whole earlier
  // text back.
  writeFileSync(at('b.txt'), 'later\n');
  await page.undoReplace();
  expect(asked.splice(0)).toEqual([expect.stringMatching(/^b\.txt has been changed/)]);
  expect([document.read(), read('b.txt')]).toEqual(['foo\nbar\n', 'foo\n']);
  expect(page.restorePoints.peek()).toEqual([]);
});

// In both files `new` still stands where it was put, so only that word is turned back and the
// added lines stay.
test('what was written since stays when a replacement is taken back, and nothing is asked', async () => {
  const document = (await page.openFileByPath(at('a.txt')))!;
  await replace('foo', 'new');
  document.replace('new\nbar\ntyped\n');
  writeFileSync(at('b.txt'), 'new\nfrom others\n');
  await page.undoReplace();
  expect([asked, read('a.txt'), document.read(), read('b.txt')]).toEqual([
    [],
    'foo\nbar\ntyped\n',
    'foo\nbar\ntyped\n',
    'foo\nfrom others\n',
  ]);
  expect([page.statusText.peek(), page.restorePoints.peek()]).toEqual([
    'Undo complete: restored 2 files',
    [],
  ]);
});

// An empty replacement leaves no word behind by which Undo could find the place. `c.txt` never
// held `foo`, so its unsaved text must stay unsaved.
test('taking back a replacement saves no text that it has not changed', async () => {
  writeFileSync(at('c.txt'), 'other\n');
  const document = (await page.openFileByPath(at('a.txt')))!;
  const other = (await page.openFileByPath(at('c.txt')))!;
  await replace('foo', '');
  document.replace('\nbar\ntyped\n');
  other.replace('half a thought');
  await page.undoReplace();
  expect([read('a.txt'), other.isDirty]).toEqual(['foo\nbar\ntyped\n', true]);
});

// With the query trimmed to `Tel.`, the second number would be changed, too.
test('the blanks around the words are replaced with them', async () => {
  writeFileSync(at('c.txt'), 'Tel. 1, Tel.2\n');
  await replace('Tel. ', 'Phone: ');
  expect(read('c.txt')).toBe('Phone: 1, Tel.2\n');
  await page.undoReplace();
  expect(read('c.txt')).toBe('Tel. 1, Tel.2\n');
});

// The new words are changed after the preview, so nothing may be written.
test('only what was looked at can be applied', async () => {
  page.searchText.value = 'foo';
  await page.previewReplace();
  page.replaceText.value = 'other';
  await page.applyReplace();
  expect(page.statusText.peek()).toBe('Run preview first');
  expect(read('a.txt')).toBe('foo\nbar\n');
});

test('a file that has come since somebody looked, with a pull for example, waits for another look', async () => {
  page.searchText.value = 'foo';
  page.replaceText.value = 'new';
  await page.previewReplace();
  writeFileSync(at('c.txt'), 'foo\n');
  // The first call finds a file that the preview did not list: it writes nothing and shows the new
  // list, which the second call may then apply.
  await page.applyReplace();
  expect([read('a.txt'), read('c.txt')]).toEqual(['foo\nbar\n', 'foo\n']);
  expect(found()).toEqual(['a.txt:1', 'b.txt:1', 'c.txt:1']);
  await page.applyReplace();
  expect([read('a.txt'), read('c.txt')]).toEqual(['new\nbar\n', 'new\n']);
});

test('the last five can be taken back, also after a restart', async () => {
  // Turns `foo` into `v1`, `v1` into `v2` and so on up to `v6`. Of the six queries the oldest,
  // `foo`, falls out of the list.
  for (let step = 0; step < 6; step++) await replace(step ? `v${step}` : 'foo', `v${step + 1}`);
  const labels = () => page.restorePoints.peek().map(({ query }) => query);
  expect(labels()).toEqual(['v5', 'v4', 'v3', 'v2', 'v1']);
  host.kill();
  // Of a browser that was killed too, the storage may hold nothing of this.
  localStorage.clear();
  // The same home keeps the files, and with the browser's storage emptied the restore points can
  // only come from there.
  host = await openHost({ home: host.home });
  await openWindow();
  // The points may arrive after the window has opened, hence the polling.
  await expect.poll(labels).toHaveLength(5);
  await page.restorePoint(page.restorePoints.peek()[0]!);
  expect(read('a.txt')).toBe('v5\nbar\n');
  expect(labels()).toEqual(['v4', 'v3', 'v2', 'v1']);
  // Restore points belong to their folder: another one shows none of them.
  await page.adoptFolder(host.home.folder);
  expect(labels()).toEqual([]);
});

test('a restore point of an earlier version brings its texts back', async () => {
  const point = {
    id: '1_a',
    timestamp: '2026-01-02T09:05:00.000Z',
    query: 'old',
    replaceWith: 'foo',
    label: 'Mine',
  };
  // Undoing `foo` to `old` in `a.txt` gives just its backup. For `b.txt` the replacement would
  // have left `foo words`, but the file holds `foo`, so it counts as changed since.
  const backups = [
    { filePath: at('a.txt'), originalContent: 'old\nbar\n' },
    { filePath: at('b.txt'), originalContent: 'old words\n' },
  ];
  const elsewhere = { ...point, id: '2_b', backups: [{ filePath: '/other/c.txt', originalContent: 'c' }] };
  localStorage.setItem(
    'kuv_ide_replace_restore_points',
    JSON.stringify([{ ...point, changedFiles: 2, changedMatches: 2, backups }, elsewhere]),
  );
  // Opened a second time, as the window from `beforeEach` started before the storage was filled.
  await openWindow();
  await expect.poll(() => page.restorePoints.peek().map(({ label }) => label)).toEqual(['Mine']);
  await page.restorePoint(page.restorePoints.peek()[0]!);
  // somebody has worked on the second one since
  expect(asked.splice(0)).toEqual([expect.stringMatching(/^b\.txt has been changed/)]);
  expect([read('a.txt'), read('b.txt')]).toEqual(['old\nbar\n', 'old words\n']);
  // Only the point that was used leaves the storage; that of the other folder stays as it was.
  expect(JSON.parse(localStorage.getItem('kuv_ide_replace_restore_points')!)).toEqual([elsewhere]);
});

test.each([
  ['foo', 'Refactor - foo - 09:05'],
  [' '.repeat(3), 'Refactor - replace - 09:05'],
  ['x'.repeat(40), `Refactor - ${'x'.repeat(36)}... - 09:05`],
])('%j is labelled %j', (query, label) => {
  // Built from local time, so that the label reads 09:05 in whatever time zone the test runs.
  const time = new Date(2026, 0, 2, 9, 5).toISOString();
  expect(page.generateDefaultRestoreLabel(query, time)).toBe(label);
});
