import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type LiveWatch, startLiveWatch } from '../../../dev/platform/live-watch.ts';
import { type Host, openHost } from '../../../test/in-process.ts';
import '../../../test/keychain.ts';
import type { RoboticsErLiveWatchEvent } from './channels.ts';

let service: LiveWatch;
let host: Host;
beforeAll(async () => {
  // The service comes first, because the host is given its address when it opens.
  service = await startLiveWatch();
  host = await openHost({ env: { KUV_IDE_LIVE_WATCH_URL: service.url, KUV_IDE_LIVE_WATCH_MODEL: 'm-1' } });
});
// Takes away the script of the test before, so that each test starts with the service's default
// answers.
beforeEach(() => service.onMessage(undefined));
afterAll(async () => {
  host.kill();
  await service.close();
});

const KEY = 'the-own-key-of-somebody';
/**
 * Long enough to pass as a frame, which 'short' below is not.
 */
const FRAME = { dataBase64: 'A'.repeat(40) };

/**
 * Listens before any session is started, so no event is missed. `told` joins the types in order,
 * so a single comparison covers both which events came and their sequence.
 */
async function openWindow({ key = KEY } = {}) {
  const window = await host.openWindow(async () => ({}));
  const { desktopIDE } = window;
  if (key) await desktopIDE.secureCredentialSet({ key: 'robotics.er.gemini_api_key', value: key });
  const events: RoboticsErLiveWatchEvent[] = [];
  desktopIDE.onRoboticsErLiveWatchEvent((event) => void events.push(event));
  return { ...window, desktopIDE, events, told: () => events.map(({ type }) => type).join(' ') };
}

/**
 * Has an entry for every session the service still lists, also those of earlier tests, so the
 * tests look at how many are open and not at the length.
 */
const isOpen = () => service.sessions.map((session) => session.isOpen);

test('without an own key nothing is opened', async () => {
  const { desktopIDE } = await openWindow({ key: '' });
  expect(await desktopIDE.roboticsErLiveWatchStart({})).toMatchObject({ ok: false, needsByok: true });
  expect(service.sessions).toEqual([]);
});

test('frames go in once a second, and each turn of the model comes out whole', async () => {
  const { desktopIDE, events, told } = await openWindow();
  const push = (frame = FRAME) => desktopIDE.roboticsErLiveWatchPushFrame(frame);
  expect(await push()).toMatchObject({ message: 'No active Live Watch session.' });
  // The first turn is spread over two messages and closed by both end marks, yet must give one
  // text. The part without text adds nothing. The second turn brings text and end mark together.
  const turns = [
    [
      { modelTurn: { parts: [{ text: ' Oil on' }, {}] } },
      { modelTurn: { parts: [{ text: ' the floor.' }] } },
    ],
    [{ turnComplete: true }, { generationComplete: {} }],
    [{ modelTurn: { parts: [{ text: 'Clear. ' }] }, turnComplete: true }],
  ].flat();
  // The script answers the setup with the confirmation, and the first frame with all turns and an
  // error that contains the key.
  service.onMessage((message, say) => {
    if (message.setup) return say({ setupComplete: {} });
    for (const serverContent of turns) say({ serverContent });
    say({ error: { code: 7, details: KEY } });
  });
  expect(
    await desktopIDE.roboticsErLiveWatchStart({
      playbook: 'inventory',
      prompt: ' Count the red boxes. ',
      plant_name: ' Bay 3 ',
    }),
  ).toEqual({
    ok: true,
    model: 'm-1',
    key_source: 'user',
  });
  // The start is answered before the service has confirmed the setup, and a frame sent in that gap
  // would be refused.
  await expect.poll(told).toBe('ready');
  const session = service.sessions.at(-1)!;
  expect(session).toMatchObject({ key: KEY, messages: [{ setup: { model: 'models/m-1' } }] });
  const instruction = JSON.stringify(session.messages[0]);
  expect(instruction).toMatch(
    /Plant\/site: Bay 3\. Focus on inventory counts.* Operator note: Count the red boxes\. You/,
  );

  // A frame that is too short does not count for the interval, so the next one goes through at
  // once. The third comes within the same second and is skipped.
  expect(await push({ dataBase64: 'short' })).toMatchObject({ message: 'Empty frame.' });
  expect(await push()).toEqual({ ok: true });
  expect(await push()).toMatchObject({ ok: false, skipped: true });
  await expect.poll(told).toBe('ready text text error');
  expect(events.slice(1)).toEqual([
    { type: 'text', text: 'Oil on the floor.', model: 'm-1' },
    { type: 'text', text: 'Clear.', model: 'm-1' },
    { type: 'error', message: '{"code":7,"details":"…"}' },
  ]);
  await desktopIDE.roboticsErLiveWatchStop();
  await expect.poll(() => session.isOpen).toBe(false);
  // The connection has closed by now, and still no 'closed' was told.
  expect(told()).toBe('ready text text error');
});

test('there is one session: another start, a stop or the end of its window ends it without a word', async () => {
  const [one, other] = [await openWindow(), await openWindow()];
  await one.desktopIDE.roboticsErLiveWatchStart({});
  await other.desktopIDE.roboticsErLiveWatchStart({});
  await expect.poll(other.told).toBe('ready');
  await expect.poll(() => isOpen().filter(Boolean)).toHaveLength(1);
  expect(one.told()).not.toContain('closed');
  // The second start took over, so the first window has no session to feed.
  expect(await one.desktopIDE.roboticsErLiveWatchPushFrame(FRAME)).toMatchObject({ ok: false });
  // A stop from a window that does not own the session must leave it running, as the next frame
  // proves.
  await one.desktopIDE.roboticsErLiveWatchStop();
  expect(await other.desktopIDE.roboticsErLiveWatchPushFrame(FRAME)).toEqual({ ok: true });
  other.close();
  await expect.poll(() => isOpen().some(Boolean)).toBe(false);

  // Stopped before it has begun.
  const starting = one.desktopIDE.roboticsErLiveWatchStart({});
  await one.desktopIDE.roboticsErLiveWatchStop();
  await starting;
  await expect.poll(() => isOpen().some(Boolean)).toBe(false);
  expect(one.told()).not.toContain('closed');
});

test('a service that refuses says why, and never repeats the key', async () => {
  const { desktopIDE, events, told } = await openWindow();
  // The setup message triggers this. The reason repeats the key, as a service may do when it
  // refuses one.
  service.onMessage((_, __, socket) => socket.close(1008, `${KEY} is not valid`));
  await desktopIDE.roboticsErLiveWatchStart({});
  // The reason has to come before the news that the session is closed.
  await expect.poll(told).toBe('error closed');
  expect(events[0]).toEqual({ type: 'error', message: '… is not valid' });
});
