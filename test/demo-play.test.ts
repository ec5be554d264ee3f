/*
 * Plays the launch demo the way a person would, from the app's menu through the installation to
 * the running preview. No packages are fetched: a small script takes the place of npm, and the
 * demo's server finds its packages through NODE_PATH.
 */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './app.ts';
import { makeHome } from './home.ts';

const PACKAGES = join(import.meta.dirname, '../node_modules');

test('the launch demo plays from the menu to LIFTOFF in the live preview', async () => {
  const home = makeHome({
    'bin/npm': '#!/bin/sh\nmkdir -p node_modules\necho {} > node_modules/.package-lock.json\n',
  });
  // The script must be executable, and its folder comes first in PATH, or the real npm would be
  // run.
  chmodSync(join(home.folder, 'bin/npm'), 0o755);
  const { page, close } = await startApp({
    home,
    env: {
      PATH: `${join(home.folder, 'bin')}:${process.env.PATH}`,
      TERM: 'dumb',
      NODE_PATH: PACKAGES,
      COUNTDOWN_START_SEC: '3',
    },
  });
  // So it types nothing letter by letter.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.getByRole('menuitem', { name: 'Demos' }).click();
  await page.getByRole('menuitem', { name: 'Orbital Launch Pad Demo' }).click();
  await page.getByRole('button', { name: 'Open Live Preview' }).click({ timeout: 60_000 });
  const product = page.frameLocator('iframe[aria-label="Preview"]');
  await product.getByRole('button', { name: 'Resume count' }).click();
  // Nobody moves the time forward here, so the wait is kept short by a countdown of 3 seconds.
  await product.locator('#liftoff').waitFor();
  expect(await product.locator('#phaseChip').innerText()).toBe('LIFTOFF');
  await close();
  home.remove();
});
