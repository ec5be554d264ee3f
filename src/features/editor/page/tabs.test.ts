/*
 * Opens a workbench on real files and reads the tab strip from the page. One test is about how
 * files of one name are labelled, in the strip and in split panes; the other about how a project's
 * tabs return when its folder is opened again, while some of its files are still being read.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';

test('tabs of the same name tell their files apart, however deep these lie', async () => {
  const paths = ['core/src/index.ts', 'cart/src/index.ts', 'cart/lib/index.ts', 'cart/src/cart.ts'];
  const app = await openWorkbench({ files: Object.fromEntries(paths.map((path) => [`shop/${path}`, ''])) });
  const folderPath = join(app.home.folder, 'shop');
  await app.desktopIDE.openWorkspace({ folderPath });
  await app.page.getByRole('treeitem', { name: 'core' }).waitFor();
  const { documents, openFileByPath, openTabInPane, setSplitMode } = await import('./documents.ts');
  for (const path of paths) await openFileByPath(join(folderPath, path));
  await app.page.getByRole('tab', { name: 'cart.ts' }).waitFor();
  const tabs = [...document.querySelectorAll('.editor-tab')].map((tab) => tab.getAttribute('aria-label'));
  // `src` is the same in the first two, so the folder above it tells them apart; `cart.ts` has no
  // twin and gets no folder.
  expect(tabs).toEqual(['index.ts, core', 'index.ts, cart', 'index.ts, lib', 'cart.ts']);

  // side by side, too
  setSplitMode(true);
  openTabInPane(documents.peek()[0]!, 'secondary');
  const names = () =>
    [...document.querySelectorAll('.pane-name > :last-child')].map((name) => name.textContent);
  // The last child is the folder where there is one, else the name itself.
  await expect.poll(names).toEqual(['cart.ts', 'core']);
  app.close();
});

test('tabs that come back stand in their place from the first, and one that is pressed need not wait', async () => {
  const names = ['a.txt', 'b.txt', 'c.txt', 'gone.txt', 'd.txt'];
  const app = await openWorkbench();
  const { openFileByPath, tabsOnShow } = await import('./documents.ts');
  const shop = await app.openProject('shop', Object.fromEntries(names.map((name) => [name, name])));
  // `b.txt` is opened once more at the end, so it is the active one to come back to.
  for (const name of [...names, 'b.txt']) await openFileByPath(join(shop, name));
  await app.openProject('other', { 'x.txt': '' });
  rmSync(join(shop, 'gone.txt'));

  const texts = () => [...document.querySelectorAll('.editor-tab')].map((tab) => tab.textContent!.slice(-5));
  const chosen = () => document.querySelector('.editor-tab[aria-selected="true"]')?.textContent ?? '';
  let reads = 0;
  let goOn = () => {};
  const isDue = new Promise<void>((resolve) => (goOn = resolve));
  app.onAsked((channel) => {
    // The first read goes through and the second waits for `goOn`, so that the strip can be
    // checked while tabs are still coming.
    if (channel === 'ide:read-file' && ++reads === 2) return isDue;
  });
  await app.desktopIDE.openWorkspace({ folderPath: shop });
  await expect.poll(chosen).toContain('b.txt');
  expect(texts()).toEqual(names.map((name) => name.slice(-5)));
  const last = [...document.querySelectorAll('.editor-tab')].at(-1)!;
  // A tab that is still coming listens for mousedown; a click would do nothing.
  last.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  await expect.poll(chosen).toContain('d.txt');
  expect(texts()).toEqual(names.map((name) => name.slice(-5)));
  const third = document.querySelectorAll('.editor-tab')[2]!.querySelector('.tab-close')!;
  third.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  goOn();
  await expect.poll(() => tabsOnShow.peek().every((tab) => typeof tab !== 'string')).toBe(true);
  // `c.txt` was closed before it came and `gone.txt` has no file any more; the others keep their
  // order.
  expect(texts()).toEqual(['a.txt', 'b.txt', 'd.txt']);
  app.close();
});
