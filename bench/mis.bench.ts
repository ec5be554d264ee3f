/** Many imported datasets come on screen while the page stays smooth. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { atMost, longestFrame, openApp } from './limit.ts';

/**
 * Writes 50 datasets to the home folder, starts the reports and watches the page's frames while
 * the tab with the imported ones fills. The longest gap is then held against one from the same
 * page at rest.
 */
const ROWS = Array.from(
  { length: 10_000 },
  (_, row) => `Line ${row % 40},${row * 7},${row * 5},${row % 100}\n`,
).join('');

test('50 datasets of 10,000 rows', async () => {
  const app = await openApp({ env: { KUV_IDE_USER_UUID: 'ada' } });
  const { page, home } = app;
  for (let number = 0; number < 50; number++) {
    const folder = join(home.folder, 'Documents', 'QAV-Enterprise', 'datasets', `set-${number}`);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'source.csv'), `line,units_actual,units_target,scrap_pct\n${ROWS}`);
    const manifest = {
      id: `set-${number}`,
      name: `output ${number}`,
      module: 'manufacturing',
      rowCount: 10_000,
    };
    writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  }
  // Several buttons may fit a name; the first is taken, as Playwright refuses to click when more
  // than one matches.
  const press = (name: string) => page.getByRole('button', { name }).first().click();
  for (const name of ['QAV Business', 'Open MIS Reports', 'Launch EV MIS Demo']) await press(name);
  await page.getByRole('tab', { name: 'Executive' }).waitFor();
  await page.waitForTimeout(1500);
  const start = performance.now();
  const shown = await longestFrame(page, async () => {
    await page.getByRole('tab', { name: 'Imported Analytics' }).click();
    // Counted from 0, so this waits for the fiftieth dataset.
    await page.locator('.mis-imported').nth(49).waitFor();
  });
  const time = performance.now() - start;
  // Watched for as long as the tab took, since a longer watch has more chances of a slow frame.
  // Below, a rest under 17 ms, about one frame at 60 Hz, counts as 17, so a fast screen does not
  // make the limit stricter.
  const still = await longestFrame(page, () => page.waitForTimeout(time));
  atMost(
    'longest frame while 50 datasets come on screen, against one at rest',
    shown / Math.max(still, 17),
    3,
  );
  await app.close();
});
