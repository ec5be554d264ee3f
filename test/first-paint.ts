/** What the page loads before it shows anything. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { eventually } from './eventually.ts';

/**
 * The built page, so a build has to exist before anything is measured.
 */
export const PAGE_FOLDER = join(import.meta.dirname, '..', 'dist', 'page');

/** When the page showed something: from then on it takes keys. */
export const firstPaint = (page: Page): Promise<number> =>
  eventually(
    () => page.evaluate(() => performance.getEntriesByName('first-contentful-paint')[0]?.startTime),
    'the first paint',
  );

export async function loadedBeforePaint(page: Page): Promise<{ scripts: number; kilobytes: number }> {
  const painted = await firstPaint(page);
  const paths = await page.evaluate((painted) => {
    // What counts is the start of loading: a script still under way at the first paint is
    // included.
    const loaded = performance.getEntriesByType('resource').filter(({ startTime }) => startTime < painted);
    return loaded.map(({ name }) => new URL(name).pathname).filter((path) => path.endsWith('.js'));
  }, painted);
  // Each script is compressed here from its file in the build, so the sum does not depend on how
  // the page was served. A kilobyte is 1000 bytes.
  const bytes = paths.map((path) => gzipSync(readFileSync(join(PAGE_FOLDER, path))).length);
  return { scripts: paths.length, kilobytes: bytes.reduce((sum, size) => sum + size, 0) / 1000 };
}
