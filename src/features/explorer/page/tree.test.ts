/** The real host follows the folder; each window shows what becomes of it. */
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

/**
 * Runs once in each window. The imports stand inside the function because the modules keep their
 * state in module-level signals, and the windows must differ: one can have folders open that
 * another has closed.
 */
const explorer = async () => {
  const modules = {
    ...(await import('./tree.ts')),
    ...(await import('../../editor/page/documents.ts')),
    ...(await import('../../editor/page/follow-disk.ts')),
    ...(await import('../../workspace/page/folder.ts')),
    names: await import('../../workspace/page/tree.ts'),
  };
  modules.followFolder();
  modules.installFollowDisk();
  return modules;
};

/**
 * Each file holds its own path as text, so a test can tell by the content which file it got. The
 * first window alone asks the host to open the folder; then every window adopts it, which sets off
 * the listing.
 */
async function openFolder(files: readonly string[], windows = 1) {
  const host = await openHost({ files: Object.fromEntries(files.map((path) => [`w/${path}`, path])) });
  const root = join(host.home.folder, 'w');
  const window = await host.openWindow(explorer);
  const open = [window];
  while (open.length < windows) open.push(await host.openWindow(explorer));
  await window.desktopIDE.openWorkspace({ folderPath: root });
  await Promise.all(open.map((window) => window.adoptFolder(root)));
  // Names only, in row order and without depth: "sheet 1 x" is two rows, not three.
  const shown = (one = window) => one.rows.rows.value.map(({ name }) => name).join(' ');
  return { root, open, window, shown, at: (path: string) => join(root, path) };
}
/**
 * News from the disk arrives at no fixed time, so the look is repeated until it matches. Without
 * `await` the test would go on before that.
 */
const soon = <T>(look: () => T) => expect.poll(look, { interval: 10 });

test('what other programs do shows in every window, and only their folders are told of', async () => {
  const { open, window, shown, at } = await openFolder(['src/a.ts', 'src/deep/er/b.ts', 'other/c', 'd'], 2);
  await soon(() => open.map((one) => shown(one)).join()).toBe('other src d,other src d');
  // The paths are toggled without waiting for their parents' rows: open folders are kept as a set
  // of paths, whether or not a row for them exists yet.
  for (const path of ['src', 'src/deep', 'src/deep/er', 'other']) window.toggleFolder(at(path));
  await soon(shown).toBe('other c src deep er b.ts a.ts d');

  const told: (readonly string[])[] = [];
  window.desktopIDE.onFilesChanged(({ listings }) => told.push(listings));
  writeFileSync(at('src/deep/er/new.ts'), '');
  await soon(shown).toBe('other c src deep er b.ts new.ts a.ts d');
  // Exactly one message with one folder: `src` and `src/deep` still hold the same entries, so they
  // are not named.
  expect(told).toEqual([[at('src/deep/er')]]);
  // Writing into `d` alters no listing; the renaming does. The second window opened no folder,
  // hence its shorter list of rows.
  writeFileSync(at('d'), 'written');
  renameSync(at('d'), at('e'));
  await soon(() => open.map((one) => shown(one)).join()).toBe(
    'other c src deep er b.ts new.ts a.ts e,other src e',
  );

  // a folder that comes back shows what is in it now
  rmSync(at('src/deep'), { recursive: true });
  await soon(shown).toBe('other c src a.ts e');
  // Deleting dropped the listings but left both paths in the set of open folders. When `src` is
  // listed again, `deep` and then `er` count as open but unknown, and are asked for level by
  // level.
  mkdirSync(at('src/deep/er'), { recursive: true });
  writeFileSync(at('src/deep/er/last'), '');
  await soon(shown).toBe('other c src deep er last a.ts e');
});

test('another folder has no current row yet: Enter would open a file that nobody chose', async () => {
  const { window, shown, at } = await openFolder(['sub/a', 'sub/b', 'x']);
  await soon(shown).toBe('sub x');
  // Row 1 is `x` here and would be `b` in the next folder, so an index carried over would point at
  // a file.
  window.rows.go(1);
  await window.adoptFolder(at('sub'));
  await soon(shown).toBe('a b');
  expect(window.rows.current.value).toBeUndefined();
});

