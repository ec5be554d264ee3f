/*
 * Checks that the drawing of the robot line follows the state of its stations: the arm of a
 * station that needs help stands still while another keeps moving, until the station is resumed on
 * its card. The overloaded first station is written into the store before the server starts.
 */
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

test('an arm that needs help freezes where it is, and moves on once it is resumed', async () => {
  const seeded = await startProject('robotics');
  const store = JSON.parse(seeded.readFile('data/line.json'));
  Object.assign(store.stations[0], { queue: 16, cycle_sec: 11, role: '<b>Loads</b>' });
  Object.assign(store.stations[2], { queue: 4 });
  const files = { 'data/line.json': JSON.stringify(store) };
  const project = await startProject('robotics', { files, random: [0.4] });
  const page = await openPage(`${project.url}/dashboard.html`);
  const caption = () => page.locator('#sceneCaption').innerText();
  await expect.poll(caption).toBe('Line paused — Pick & Place needs help');
  // The computed transform is the pose at this very moment, in the middle of an animation too.
  const poseOf = (cell: string) =>
    page.locator(`#${cell} .robot-elbow`).evaluate((element) => getComputedStyle(element).transform);
  const poses = () => Promise.all([poseOf('cell-pick'), poseOf('cell-inspect')]);
  const [frozen, moving] = await poses();
  // The other arm must have moved first. Only then has enough time gone by for an unchanged pose
  // to mean that this one is frozen.
  await expect.poll(async () => (await poses())[1]).not.toBe(moving);
  expect((await poses())[0]).toBe(frozen);
  // Without a transform the pose would be none at each look, and the comparison above would prove
  // nothing.
  expect(frozen).not.toBe('none');

  const card = page.locator('#stationGrid article').first();
  expect(await card.innerText()).toContain('<b>Loads</b>');
  await card.getByRole('button', { name: 'Resume / clear fault' }).click();
  await expect.poll(caption).toBe('All stations running — robots in motion');
  await expect.poll(() => poseOf('cell-pick')).not.toBe(frozen);
  expect(await page.locator('#alertList li').first().innerText()).toContain('supervisor resumed');
});
