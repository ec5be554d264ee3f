import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';

test('Find looks through all files where none is open', async () => {
  const app = await openWorkbench({ files: { 'shop/a.txt': '' } });
  await app.desktopIDE.openWorkspace({ folderPath: join(app.home.folder, 'shop') });
  await app.page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  const { runCommand } = await import('../../workbench/page/commands.ts');
  await runCommand('editor-find');
  await expect.poll(() => document.activeElement?.id).toBe('projectSearchInput');
  app.close();
});
