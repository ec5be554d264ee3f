/*
 * Drives the page's inspection functions against a scripted platform and an in-process host, then
 * reads the outcome from the page's signals and from the requests the platform recorded. A test
 * queues answers with `platform.script` before the calls that use them up, in the order given. One
 * platform and one host serve all tests; what was scripted or recorded is reset before each.
 */
import { afterAll, beforeEach, expect, test } from 'vitest';
import { json } from '../../../../dev/platform/answers.ts';
import { startPlatform } from '../../../../dev/platform/platform.ts';
import { openHost } from '../../../../test/in-process.ts';
import '../../../../test/keychain.ts';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { secretChannels } from '../../secrets/channels.ts';
import type { RoboticsErFrame } from './picture.ts';

const ANALYZE = 'sorvik/dadazere-zi/analyze';
const PLAN = 'sorvik/dadazere-zi/task-plan';

const platform = await startPlatform();
/**
 * The platform has to be up before the host is opened, since its address goes into the host's
 * environment.
 */
const host = await openHost({ env: { KUV_IDE_APP_URL: platform.url } });
beforeEach(() => platform.reset());
afterAll(async () => {
  host.kill();
  await platform.close();
});

/**
 * The modules are imported inside the callback, so they load when the window calls for them and
 * not along with this file. The functions for the key stay apart under `key`.
 */
const open = () =>
  host.openWindow(async () => ({ ...(await import('./inspection.ts')), key: await import('./own-key.ts') }));
type Page = Awaited<ReturnType<typeof open>>;

/**
 * No real image: the repeated letter is enough to tell from a request's body which picture was
 * sent.
 */
const picture = (letter: string): RoboticsErFrame => {
  const image_base64 = letter.repeat(40);
  const dataUrl = `data:image/png;base64,${image_base64}`;
  return { image_base64, image_mime_type: 'image/png', dataUrl, name: `${letter}.png`, width: 4, height: 3 };
};
const result = (summary: string) => json({ result: { summary } });
/** What the panel shows: on the picture, below it, and in its last line. */
const shown = ({ shownResult, shownRecord, statusLine }: Page) => [
  shownResult.value?.summary,
  shownRecord.value?.record.summary,
  statusLine.value,
];

test('result and plan take turns, and neither is lost to the other or to a failure', async () => {
  const page = await open();
  page.goal.value = 'Check the valve';
  page.showFrames([picture('A')]);
  // Used up one by one by the three calls of `analyze` below, with the plan falling between the
  // first and the second.
  platform.script(ANALYZE, result('fine'), json({ ok: false, message: 'No credit left' }), result('good'));
  // One empty step suffices for the "1 step" of the status line.
  platform.script(PLAN, json({ plan: { summary: 'look', steps: [{}] }, model: 'm-1' }));

  await page.analyze();
  expect(shown(page)).toEqual(['fine', 'fine', 'Done · platform key']);
  // Kept to prove that the failed second analysis leaves the very same result in place, not just
  // one with an equal summary.
  const at = page.heldResult.value?.inspected_at;
  await page.planTasks();
  expect(shown(page)).toEqual(['fine', 'look', 'Plan ready · 1 step · m-1 · execution not included']);
  await page.analyze();
  expect(shown(page)).toEqual(['fine', 'fine', 'No credit left']);
  expect([page.laterFailure.value, page.heldResult.value?.inspected_at]).toEqual(['No credit left', at]);
  await page.analyze();
  expect(page.laterFailure.value).toBe('');
  expect(shown(page)).toEqual(['good', 'good', 'Done · platform key']);
  platform.script(ANALYZE, json({ ok: false, message: 'Too many requests' }));
  await page.analyze();
  expect(page.laterFailure.value).toBe('Too many requests');
  // New pictures take the result and its failure with them, as both speak of the old ones. The
  // plan came from a goal and stays below.
  page.showFrames([picture('B')]);
  expect(shown(page).slice(0, 2)).toEqual([undefined, 'look']);
  expect(page.laterFailure.value).toBe('');
  expect(page.heldResult.value).toBeNull();
});

