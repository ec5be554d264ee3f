/*
 * Drives the real app through two windows of one browser context and checks that they share one
 * open folder. Both tests open a folder in the first window, get a second one by keyboard, and
 * switch folders from there, then look at the first window for the effect. The second test also
 * starts a program and an agent beforehand, since the question it checks names both. Each test
 * starts its own app and closes it as its last step.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { stream } from '../dev/platform/answers.ts';
import { startPlatform } from '../dev/platform/platform.ts';
import { startApp } from './app.ts';
import { eventually } from './eventually.ts';

async function openSecond(first: Page): Promise<Page> {
  await first.keyboard.press('Control+Shift+N');
  // The address is checked too, because a page can be listed before it has gone to its address.
  // Until then this finds nothing and `eventually` has to look again.
  const isOther = (page: Page) => page !== first && page.url().includes('?window=');
  return eventually(() => first.context().pages().find(isOther), 'another window');
}

test('a new window shows the open folder, and both follow when another is opened', async () => {
  const app = await startApp({ window: true, files: { 'one/1.txt': '', 'two/2.txt': '' } });
  const first = app.page;
  await first.getByRole('button', { name: 'Open project' }).click();
  await first.getByRole('combobox', { name: 'Path' }).fill(join(app.home.folder, 'one'));
  await first.keyboard.press('Enter');
  await first.getByRole('treeitem', { name: '1.txt' }).waitFor();

  const second = await openSecond(first);
  // From its first moment on, before it knows its folder.
  await second.waitForFunction(() => 'earlyChords' in window);
  await second.keyboard.press('Control+p');
  await second.keyboard.type('1.t');
  // All three characters must arrive in order, even those typed before the box was there to take
  // them.
  await expect.poll(() => second.getByRole('combobox', { name: 'Quick open' }).inputValue()).toBe('1.t');
  await second.keyboard.press('Escape');
  await second.getByRole('treeitem', { name: '1.txt' }).waitFor();

  await second.keyboard.press('Control+Alt+O');
  await second.getByRole('combobox', { name: 'Path' }).fill(join(app.home.folder, 'two'));
  await second.keyboard.press('Enter');
  for (const page of [first, second]) await page.getByRole('treeitem', { name: '2.txt' }).waitFor();
  // Each folder holds one file, so a count of 2 would mean that 1.txt still stands beside 2.txt.
  await expect.poll(() => first.getByRole('treeitem').count()).toBe(1);
  await app.close();
});

test('who opens another folder is told first what that does to the work in another window', async () => {
  const platform = await startPlatform();
  // The interval keeps node from exiting, so serve.js is still running when the second window
  // asks.
  const app = await startApp({
    window: true,
    files: { 'one/serve.js': 'setInterval(() => {}, 1000);', 'two/2.txt': '' },
    env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' },
  });
  const first = app.page;
  const at = (name: string) => join(app.home.folder, name);
  await first.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), at('one'));
  await first.getByRole('treeitem', { name: 'serve.js' }).click();
  await first.getByRole('tab', { name: 'serve.js' }).waitFor();
  await first.keyboard.press('F5');
  await first.getByText('Running (node)').first().waitFor();
  // Set before the prompt is sent, so that the long pause holds the answer open and the agent is
  // still at work later on.
  platform.script('sorvik/ai-chat-stream', stream({ pause: 600_000 }));
  await first.getByRole('button', { name: 'Toggle AI panel' }).click();
  await first.getByLabel('Prompt', { exact: true }).fill('Add a cart');
  await first.keyboard.press('Enter');
  await first.getByRole('button', { name: 'Stop', exact: true }).first().waitFor();

  const second = await openSecond(first);
  await second.getByRole('treeitem', { name: 'serve.js' }).waitFor();
  // Ends with the question on screen and nothing decided, so the caller picks Cancel or Open.
  const openTwo = async () => {
    await second.keyboard.press('Control+Alt+O');
    await second.getByRole('combobox', { name: 'Path' }).fill(at('two'));
    await second.keyboard.press('Enter');
    await second.getByRole('heading', { name: 'Open another folder in all windows?' }).waitFor();
  };
  await openTwo();
  await second.getByText('The agent would stop its work on “Add a cart”.').waitFor();
  await second.getByText('serve.js would run on without its project.').waitFor();
  await second.getByRole('button', { name: 'Cancel' }).click();
  expect(await first.getByRole('tab', { name: 'serve.js' }).count()).toBe(1);
  await openTwo();
  // Without `exact`, any button with "open" in its name would match, and a click fails on more
  // than one match.
  await second.getByRole('button', { name: 'Open', exact: true }).click();
  await second.getByRole('treeitem', { name: '2.txt' }).waitFor();
  // Polled, as the first window follows in its own time.
  await expect.poll(() => first.getByRole('tab', { name: 'serve.js' }).count()).toBe(0);
  await app.close();
  await platform.close();
});
