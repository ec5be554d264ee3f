/*
 * Runs commands by their ids against a workbench with real files in a temporary-style home folder,
 * and checks which document or field each one reaches. A test opens the workbench, then the folder
 * `shop`, and only after that imports the page's modules, whose signals tell what is open, shown
 * and unsaved. Most of the checks turn on a choice between two candidates: the view's file or the
 * editor's, the left half or the right. The texts typed and the names differ so that a command
 * which took the wrong one shows in the result.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { signal } from '@preact/signals';
import { expect, test } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';
import { workspaceChannels } from '../../workspace/channels.ts';

test('Find and Replace go through all files where none is open', async () => {
  const app = await openWorkbench({ files: { 'shop/a.txt': '' } });
  await app.desktopIDE.openWorkspace({ folderPath: join(app.home.folder, 'shop') });
  await app.page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  const { runCommand } = await import('../../workbench/page/commands.ts');
  await runCommand('editor-find');
  // The keyboard may arrive after the command has settled, so the focus is polled instead of read
  // once.
  await expect.poll(() => document.activeElement?.id).toBe('projectSearchInput');
  const { searchText } = await import('../../search/page/search.ts');
  searchText.value = 'kettle';
  await runCommand('editor-replace');
  await expect.poll(() => document.activeElement?.id).toBe('projectReplaceInput');
  app.close();
});

test('what is saved is the file in view, also where a look at its changes stands over another one', async () => {
  const app = await openWorkbench({ files: { 'shop/a.txt': '', 'shop/b.txt': '', 'shop/c.txt': '' } });
  const folderPath = join(app.home.folder, 'shop');
  await app.desktopIDE.openWorkspace({ folderPath });
  const { runCommand } = await import('../../workbench/page/commands.ts');
  const { addDocumentView } = await import('../../workbench/page/places.ts');
  const { documents, openFileByPath } = await import('./documents.ts');
  // Both get unsaved text, and b.txt, opened last, is the one a save would take if it went by the
  // editor alone.
  for (const name of ['a.txt', 'b.txt']) (await openFileByPath(join(folderPath, name)))!.replace('typed');
  const file = signal(join(folderPath, 'a.txt'));
  // The file is a signal, so the test can point the open view at another one later without adding
  // it again.
  const view = { isOpen: signal(true), file, view: () => null, showText() {} };
  addDocumentView({ id: 'look', label: 'A look', order: 1, ...view });
  // A clean document gives an empty list, which flatMap drops: only names with unsaved text
  // remain.
  const unsaved = () => documents.peek().flatMap(({ name, isDirty }) => (isDirty ? name : []));
  await runCommand('save');
  expect(unsaved()).toEqual(['b.txt']);
  // This one is not open.
  file.value = join(folderPath, 'c.txt');
  // With the view at a file that has no document, the save goes to the one in the editor: b.txt,
  // the last unsaved one.
  await runCommand('save');
  expect(unsaved()).toEqual([]);
  app.close();
});

test('in a split, what is reverted, begun or saved under another name is the file of the half in which one works', async () => {
  const app = await openWorkbench({ files: { 'shop/left.txt': '', 'shop/right.txt': '' } });
  const folderPath = join(app.home.folder, 'shop');
  await app.desktopIDE.openWorkspace({ folderPath });
  const { runCommand } = await import('../../workbench/page/commands.ts');
  const page = await import('./documents.ts');
  const left = (await page.openFileByPath(join(folderPath, 'left.txt')))!;
  page.setSplitMode(true);
  const right = (await page.openFileByPath(join(folderPath, 'right.txt'), 'secondary'))!;
  page.workIn('secondary');
  for (const document of [left, right]) document.replace(`typed into ${document.name}`);
  // Answers in place of the file dialog, so that save-as gets its path without a person.
  app.bridge.handle(workspaceChannels.pickSaveFile, () => ({ filePath: join(folderPath, 'copy.txt') }));
  await runCommand('save-as');
  expect(page.splitDocument.peek()?.read()).toBe('typed into right.txt');
  expect(page.splitDocument.peek()?.name).toBe('copy.txt');
  expect(page.activeDocument.peek()).toBe(left);
  // The right half holds copy.txt since save-as. Without right.txt back in it, the revert would
  // have another target.
  page.openTabInPane(right, 'secondary');
  await runCommand('revert-file');
  // On disk right.txt is still empty, hence ''; the left text has to survive, as its half is not
  // the one worked in.
  expect([left, right].map((document) => document.read())).toEqual(['typed into left.txt', '']);
  await runCommand('new-text-file');
  expect([page.activeDocument.peek(), page.splitDocument.peek()?.name]).toEqual([left, 'Untitled-1']);
  app.close();
});

test('what is saved under another name stays out of the file it came from, whatever is saved next', async () => {
  const app = await openWorkbench({ files: { 'shop/page.html': 'as it was' } });
  const folderPath = join(app.home.folder, 'shop');
  await app.desktopIDE.openWorkspace({ folderPath });
  const { runCommand } = await import('../../workbench/page/commands.ts');
  const { openFileByPath } = await import('./documents.ts');
  const { saveForProgram } = await import('./saving.ts');
  (await openFileByPath(join(folderPath, 'page.html')))!.replace('another one');
  app.bridge.handle(workspaceChannels.pickSaveFile, () => ({ filePath: join(folderPath, 'new.html') }));
  await runCommand('save-as');
  // Saving all that is unsaved in the folder is the real trial: had page.html kept the typed text
  // as its own change, this would write it to disk.
  expect(await saveForProgram(folderPath)).toBe(true);
  const read = (name: string) => readFileSync(join(folderPath, name), 'utf8');
  expect(['page.html', 'new.html'].map(read)).toEqual(['as it was', 'another one']);
  app.close();
});

test('in a split, a line shows in the half that has its file, and what stands in the left one stays', async () => {
  const app = await openWorkbench({
    files: { 'shop/left.txt': '', 'shop/right.txt': '', 'shop/new.txt': '' },
  });
  const folderPath = join(app.home.folder, 'shop');
  await app.desktopIDE.openWorkspace({ folderPath });
  const page = await import('./documents.ts');
  const { onUncovered } = await import('./events.ts');
  const { revealLine } = await import('./go-to.ts');
  const { freeFromNow, showUnasked } = await import('./hands.ts');
  const show = (name: string, pane?: 'secondary') => page.openFileByPath(join(folderPath, name), pane);
  const shown = () => [page.activeDocument.peek()?.name, page.splitDocument.peek()?.name];
  await show('left.txt');
  page.setSplitMode(true);
  let count = 0;
  // Counting starts once left.txt is shown, so its own opening is left out.
  onUncovered(() => count++);
  const right = (await show('right.txt', 'secondary'))!;
  void revealLine(right.path, 1);
  expect(await showUnasked(right.path, freeFromNow())).toBe(right);
  page.workIn('secondary');
  void revealLine(join(folderPath, 'new.txt'), 1);
  // The reveal is not awaited, so both halves are polled until new.txt has taken the place of
  // right.txt.
  await expect.poll(shown).toEqual(['left.txt', 'new.txt']);
  expect(count).toBe(0);
  app.close();
});
