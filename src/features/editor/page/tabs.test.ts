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
  expect(tabs).toEqual(['index.ts, core', 'index.ts, cart', 'index.ts, lib', 'cart.ts']);

  // side by side, too
  setSplitMode(true);
  openTabInPane(documents.peek()[0]!, 'secondary');
  const names = () =>
    [...document.querySelectorAll('.pane-name > :last-child')].map((name) => name.textContent);
  await expect.poll(names).toEqual(['cart.ts', 'core']);
  app.close();
});