test('the plan for one plant is none for the next, but outlives a slip in its name', async () => {
  const page = await open();
  const planFor = async (plant: string) => {
    page.plantName.value = plant;
    page.goal.value = 'Check the valve';
    platform.script(PLAN, json({ plan: { summary: 'look' } }));
    await page.planTasks();
  };
  page.showFrames([picture('A')]);
  await planFor('Webber');
  // One letter less than "Webber" counts as the same plant, so the plan is still held after the
  // analysis. "Meier" further down is another plant, and there the plan goes.
  page.plantName.value = 'Weber';
  await page.analyze();
  expect(page.heldPlan.value).toEqual({ summary: 'look' });
  page.showFrames([picture('B')]);
  await planFor('Weber');
  page.showFrames([picture('C')]);
  await page.analyze();
  expect(page.heldPlan.value).toEqual({ summary: 'look' });
  page.plantName.value = 'Meier';
  page.showFrames([picture('D')]);
  await page.analyze();
  expect(page.heldPlan.value).toBeNull();
  page.plantName.value = '';
});

test('an answer for pictures that were replaced meanwhile is dropped, and the new ones need not wait for it', async () => {
  const page = await open();
  page.showFrames([picture('A')]);
  platform.script(ANALYZE, { ...result('old'), delay: 5_000 }, result('new'));
  const first = page.analyze();
  // Pictures may be replaced only once the first request is out; otherwise there would be no
  // answer on its way that could be dropped.
  await expect.poll(() => platform.requests(ANALYZE).length).toBe(1);
  page.showFrames([picture('B'), picture('C')]);
  // Settles without the five seconds of the delayed answer having to matter to the next analysis.
  expect(await first).toBe(false);
  expect(page.statusLine.value).toBe('Answer dropped: the pictures were replaced. Analyze again.');
  expect(await page.analyze()).toBe(true);
  expect(page.shownResult.value?.summary).toBe('new');
  const images = [picture('B'), picture('C')].map(({ image_base64 }) => ({ image_base64 }));
  // The second request carries the first picture at the top level and both in `images`.
  // `toMatchObject` lets the body hold further fields.
  expect(platform.requests(ANALYZE)[1]!.body).toMatchObject({ ...images[0], images });
});

test('what is asked about a picture that is still being read waits for it', async () => {
  const page = await open();
  page.showFrames([picture('A')]);
  // The promise is still open when `analyze` is called, and picture B replaces A only as it
  // settles. Without the wait the request would carry A.
  void page.awaitPictures(Promise.resolve().then(() => page.showFrames([picture('B')])));
  await page.analyze();
  const { image_base64 } = picture('B');
  // Arrays must match in length too, so this also shows that just one request was made.
  expect(platform.requests(ANALYZE).map(({ body }) => body)).toMatchObject([{ image_base64 }]);
});

test('nothing is asked without a picture or a goal', async () => {
  const page = await open();
  expect(await page.analyze()).toBe(false);
  expect(page.statusLine.value).toBe('Choose an image or capture a camera frame first.');
  // Three characters once trimmed, which is not yet a goal.
  page.goal.value = ' abc ';
  await page.planTasks();
  expect(page.statusLine.value).toBe('Enter a task goal (e.g. inspect bay 3 and alert if blocked).');
  expect(platform.requests()).toEqual([]);
});

test('the line about the key says whose is used', async () => {
  const { key } = await open();
  const say = () => key.keySource.value.text;
  await key.refreshKeyState();
  expect(say()).toBe('Using platform key');
  expect(await key.saveUserApiKey('x'.repeat(19))).toBe('That key looks too short.');
  // Just long enough: the spaces make it 22 characters, and the 20 left after trimming pass the
  // limit that 19 failed.
  expect(await key.saveUserApiKey(` ${'x'.repeat(20)} `)).toBe('');
  expect(say()).toBe('Using your Gemini key (OS secure storage)');
  // With a key stored, an answer paid by the platform changes the line to say that the key is
  // still to be used.
  key.showKeySource('platform');
  expect(say()).toBe('Your key is saved — will be used on Analyze / Watch');
  // A keychain may have gone since.
  host.bridge.handle(secretChannels.secureCredentialSet, () => {
    throw new Refusal('OS secure storage is unavailable on this system.');
  });
  expect(await key.clearUserApiKey()).toBe('');
  // Asks the host again, so the line rests on what is stored there and not only on what clearing
  // set in the page.
  await key.refreshKeyState();
  expect(say()).toBe('Using platform key');
});
