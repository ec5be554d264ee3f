import { join } from 'node:path';
import { test, vi } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';

let read = () => {};
let isRead: Promise<void>;
const waitToRead = () => {
  isRead = new Promise((resolve) => (read = resolve));
};
vi.doMock('../../workspace/page/tree.ts', async (load) => {
  const tree = await load<typeof import('../../workspace/page/tree.ts')>();
  return { ...tree, refreshTree: () => isRead.then(tree.refreshTree) };
});

test('Enter opens the file also when it comes before the names of the folder are read, or those of another branch', async () => {
  waitToRead();
  const { page, desktopIDE, home, close } = await openWorkbench({ files: { 'shop/src/util.ts': '' } });
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'shop') });
  await page.getByRole('treeitem', { name: 'src' }).waitFor();
  const { runCommand } = await import('../../workbench/page/commands.ts');
  runCommand('quick-open');
  const field = page.getByRole('combobox', { name: 'Quick open' });
  await field.fill('util');
  await field.press('Enter');
  read();
  await page.getByRole('tab', { name: 'util.ts' }).waitFor();

  runCommand('quick-open');
  await field.fill('branch');
  await page.getByText('No files match your query').waitFor();
  waitToRead();
  const isHeard = new Promise((resolve) => desktopIDE.onFilesChanged(resolve));
  home.write('shop/src/branch.ts', '');
  await isHeard;
  await field.press('Enter');
  read();
  await page.getByRole('tab', { name: 'branch.ts' }).waitFor();
  close();
});