test('a new file goes into the folder that was chosen last, also once that has another name', async () => {
  const { window, shown, at } = await openFolder(['sheet/a', 'x']);
  await soon(shown).toBe('sheet x');
  window.choose(window.rows.rows.value[0]!);
  window.rows.go(0);
  renameSync(at('sheet'), at('sheet 1'));
  await window.followRename(at('sheet'), at('sheet 1'));
  await soon(shown).toBe('sheet 1 x');
  // `chosenPlace` answers with the chosen folder only while the current row lies within it. The
  // row's key is its path, which the renaming has changed, so the row is made current anew.
  window.rows.go(0);
  expect(window.chosenPlace()).toBe('sheet 1/');
});

test('a folder that is deleted says so, and shows again when it is back', async () => {
  const { root, window, shown, at } = await openFolder(['a']);
  await soon(shown).toBe('a');
  rmSync(root, { recursive: true });
  await soon(() => window.treeProblem.value).toMatch(
    /^Unable to open folder tree\nThe folder "w" is no longer there\./,
  );
  // The root's listing is gone, but its path still counts as asked for, so news of it leads to
  // another listing; the first that succeeds clears the problem.
  mkdirSync(root);
  writeFileSync(at('b'), '');
  await soon(shown).toBe('b');
});

test('folders behind links open like others, and one that leads back to itself ends nothing', async () => {
  const { root, window, shown, at } = await openFolder(['a/b']);
  symlinkSync(root, at('loop'));
  symlinkSync(at('gone'), at('nowhere'));
  await soon(shown).toBe('a loop nowhere');
  window.toggleFolder(at('loop'));
  await soon(shown).toBe('a loop a loop nowhere nowhere');
  // `loop` and `loop/loop` are different paths to the same folder, each opened by itself. Rows go
  // down only through open paths, so the third `loop` stays closed and the recursion ends.
  window.toggleFolder(at('loop/loop'));
  await soon(shown).toBe('a loop a loop a loop nowhere nowhere nowhere');
});

test('a file that differs by a blank is another file', async () => {
  const { window, at } = await openFolder(['notes.txt', 'notes.txt ']);
  const files = [await window.openFileByPath(at('notes.txt')), await window.openFileByPath(at('notes.txt '))];
  expect(files.map((file) => file!.read())).toEqual(['notes.txt', 'notes.txt ']);
});

test('an open file shows what another program writes into it, unless something is typed there', async () => {
  const { window, at } = await openFolder(['a', 'b']);
  const a = (await window.openFileByPath(at('a')))!;
  writeFileSync(at('a'), 'theirs');
  await soon(() => a.read()).toBe('theirs');
  a.replace('mine');
  writeFileSync(at('a'), 'theirs again');
  writeFileSync(at('new'), '');
  // Polling for "mine" would pass at once, before any news of the disk could come; a round trip to
  // the host is awaited first.
  await window.names.refreshTree();
  expect(a.read()).toBe('mine');
});

test('the names of all files are asked for again only after one came or went', async () => {
  const { window, at } = await openFolder(['src/a', 'node_modules/x/index.js']);
  const { refreshTree, latestTree } = window.names;
  const names = async () => {
    await refreshTree();
    return latestTree.value.flatMap(({ name, children = [] }) => [
      name,
      ...children.map((node) => node.name),
    ]);
  };
  // Only one level of children is flattened, and `node_modules` comes without its `x`.
  expect(await names()).toEqual(['node_modules', 'src', 'a']);
  const before = latestTree.value;
  await refreshTree();
  // Compares identity, not content: an unchanged tree must remain the same array.
  expect(latestTree.value).toBe(before);
  writeFileSync(at('src/b'), '');
  await soon(names).toEqual(['node_modules', 'src', 'a', 'b']);
});
