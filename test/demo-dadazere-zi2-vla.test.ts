/*
 * Runs the robot cell dashboard in a browser, once by its buttons and once by its motion trigger,
 * and checks how it shows stored data. In the first test the steps depend on each other: analyzing
 * comes before the plan, the plan before forwarding, and the second run starts from the count that
 * the first one left.
 */
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

test.each([
  ['with the animations', true],
  ['with drawings alone, without the network', false],
])('the pipeline runs by hand and by the motion trigger, %s', async (_, hasPlayers) => {
  const project = await startProject('dadazere-zi2-vla');
  const page = await openPage(`${project.url}/dashboard.html`, { hasPlayers });
  const textOf = (id: string) => page.locator(`#${id}`).textContent();
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click();
  // Just one of the two pictures may be visible: the animation with the players, the drawing
  // without them.
  await expect.poll(() => page.locator('#lottieRobot').isVisible()).toBe(hasPlayers);
  expect(await page.locator('#robotSvg').isVisible()).toBe(!hasPlayers);

  // Forwarding before there is a plan must be answered with a dialog.
  await press(/Forward to partner/);
  await page.getByRole('dialog').getByText('No VLA intent — Plan + VLA first.').waitFor();
  await press('OK');

  await press(/ER 2 Analyze/);
  await expect.poll(() => textOf('inspectSummary')).toContain('Tote TOTE-441 seated at Bay A-12.');
  await press(/Plan \+ VLA JSON/);
  await expect.poll(() => textOf('jsonBox')).toContain('"kind": "vla_handoff_intent"');
  await press(/Forward to partner/);
  await expect.poll(() => textOf('partnerSummary')).toContain('OEM adapter executing motion');
  await project.pass(5);
  await expect.poll(() => textOf('partnerSummary')).toContain('Partner ACK');
  expect(await page.locator('#pipe .on').count()).toBe(5);
  expect(await textOf('kpiTotes')).toBe('13');

  const simulate = page.getByRole('button', { name: 'Simulate motion' });
  // The button is off until the trigger is checked, and off again while a run is under way, so
  // that no second one can start.
  expect(await simulate.isEnabled()).toBe(false);
  await page.getByLabel('Motion trigger').check();
  await simulate.click();
  await expect.poll(() => textOf('motionPill')).toBe('AUTO');
  expect(await simulate.isEnabled()).toBe(false);
  await project.pass(8);
  await expect.poll(() => textOf('kpiTotes')).toBe('14');
});

test('the KPI record is shown, and markup in names stays text', async () => {
  // Started only to read its stored data. The changed copy goes into a second project, where
  // gateway 1 is the second name in the list.
  const seeded = await startProject('dadazere-zi2-vla');
  const store = JSON.parse(seeded.readFile('data/cell.json'));
  store.fleet.gateways[1].name = '<b>Bay</b> & "B"';
  const files = { 'data/cell.json': JSON.stringify(store) };
  const project = await startProject('dadazere-zi2-vla', { files });
  const page = await openPage(`${project.url}/dashboard.html`);
  await expect.poll(() => page.locator('#fleetList b').nth(1).textContent()).toBe('<b>Bay</b> & "B"');
  await page.getByRole('button', { name: 'GET /api/kpi-export' }).click();
  const shown = await page.getByRole('dialog').locator('pre').innerText();
  expect(JSON.parse(shown)).toMatchObject({ kind: 'robotics_er_kpi', fleet_online: 3 });
});
