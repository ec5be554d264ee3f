/*
 * Puts a script named ssh first on the PATH, connects from the welcome screen and follows what is
 * typed into that terminal. The script echoes its arguments and then becomes cat, so the terminal
 * shows both what the application passed on and what arrived at the other end.
 */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './app.ts';
import { makeHome } from './home.ts';

test('from the welcome screen one gets to another machine, and stays there when a folder opens', async () => {
  const home = makeHome({ 'shop/a.txt': '' });
  chmodSync(home.write('bin/ssh', '#!/bin/sh\necho "reached $*"\nexec cat\n'), 0o755);
  const env = { SHELL: '/bin/sh', PS1: '$ ', PATH: `${join(home.folder, 'bin')}:${process.env.PATH}` };
  const app = await startApp({ home, env });
  const { page } = app;
  await page.getByRole('button', { name: 'Connect via SSH' }).click();
  const question = page.getByRole('dialog', { name: 'Connect via SSH' });
  const connect = question.getByRole('button', { name: 'Connect' });
  await page.keyboard.type('ada@example.org; touch x');
  await question.getByText('";" cannot be used here').waitFor();
  await expect.poll(() => connect.isDisabled()).toBe(true);
  await question.getByRole('textbox').fill('ada@example.org -p 2222');
  await page.keyboard.press('Enter');
  // Typed without waiting for the terminal. These keys have to be held until it can take them, and
  // then stand before the later ones: "at once, hello".
  await page.keyboard.type('at once');

  const shown = async () => (await page.locator('.terminal-screen:visible .xterm-rows').innerText()).trim();
  await expect.poll(shown).toContain('reached ada@example.org -p 2222');
  await page.keyboard.type(', hello\n');
  await expect.poll(shown).toMatch(/^at once, hello$/m);
  await page.evaluate(
    (folderPath) => window.desktopIDE.openWorkspace({ folderPath }),
    join(home.folder, 'shop'),
  );
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  await expect.poll(shown).toMatch(/hello$/);
  await app.close();
  home.remove();
});
