/*
 * Follows the satellite board from a lost link to a regained one, and looks at the drawings with
 * and without their animation players. The first test starts from a store with the link lost and
 * the battery low, then repairs both from the page. The second lets the players load and waits for
 * the shapes to move.
 */
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

test('a lost satellite is found again from the board, without the network', async () => {
  const seeded = await startProject('satellite');
  const store = JSON.parse(seeded.readFile('data/mission.json'));
  store.mission.pass_state = 'LOS';
  store.telemetry.battery_pct = 45;
  store.subsystems[0].role = '<i>Battery</i> & "bus"';
  const files = { 'data/mission.json': JSON.stringify(store) };
  const project = await startProject('satellite', { files });
  const page = await openPage(`${project.url}/dashboard.html`);
  const textOf = (id: string) => page.locator(`#${id}`).innerText();
  const craft = page.locator('#craft');
  await expect.poll(() => textOf('passChip')).toBe('LOS');
  expect(await craft.getAttribute('href')).toContain('satellite-2.png');
  expect(await textOf('lock')).toMatch(/OPEN|LOCKED/);
  expect(await textOf('subsystems')).toContain('<i>Battery</i> & "bus"');
  // The drawings stand in for the animations.
  expect(await page.locator('#earth path').count()).toBe(1);
  // The pace is undefined when the craft has no animation, so the checks for 0.5 and 1 also show
  // that it has one.
  const paceOf = () => craft.evaluate((element) => element.getAnimations()[0]?.playbackRate);
  expect(await paceOf()).toBe(0.5);

  await page.getByRole('button', { name: 'Reacquire link' }).click();
  await expect.poll(() => textOf('passChip')).toBe('TRACKING');
  // The picture of the lost craft, satellite-2.png, does not contain this name, so the two cannot
  // be mixed up.
  expect(await craft.getAttribute('href')).toContain('satellite.png');
  expect([await textOf('lock'), await paceOf()]).toEqual(['LOCKED', 1]);

  await project.pass(2);
  const power = page.locator('#subsystems article').first();
  await power.getByRole('button', { name: 'Acknowledge' }).click();
  await expect.poll(() => power.getByRole('button').count()).toBe(0);
  // The battery starts at 45 and gains only while time passes. Text that is not a number yet gives
  // NaN, which is not above 60, so the loop goes on.
  await project.until(async () => Number.parseFloat(await power.locator('b').innerText()) > 60);

  await project.stop();
  await expect.poll(() => textOf('liveChip')).toBe('○ Reconnecting');
  await project.start();
  await expect.poll(() => textOf('liveChip')).toBe('● Live');
});

test('globe and radar turn once their player is there', async () => {
  const project = await startProject('satellite');
  const page = await openPage(`${project.url}/dashboard.html`, { hasPlayers: true });
  const land = page.locator('#earth path[fill="rgb(109,179,196)"]').first();
  const shapeOf = () => land.getAttribute('d');
  // The path must hold a real shape before it is compared, or the first drawing to appear would
  // count as a movement.
  const before = await shapeOf();
  expect(before).toContain('M');
  await expect.poll(shapeOf).not.toBe(before);
  await page.locator('#radar svg path[stroke-width]').first().waitFor();
});
