/**
 * `node scripts/draw-demos.js launchpad`: draws the pictures and animations of a demo's pack anew, from
 * `src/features/demos/art/launchpad.js`. An SVG becomes a PNG, any other object a Lottie animation.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { chromium } from 'playwright-core';
import { root, say } from './setup.js';

const [pack] = process.argv.slice(2);
const art = join(root, 'src', 'features', 'demos', 'art', `${pack}.js`);
const { slug, files } = await import(pathToFileURL(art).href);
const target = join(root, 'src', 'features', 'demos', 'projects', slug, 'public', 'assets', pack);
mkdirSync(target, { recursive: true });

const browser = await chromium.launch({
  executablePath: process.env.KUV_IDE_BROWSER ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
});
const page = await browser.newPage();
for (const [name, drawing] of Object.entries(files)) {
  const file = join(target, name);
  if (typeof drawing === 'string') {
    await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${drawing}`);
    await page.locator('svg').first().screenshot({ path: file, omitBackground: true });
  } else writeFileSync(file, `${JSON.stringify(drawing)}\n`);
  say(`drew ${name}`);
}
await browser.close();
