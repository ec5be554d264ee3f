/*
 * Drives the settings dialog through real keys, clicks and typed text, and checks the result in
 * the page, in the stored JSON file or in what the page's own bridge returns. Each test starts an
 * application of its own and closes it at the end. Values are read back by polling where the page
 * takes them over in its own time, while the file is read directly once the dialog is gone, so a
 * save has to be complete before the dialog closes.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from './app.ts';
import { eventually } from './eventually.ts';
import { makeHome } from './home.ts';

const openSettings = (page: Page) => page.keyboard.press('Control+,');
const look = (page: Page) => page.evaluate(() => document.documentElement.dataset.theme);

test('what is set in one window holds in the next, and after a restart', async () => {
  // No step here touches the preview width. Finding 300 again after a save shows that settings
  // outside the dialog's changes are kept.
  const home = makeHome({ 'config/Quorvia/ide-settings.json': '{ "livePreview": { "width": 300 } }' });
  const app = await startApp({ home, window: true });
  await openSettings(app.page);
  await app.page.getByRole('searchbox', { name: 'Search settings' }).fill('theme');
  await app.page.getByLabel('Theme').selectOption('Light');
  // 40 is more than the application takes: the file holds 24 further down.
  await app.page.getByLabel('Editor font size').fill('40');
  // With unsaved changes Escape brings a question instead of closing. Enter then takes its default
  // answer, which saves, as the stored values show.
  await app.page.keyboard.press('Escape');
  await app.page.getByRole('heading', { name: 'Unsaved changes' }).waitFor();
  await app.page.keyboard.press('Enter');
  await app.page.getByRole('dialog').waitFor({ state: 'hidden' });
  await expect.poll(() => look(app.page)).toBe('light');
  const stored = JSON.parse(readFileSync(join(home.userData, 'ide-settings.json'), 'utf8'));
  expect(stored).toMatchObject({ editorPreferences: { fontSize: 24 }, livePreview: { width: 300 } });

  await app.page.keyboard.press('Control+Shift+N');
  const pages = () => app.page.context().pages();
  const isNext = (page: Page) => page !== app.page && page.url().includes('?window=');
  const next = await eventually(() => pages().find(isNext), 'another window');
  await expect.poll(() => look(next)).toBe('light');

  // Neither undoes what the other has saved.
  await next.locator('.workbench').waitFor();
  await openSettings(next);
  await next.getByRole('tab', { name: 'Appearance' }).click();
  await next.getByLabel('Tab size').click();
  await next.keyboard.type('4');
  // The pointer rests on the focused field while the wheel turns. The 4 that is stored in the end
  // shows that scrolling did not alter the number.
  await next.getByLabel('Tab size').hover();
  await next.mouse.wheel(0, 200);
  await next.getByRole('button', { name: 'Save' }).click();
  await next.getByRole('dialog').waitFor({ state: 'hidden' });
  // This window saves without having changed anything since the other one stored its tab size.
  // Were it to write back what it knew from before, the 4 would be lost.
  await openSettings(app.page);
  await app.page.getByRole('button', { name: 'Save' }).click();
  await app.page.getByRole('dialog').waitFor({ state: 'hidden' });
  expect(JSON.parse(readFileSync(join(home.userData, 'ide-settings.json'), 'utf8'))).toMatchObject({
    editorPreferences: { fontSize: 24, tabSize: 4 },
  });
  await app.close();

  // The same home with a new process: the theme can come only from what was stored.
  const again = await startApp({ home });
  await expect.poll(() => look(again.page)).toBe('light');
  await again.close();
  home.remove();
});

test('shortcuts are pressed or typed; two that are the same are refused', async () => {
  const app = await startApp();
  const { page } = app;
  await openSettings(page);
  await page.getByRole('tab', { name: 'Keyboard' }).click();
  // The field records the chord that is pressed in it and writes it its own way: `Control+Alt+b`
  // becomes `Ctrl+Alt+B`.
  await page.getByLabel('Primary sidebar').press('Control+Alt+b');
  await expect.poll(() => page.getByLabel('Primary sidebar').inputValue()).toBe('Ctrl+Alt+B');
  await page.getByLabel('Toggle terminal panel').fill('ctrl+s');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByRole('dialog').getByText('Shortcut conflict: ctrl+s').waitFor();
  // An emptied field is no conflict. It falls back to the default, which is why the stored value
  // below is the usual chord.
  await page.getByLabel('Toggle terminal panel').fill('');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  const stored = await page.evaluate(() => window.desktopIDE.getSettings());
  expect(stored.settings!.keybindings).toMatchObject({
    terminal: 'Ctrl+`',
    toggleSidebar: 'Ctrl+Alt+B',
  });
  await app.close();
});

test('however the dialog is closed, nothing that was changed in it is lost unasked', async () => {
  const app = await startApp();
  const { page } = app;
  const field = page.getByLabel('Editor font size');
  const gone = () => page.getByRole('dialog').waitFor({ state: 'detached' });
  await openSettings(page);
  await page.keyboard.press('Escape');
  await gone();

  await openSettings(page);
  await page.getByRole('searchbox', { name: 'Search settings' }).fill('tabs');
  await field.fill('17');
  await page.getByLabel('Theme').press('ArrowDown');
  await page.keyboard.press('Escape');
  // A click beside the dialog must not answer the question that Escape has raised: Cancel is still
  // there to be clicked, and 17 is still in the field.
  await page.mouse.click(5, 400);
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect.poll(() => field.inputValue()).toBe('17');
  await page.getByRole('button', { name: 'Close', exact: true }).click();
  await page.getByRole('button', { name: 'Discard' }).click();
  await gone();
  await openSettings(page);
  await page.getByRole('tab', { name: 'Appearance' }).click();
  // Discard has dropped the 17, so the dialog opens anew with 13.
  await expect.poll(() => field.inputValue()).toBe('13');
  await field.fill('15');
  await page.keyboard.press('Control+s');
  await page.getByRole('dialog').getByText('Settings saved').waitFor();
  await page.keyboard.press('Escape');
  // After Control+s nothing is unsaved any more, so Escape closes without a question.
  await gone();
  await app.close();
});

test('the arrow keys lead through the panels, also from the search field', async () => {
  const app = await startApp();
  const { page } = app;
  const shown = () => page.getByRole('tabpanel').getByRole('heading', { level: 2 }).textContent();
  await openSettings(page);
  await page.keyboard.press('ArrowDown');
  await expect.poll(shown).toBe('Appearance');
  await page.getByRole('tablist').focus();
  await page.keyboard.press('End');
  await expect.poll(shown).toBe('Supported languages');
  await page.getByRole('searchbox', { name: 'Search settings' }).fill('beta');
  // A search leads to the panel that holds a match, here away from the last one.
  await expect.poll(shown).toBe('General');
  await app.close();
});
