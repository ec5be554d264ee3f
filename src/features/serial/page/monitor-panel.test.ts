/*
 * Drives the serial monitor in a real page, with the virtual device in place of hardware. The
 * first test marks text in the log and follows it while more output arrives, then checks that
 * earlier output outlives a disconnect. The second follows the keyboard focus through opening the
 * tab, connecting and changing the rate. Both open a workspace and the panel tab first, and poll,
 * since output arrives some time after the click that causes it.
 */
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
  // Marks the first four characters of this line's own node, so the selection survives only if
  // later output leaves that very node in place.
  getSelection()!.setBaseAndExtent(line, 0, line, 4);
  await expect.poll(log).toContain('tick=1 ');
  expect(String(getSelection())).toBe('mode');

  await button('Disconnect').click();
  await expect.poll(log).toContain('[disconnected]');
  await button('Connect').click();
  await expect.poll(log).toMatch(/tick=1 [\s\S]*\[disconnected\]\n\[connected\]/);
});

test('who opens the monitor, connects or takes another rate goes on typing for the device', async () => {
  const { home, page, desktopIDE } = await openWorkbench({ files: { 'w/a.txt': '' } });
  await desktopIDE.openWorkspace({ folderPath: `${home.folder}/w` });
  await button('Toggle Terminal Panel').click();
  await page.getByRole('tab', { name: 'IoT Monitor' }).click();
  const isForDevice = () => document.activeElement!.matches('.serial-draft');
  await expect.poll(isForDevice).toBe(true);
  document.querySelector<HTMLElement>('.serial-port')!.focus();
  await button('Virtual device').click();
  await expect.poll(isForDevice).toBe(true);
  const log = () => document.querySelector('.serial-output')!.textContent;
  await expect.poll(log).toContain('@ 115200');

  const rate = document.querySelector<HTMLSelectElement>('[aria-label="Baud rate"]')!;
  rate.focus();
  rate.value = '9600';
  // A value set by script fires no event, so the change is sent by hand.
  rate.dispatchEvent(new Event('change', { bubbles: true }));
  await expect.poll(log).toContain('@ 9600');
  expect(isForDevice()).toBe(true);
});
