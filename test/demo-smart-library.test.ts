/*
 * Looks at the library dashboard in two states: a zone that grows too loud while time passes, and
 * a store with a single zone and no alerts. The first gets there by fixed random numbers and steps
 * of time, the second by a changed store.
 */
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

test('a zone that gets too loud is acknowledged from the dashboard, without the network', async () => {
  // Every event is a noise event in the first zone.
  const project = await startProject('smart-library', { random: [0.45, 0.2] });
  const page = await openPage(`${project.url}/dashboard.html`);
  const card = page.locator('article').first();
  // The two numbers take turns, 0.45, 0.2, 0.45 and so on, so one more draw in the server would
  // swap their roles and this might never come true.
  await project.until(async () => (await card.innerText()).includes('Needs attention'));
  expect(await page.locator('#summary').innerText()).toMatch(/Need attention\s+\d\s+Staff can acknowledge/);
  expect(await page.locator('#alerts li').first().innerText()).toMatch(/Urgent\s.*\s.*noise level too high/);

  await card.getByRole('button', { name: 'Staff acknowledge & resolve' }).click();
  await expect.poll(() => card.innerText()).toContain('Comfortable');
  expect(await card.getByRole('button').count()).toBe(0);
  expect(await page.locator('#alerts li').first().innerText()).toContain('staff acknowledged');

  await project.stop();
  await expect.poll(() => page.locator('#liveChip').innerText()).toBe('Reconnecting…');
});

test('markup in names stays text, and nothing at all is shown as such', async () => {
  const seeded = await startProject('smart-library');
  const store = JSON.parse(seeded.readFile('data/library.json'));
  // One zone is left on purpose: the heading is read with a locator that must match exactly one
  // element. The other values of the zone are kept from the seed.
  store.zones = [{ ...store.zones[0], name: '<b>Hall</b> & "More"' }];
  store.alerts = [];
  const project = await startProject('smart-library', {
    files: { 'data/library.json': JSON.stringify(store) },
  });
  const page = await openPage(`${project.url}/dashboard.html`);
  await expect.poll(() => page.locator('article h3').innerText()).toBe('<b>Hall</b> & "More"');
  expect(await page.locator('#alerts').innerText()).toBe('No alerts — campus conditions look good.');
});
