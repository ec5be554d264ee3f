/*
 * Drives the explorer in a running workbench and checks dialogs, tabs and the real files on disk.
 * The first tests cover deleting through links, copying unsaved text, and where the tree stands
 * after renaming or typing. The later ones share a helper that holds back the host's answer to a
 * rename, so that keys can be pressed in between. Each test opens its own workbench and closes it
 * at the end.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { button, openWorkbench, says } from '../../../../test/workbench.ts';
import { fileChannels } from '../../workspace/channels.ts';

// A remembered OK must not answer for a file that lies outside the project, nor for the Delete
// key. Plain deletions may go by it.
test("one's own file behind a link that came with a project is deleted only by who knows where it lies", async () => {
  const app = await openWorkbench({ files: { 'Pictures/ada.txt': 'Ada' } });
  const project = await app.openProject('gift', { 'notes.txt': '', 'README.md': '' });
  const own = join(app.home.folder, 'Pictures/ada.txt');
  symlinkSync('../Pictures', join(project, 'photos'));
  const { deleteEntryFlow } = await import('./flows.tsx');
  const remove = (name: string) => deleteEntryFlow({ name, fullPath: join(project, name) });

  // Whoever wants to hear no more questions means their project.
  const first = remove('notes.txt');
  await says('Delete "notes.txt"? This cannot be undone.');
  await app.page.getByRole('checkbox', { name: 'Remember my choice' }).click();
  await button('OK').click();
  await first;
  const second = remove('photos/ada.txt');
  // findOriginal reports a place elsewhere, so the flow passes an empty key and the remembered OK
  // does not count.
  await says(`a link leads to ${own}.`);
  await button('Cancel').click();
  await second;
  expect(existsSync(own)).toBe(true);
  // The link itself is the project's.
  await remove('photos');
  // No question is awaited here: the remembered OK answers for the link. existsSync follows links,
  // but as the target still exists, false for "photos" means that the link itself is gone.
  expect([existsSync(join(project, 'photos')), existsSync(own)]).toEqual([false, true]);
  // The file is on show, and the key was meant for its text.
  await app.page.getByText('README.md').first().click();
  // Pressed in the tree, Delete comes with isByKey, so the dialog appears despite the remembered
  // OK.
  await app.page.getByRole('tree').press('Delete');
  await says('Delete "README.md"? This cannot be undone.');
  await button('Cancel').click();

  // A remembered Cancel also answers without a dialog, and the status line has to say so, or the
  // deletion would seem to do nothing.
  localStorage.setItem('kuv_ide_dialog_suppress_explorer_delete_confirm', 'cancel');
  await remove('README.md');
  await says('Delete item: “Cancel” is remembered.');
  app.close();
});

test('a copy has what one sees, also what nobody has saved, and the original stays as it is', async () => {
  const app = await openWorkbench();
  const project = await app.openProject('essay', { 'notes/a.txt': 'Once', 'notes/b.txt': '' });
  const { openFileByPath, textOf } = await import('../../editor/page/documents.ts');
  const document = (await openFileByPath(join(project, 'notes/a.txt')))!;
  document.replace('Once upon a time');
  // Reading a pipe that nobody writes to would wait without end. The copy is expected to hold the
  // two text files and leave the pipe out.
  execFileSync('mkfifo', [join(project, 'notes/pipe')]);
  // Calls the host directly, past hold and paste, so the unsaved document is not saved first and
  // the disk keeps "Once".
  await app.desktopIDE.copyEntry({ targetPath: join(project, 'notes') });
  await app.desktopIDE.pasteEntry({ parentPath: project });
  expect(readdirSync(join(project, 'notes copy'))).toEqual(['a.txt', 'b.txt']);

  const { runCommand } = await import('../../workbench/page/commands.ts');
  await runCommand('duplicate-workspace');
  await expect.poll(() => textOf(join(`${project}-copy`, 'notes/a.txt'))).toBe('Once upon a time');
  expect(readFileSync(join(project, 'notes/a.txt'), 'utf8')).toBe('Once');
  await app.desktopIDE.openWorkspace({ folderPath: project });
  // The unsaved text has to survive in both places: in the duplicate, and in the original once
  // that is opened again.
  await expect.poll(() => textOf(join(project, 'notes/a.txt'))).toBe('Once upon a time');
  app.close();
});

test('who has renamed a folder goes on with it, not with the file in front that lies there', async () => {
  const { page, openProject, close } = await openWorkbench();
  await openProject('greenhouse', { 'node/config.h': '', 'node/node.ino': '' });
  const tree = page.getByRole('tree');
  await page.getByText('node').first().click();
  await page.getByText('node.ino').click();
  await page.getByRole('tab', { name: 'node.ino' }).waitFor();
  // From the file's row ArrowLeft goes to its folder, while node.ino remains the document in
  // front. That is the case at stake: after the rename the tree must stay at the folder.
  await tree.press('ArrowLeft');
  const name = page.getByLabel('Enter a new name.');
  await tree.press('F2');
  await name.fill('node_v4');
  await button('Rename').click();
  await says('Renamed');
  await tree.press('F2');
  expect(await name.inputValue()).toBe('node_v4');
  close();
});

test('letters after another key begin another name, and where none begins so no key moves a file', async () => {
  const { page, openProject, close } = await openWorkbench();
  await openProject('kit', { 'api.ts': '', 'hooks/a.ts': '', 'utils/b.ts': '' });
  const tree = page.getByRole('tree');
  const type = async (...keys: string[]) => {
    for (const key of keys) await tree.press(key);
  };
  const name = page.getByLabel('Enter a new name.');
  await page.getByText('api.ts').first().waitFor();
  // Home ends the name "api", so "ut" is searched by itself. Without that the text would be
  // "apiut", which no row begins with, and F2 would be refused.
  await type(...'api', 'Home', ...'ut', 'F2');
  expect(await name.inputValue()).toBe('utils');
  await button('Cancel').click();
  await type('Home', ...'zz', 'F2');
  await says('No name begins with "zz"');
  // Who has been elsewhere since has no such name in mind.
  await page.getByLabel('Prompt').evaluate((prompt) => prompt.focus());
  // An element that already has the focus gets no new focus event, hence the detour by the prompt.
  // The tree's onFocus then clears the lost state, and F2 acts on the row where Home had left it.
  await tree.evaluate((element) => element.focus());
  await type('F2');
  expect(await name.inputValue()).toBe('hooks');
  close();
});

/** `a.md` has become `z.md`, and the host has yet to say so. */
async function renameSlowly() {
  const { page, bridge, openProject, close } = await openWorkbench();
  const folder = await openProject('pages', { 'a.md': '', 'b.md': '' });
  await page.getByText('b.md').waitFor();
  // The promise runs its function at once, so the resolving version has replaced this empty one
  // before the helper returns it.
  let answer = (_isDone = true) => {};
  const isDue = new Promise<boolean>((resolve) => (answer = (isDone = true) => resolve(isDone)));
  // The file is renamed on disk first and the answer waits for answer(). With answer(false) the
  // old name is put back and the host fails.
  bridge.handle(fileChannels.renameEntry, async ({ targetPath, newName }) => {
    const fullPath = join(folder, newName);
    renameSync(targetPath, fullPath);
    if (await isDue) return { fullPath };
    renameSync(fullPath, targetPath);
    throw new Error('The disk is full.');
  });

  const tree = page.getByRole('tree');
  const name = page.getByLabel('Enter a new name.');
  await tree.press('Home');
  await tree.press('F2');
  await name.fill('z.md');
  await button('Rename').click();
  // Once z.md exists the handler has been reached, so the tests go on while the rename is still
  // pending.
  await expect.poll(() => existsSync(join(folder, 'z.md'))).toBe(true);
  return { page, bridge, folder, tree, name, answer, close };
}

