/*
 * Opens a project with two awkward file names and reads the tree's text.
 */
import { expect, test } from 'vitest';
import { openWorkbench } from '../../test/workbench.ts';

test('a name shows all that it holds, in one line', async () => {
  const { page, openProject } = await openWorkbench();
  await openProject('shop', { 'photo\u202Egnp.js': '', 'two\nlines.js': '' });
  const shown = () => page.getByRole('tree').evaluate((tree) => tree.textContent);
  // The direction sign becomes its code, the line break a space.
  await expect.poll(shown).toMatch(/photo\[U\+202E\]gnp\.js.*two lines\.js/);
});
