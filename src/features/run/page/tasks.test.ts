import { expect, test } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';

test('the line for a command has the keyboard once somebody asks for the tasks, and never by itself', async () => {
  const { page, openProject } = await openWorkbench();
  await openProject('shop', { 'a.txt': '' });
  const { runCommand } = await import('../../workbench/page/commands.ts');
  const command = page.getByRole('textbox', { name: 'Command', exact: true });
  const isThere = () => command.evaluate((field) => field === document.activeElement);
  runCommand('open-tasks-panel');
  await expect.poll(isThere).toBe(true);
  runCommand('close-folder');
  await expect.poll(command.count).toBe(0);
  await openProject('garden', { 'b.txt': '' });
  expect(await isThere()).toBe(false);
});
