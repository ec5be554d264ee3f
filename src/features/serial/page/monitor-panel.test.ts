import { expect, test } from 'vitest';
import { button, openWorkbench } from '../../../../test/workbench.ts';

test('while the device talks on, what is marked stays marked; what it has said stays when it is connected again', async () => {
  const { home, page, desktopIDE } = await openWorkbench({ files: { 'w/a.txt': '' } });
  await desktopIDE.openWorkspace({ folderPath: `${home.folder}/w` });
  await button('Toggle Terminal Panel').click();
  await page.getByRole('tab', { name: 'IoT Monitor' }).click();
  await button('Virtual device').click();
  const log = () => document.querySelector('.serial-output')!.textContent;
  await expect.poll(log).toContain('clock div');
  const lines = document.querySelector('.serial-lines')!;
  const line = [...lines.childNodes].find(({ textContent }) => textContent!.includes('clock div'))!;
  getSelection()!.setBaseAndExtent(line, 0, line, 4);
  await expect.poll(log).toContain('tick=1 ');
  expect(String(getSelection())).toBe('mode');

  await button('Disconnect').click();
  await expect.poll(log).toContain('[disconnected]');
  await button('Connect').click();
  await expect.poll(log).toMatch(/tick=1 [\s\S]*\[disconnected\]\n\[connected\]/);
});
