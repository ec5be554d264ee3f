/** What somebody opens or pastes may come from a stranger: nothing of it runs that was out of view. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './app.ts';

/**
 * Long enough to push what follows out of view; the last question in the test counts the same 1500
 * spaces.
 */
const FAR = ' '.repeat(1_500);

test('neither a line of a file nor one that is pasted hides what runs', async () => {
  const app = await startApp({
    files: { 'shop/config.js': `const isDark = true;${FAR}start();\n` },
    env: { SHELL: '/bin/bash' },
  });
  const { page } = app;
  const shop = join(app.home.folder, 'shop');
  // Goes through the real clipboard and key, so the permissions must be granted before the first
  // call and the target must have the keyboard.
  const paste = async (text: string) => {
    await page.evaluate((copied) => navigator.clipboard.writeText(copied), text);
    await page.keyboard.press('Control+v');
  };
  const question = page.getByRole('dialog');
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), shop);
  await page.getByText('config.js').first().click();
  await page.locator('.monaco-editor .far-text').first().waitFor();

  await page.getByRole('button', { name: 'Tasks', exact: true }).click();
  const command = page.getByRole('textbox', { name: 'Command', exact: true });
  await command.click();
  await paste(`touch a;${FAR}NODE_ENV=production npm run test -- --silent`);
  // The 1,500 spaces have shrunk to one, so the second command stands right beside the first.
  await expect.poll(() => command.inputValue()).toBe('touch a; NODE_ENV=production npm run test -- --silent');
  // Equal scroll and client sizes mean that no part of the value lies outside the visible field.
  expect(await command.evaluate((field) => [field.scrollWidth, field.scrollHeight])).toEqual(
    await command.evaluate((field) => [field.clientWidth, field.clientHeight]),
  );

  // A shell that takes each line as it comes, where the output of programs shows.
  await command.fill('sh');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+`');
  await page.getByRole('tab', { name: 'Output' }).click();
  const output = page.locator('.output .xterm-rows');
  // Waits for the shell's prompt, since a paste before that would not meet a shell that is ready.
  await expect.poll(() => output.innerText()).toMatch(/[$#]\s*$/);
  await page.locator('.output .xterm-screen').click();
  // Each line break would make the shell run the line before it at once, so the question has to
  // come before anything is handed over.
  await paste('touch b\ntouch c\n');
  await question.getByText('touch b').waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();

  await page.getByRole('tab', { name: 'Terminal' }).click();
  const terminal = page.locator('.terminal-screen:visible .xterm-rows');
  await expect.poll(() => terminal.innerText()).toMatch(/[$#]\s*$/);
  await page.locator('.terminal-screen:visible .xterm-screen').click();
  await paste(`touch d;${FAR}npm run test`);
  await question.getByText('1500 spaces').waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();
  // The first command was replaced by `sh` before Enter and the other pastes were cancelled, so no
  // `touch` may have left a file.
  for (const name of ['a', 'b', 'c', 'd']) expect(existsSync(join(shop, name))).toBe(false);
  await app.close();
});
