/** The workbench on the platform's website: an ordinary browser tab, and no host anywhere. */
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';
import { startPlatform } from '../dev/platform/platform.ts';
import { BROWSER } from './app.ts';

test('a prompt is answered in an ordinary browser tab, and what is typed there stays', async () => {
  const platform = await startPlatform();
  // Chromium does not start its sandbox as root, as in many containers. Windows has no getuid,
  // hence the optional call.
  const browser = await chromium.launch({
    executablePath: BROWSER,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
  const page = await browser.newPage();
  await page.goto(platform.url);
  const prompt = page.getByRole('textbox', { name: 'Prompt' });

  await prompt.fill('create hello.html with a heading');
  await prompt.press('Enter');
  await page.getByRole('button', { name: 'Login' }).click();
  await page.getByRole('button', { name: 'Sign in' }).click();
  // The first Enter led to the login instead of an answer. The text must have outlived signing in,
  // so that a second Enter can send it.
  await expect.poll(() => prompt.inputValue()).toBe('create hello.html with a heading');
  await prompt.press('Enter');
  await page.getByText('Only the desktop app changes files, so nothing was written:').waitFor();
  await page.getByText('<h1>Hello</h1>').waitFor();
  // The request has to carry both the token header and the cookie of the account that has just
  // signed in.
  const [request] = platform.requests('sorvik/ai-chat-stream');
  expect(request!.headers).toMatchObject({ 'x-csrf-token': 'local', cookie: /platform_account=/ });

  await page.getByRole('button', { name: 'New untitled file' }).click();
  await page.locator('#editorArea .view-lines').click();
  await page.keyboard.type('an idea');
  // Nothing was saved by hand, yet both the typed text and the earlier answer must be there after
  // the reload.
  await page.reload();
  await page.locator('#editorArea').getByText('an idea').waitFor();
  await page.getByText('<h1>Hello</h1>').waitFor();

  await page.getByRole('menubar').getByText('File').click();
  await page.getByText('New Text File').waitFor();
  // A count does not wait, so the line above first makes sure that the menu is open. In a closed
  // menu the zeros would prove nothing.
  for (const name of ['Open Folder...', 'Save', 'Exit']) {
    expect(await page.getByText(name, { exact: true }).count()).toBe(0);
  }
  // The browser has these keys to itself, and closes the tab with one of them.
  expect(await page.getByRole('menuitem', { name: 'Close Editor' }).innerText()).toBe('Close Editor');
  await browser.close();
  await platform.close();
});
