/*
 * Handles a dry field from its card on the farm dashboard and then takes the server away. The dry
 * field is prepared in a store read from a first project. No time is passed, so what changes on
 * the card comes from the click alone.
 */
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

test('the red field is handled from the dashboard, without the network', async () => {
  const seeded = await startProject('smart-farming');
  const store = JSON.parse(seeded.readFile('data/farm.json'));
  Object.assign(store.fields[0], { soil_moisture: 20, pump_on: false, name: '<b>North</b> & "Field"' });
  const project = await startProject('smart-farming', {
    files: { 'data/farm.json': JSON.stringify(store) },
  });
  const page = await openPage(`${project.url}/dashboard.html`);
  const card = page.locator('article').first();
  await expect.poll(() => card.innerText()).toContain('Soil too dry — start irrigation now.');
  expect(await card.locator('h3').innerText()).toBe('<b>North</b> & "Field"');
  const summary = page.locator('#summary');
  // Only the first field is made dry here, so the count of 2 also rests on what the seed writes.
  expect(await summary.innerText()).toMatch(/Need action\s+2\s+Check red cards below/);

  await card.getByRole('button', { name: 'Mark as handled' }).click();
  await expect.poll(() => card.innerText()).toContain('Looking healthy — no action needed right now.');
  expect(await card.getByRole('button').count()).toBe(0);
  expect(await page.locator('#alerts li').first().innerText()).toContain('farmer acknowledged');

  await project.stop();
  await expect.poll(() => page.locator('#liveChip').innerText()).toBe('○ Reconnecting');
});
