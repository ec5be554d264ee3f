/** A page of a demo's project in a real browser. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { openBrowser } from './app.ts';

const PACKAGES = join(import.meta.dirname, '../node_modules');

/** The network never answers, except that `hasPlayers` brings the animation players from here. */
export async function openPage(url: string, { hasPlayers = false, timezoneId = 'UTC' } = {}): Promise<Page> {
  const viewport = { width: 1280, height: 800 };
  const context = await (await openBrowser()).newContext({ viewport, timezoneId });
  const page = await context.newPage();
  await page.route(/^https:/, (route) => {
    const [, name, file] = /\/npm\/(@?[^@]+)@[\d.]+\/(.*)/.exec(route.request().url()) ?? [];
    if (!name || !hasPlayers) return new Promise(() => {});
    const headers = { 'access-control-allow-origin': '*' };
    return route.fulfill({
      headers,
      contentType: 'text/javascript',
      body: readFileSync(join(PACKAGES, name, file!)),
    });
  });
  await page.goto(url);
  return page;
}
