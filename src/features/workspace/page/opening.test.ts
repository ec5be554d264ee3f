import { join } from 'node:path';
import { test, vi } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';

test('a window that one has left says why its files are closed, and how they come back', async () => {
  const { page, desktopIDE, home, close } = await openWorkbench({
    files: { 'one/1.txt': '', 'two/2.txt': '' },
  });
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'one') });
  await page.getByRole('treeitem', { name: '1.txt' }).waitFor();
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'two') });
  await page.getByText('"Open Recent" leads back to one.').waitFor();
  close();
});
