/** Ready-made requests about the file on show, from the column's header to the prompt box. */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openWorkbench } from '../../../test/workbench.ts';

test('favorites come first, and what the person has written stays beside a suggestion', async () => {
  const { page, desktopIDE, home, close } = await openWorkbench({ files: { 'w/prices.ts': 'x' } });
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'w') });
  await page.getByRole('treeitem', { name: 'prices.ts' }).click();
  await page.getByRole('tab', { name: 'prices.ts' }).waitFor();
  await page.getByRole('button', { name: 'Suggestions and updates' }).click();
  await page.getByRole('menuitem', { name: 'Open suggestions' }).click();
  const titles = () => [...document.querySelectorAll('.suggestions strong')].map((row) => row.textContent);
  // Six rows come from the five general suggestions plus the one that a TypeScript file adds,
  // which is built last and so stands at index 5.
  await expect.poll(() => titles().length).toBe(6);
  expect([titles()[0], titles()[5]]).toEqual(['Explain prices.ts', 'Type and null-safety pass']);
  // Looks the button up anew on each call, because pinning moves the rows: row 4 is "Performance
  // review" here, and row 0 once it is a favorite.
  const pinOf = (row: number) => document.querySelectorAll<HTMLElement>('.suggestions li .icon-button')[row]!;
  pinOf(4).click();
  await expect.poll(() => titles()[0]).toBe('Performance review');
  await page.getByRole('switch', { name: 'Favorites only' }).click();
  await expect.poll(titles).toEqual(['Performance review']);

  const prompt = () => page.getByLabel('Prompt').inputValue();
  const use = () => page.getByRole('button', { name: 'Use in Chat' }).first().click();
  await use();
  const perf = /^Analyze prices.ts for performance/;
  await expect.poll(prompt).toMatch(perf);
  // Text typed by hand must survive the second use: the suggestion is added after a blank line
  // instead of replacing it.
  await page.getByLabel('Prompt').fill('Only the loops.');
  await use();
  await expect.poll(prompt).toMatch(/^Only the loops\.\n\nAnalyze prices\.ts/);

  // The one favorite left on show is unpinned while "Favorites only" is still on, so the list
  // becomes empty and its notice appears.
  pinOf(0).click();
  await page.getByText('No favorite suggestions yet').waitFor();
  await close();
});
