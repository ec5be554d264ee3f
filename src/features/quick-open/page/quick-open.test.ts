import { join } from 'node:path';
import { test, vi } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';

let read = () => {};
const isRead = new Promise<void>((resolve) => {
  read = resolve;
});
vi.doMock('../../workspace/page/tree.ts', async (load) => {
  const tree = await load<typeof import('../../workspace/page/tree.ts')>();
  return { ...tree, refreshTree: () => isRead.then(tree.refreshTree) };
});

test('Enter opens the file also when it comes before the names of the folder are read', async () => {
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
  close();
});
