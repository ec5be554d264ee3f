/*
 * Breaks the first machine in the stored data, clears its alert on the dashboard and watches the
 * card recover. A first project is started only to read what the seed writes; the changed copy
 * goes into a second one, because a server gets its files before it starts.
 */
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

test('a fault is cleared on the card of its machine, without the network', async () => {
  const seeded = await startProject('factory-iot');
  const store = JSON.parse(seeded.readFile('data/factory.json'));
  Object.assign(store.machines[0], { status: 'fault', temp_c: 58, vibration: 3.3, name: 'Press <A1>' });
  const files = { 'data/factory.json': JSON.stringify(store) };
  const project = await startProject('factory-iot', { files, random: [0.5] });
  const page = await openPage(`${project.url}/dashboard.html`);
  const card = page.locator('article').first();
  await expect.poll(() => card.innerText()).toContain('Needs attention');
  expect(await card.locator('h3').innerText()).toBe('Press <A1>');
  const summary = await page.locator('#kpiRow').innerText();
  // The white space after the last 1 keeps a count such as 10 from matching.
  expect(summary).toMatch(/Machines running\s+2 of 4\s+1 on standby\s+Need attention\s+1\s/);

  await card.getByRole('button', { name: 'Clear alert & resume machine' }).click();
  await expect.poll(() => card.innerText()).toContain('Healthy');
  // The card already says Healthy here, so one look without polling is enough.
  expect(await card.getByRole('button').count()).toBe(0);
  expect(await page.locator('#alertList li').first().innerText()).toContain('operator cleared alert');

  await project.stop();
  await expect.poll(() => page.locator('#liveChip').innerText()).toBe('Reconnecting…');
});