// The person has moved on before the answer arrives, so the tree must not jump back to the renamed
// file: F2 asks about b.md.
test('who gives new names to many files is at the next one before the host is done', async () => {
  const { tree, name, answer, close } = await renameSlowly();
  await tree.press('ArrowDown');
  answer();
  await says('Renamed');
  await tree.press('F2');
  expect(await name.inputValue()).toBe('b.md');
  close();
});

// Enter comes while the path is still under way. The tab waits for the promise from nextPathOf and
// so opens z.md instead of the path that is gone.
test('who opens a file right after its renaming gets it under its new name', async () => {
  const { page, tree, answer, close } = await renameSlowly();
  await tree.press('Enter');
  answer();
  await page.getByRole('tab', { name: 'z.md' }).waitFor();
  close();
});

test('and also while the tree still shows the old one', async () => {
  const { page, bridge, folder, tree, answer, close } = await renameSlowly();
  let list = () => {};
  bridge.handle(fileChannels.listFolder, async () => {
    await new Promise<void>((resolve) => (list = resolve));
    return { entries: [{ name: 'z.md', fullPath: join(folder, 'z.md'), isDirectory: false }] };
  });
  answer();
  // A promise's resolve function takes one parameter and the empty placeholder none, so a length
  // of 1 shows that the new listing has been asked for and is waiting.
  await expect.poll(() => list.length).toBe(1);
  await page.getByRole('treeitem', { name: 'a.md' }).waitFor();
  // The row still has the old path, but moveEntry forgets the new one only after followRename has
  // finished, so the lookup still leads to z.md.
  await tree.press('Enter');
  await page.getByRole('tab', { name: 'z.md' }).waitFor();
  list();
  close();
});

// When the rename fails, the waiting path falls back to the old one, and the Enter pressed
// meanwhile opens a.md.
test('a file that could not be renamed opens as before', async () => {
  const { page, tree, answer, close } = await renameSlowly();
  await tree.press('Enter');
  answer(false);
  await page.getByRole('tab', { name: 'a.md' }).waitFor();
  close();
});
