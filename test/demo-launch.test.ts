/*
 * Drives the launch dashboard through its countdown in two runs, one from the seeded state and one
 * from a store changed to be nearly at liftoff. The server's time moves only through pass and
 * until, while the page learns of a change a little later, so the first look after each change is
 * polled. The checks that follow it read the page once.
 */
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

test('mission control is complete without the network, and an update disturbs nobody', async () => {
  const project = await startProject('launch', { random: [0.9] });
  const page = await openPage(`${project.url}/dashboard.html`);
  const textOf = (id: string) => page.locator(`#${id}`).innerText();
  await expect.poll(() => textOf('liveChip')).toBe('● Live');
  expect(await textOf('clock')).toBe('T-01:00');

  // An update that rebuilt the buttons would lose the focus, so Hold is focused before the clock
  // moves from T-01:00 to T-00:58 and must still be focused after it.
  await page.getByRole('button', { name: 'Hold', exact: true }).focus();
  await project.post('/api/resume');
  await project.pass(2);
  await expect.poll(() => textOf('clock')).toBe('T-00:58');
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Hold');
  expect(await textOf('overall')).toBe('GO FOR LAUNCH');

  // The name has to be encoded to fit into one part of the path. It must show up in the event list
  // as plain text, not as an image element.
  await project.post(`/api/systems/${encodeURIComponent('<img src=x onerror=alert(1)>')}/ack`);
  await expect
    .poll(() => page.locator('#events li').first().innerText())
    .toContain('<img src=x onerror=alert(1)>');

  await page.getByRole('button', { name: 'Abort' }).click();
  await expect.poll(() => textOf('clock')).toBe('ABORT');
  // An exact name is needed, as a role is otherwise matched by any part of its name, whatever the
  // case.
  const isEnabled = (name: string) => page.getByRole('button', { name, exact: true }).isEnabled();
  const buttons = ['Resume count', 'Hold', 'Abort', 'Reset'];
  expect(await Promise.all(buttons.map(isEnabled))).toEqual([false, false, true, true]);

  await project.stop();
  await expect.poll(() => textOf('liveChip')).toBe('○ Reconnecting');
  // The server comes back on the same port, and the page has to find it again without being
  // reloaded.
  await project.start();
  await expect.poll(() => textOf('liveChip')).toBe('● Live');
});

test('what drifts is acknowledged on its card, and liftoff shows with the moving air', async () => {
  const seeded = await startProject('launch');
  const store = JSON.parse(seeded.readFile('data/launch.json'));
  store.countdown.t_minus_sec = 2;
  // One system on watch is enough to keep the count from being resumed until it is acknowledged.
  store.systems[2].status = 'watch';
  const project = await startProject('launch', { files: { 'data/launch.json': JSON.stringify(store) } });
  const page = await openPage(`${project.url}/dashboard.html`, { hasPlayers: true });
  const resume = page.getByRole('button', { name: 'Resume count' });
  await expect.poll(() => resume.isEnabled()).toBe(false);
  await page.getByRole('button', { name: 'Acknowledge GO' }).click();
  await resume.click();
  // Time passes in steps of 2 seconds until the page shows it, so it does not matter if the click
  // reaches the server after the first step.
  await project.until(() => page.locator('#liftoff').isVisible());
  expect(await page.locator('#readout').isVisible()).toBe(false);
  expect(await page.locator('#rocket').getAttribute('src')).toContain('rocket-fire.png');
  await page.locator('#air svg').waitFor();
});
