/*
 * Runs the camera watch on fake time, with a made-up camera, a stubbed notification class and a
 * counter in place of pictures. A test opens a page, puts the model's answers into `found`, starts
 * a watch and lets seconds pass; the handler counts requests in `asked`, and notification texts
 * land in `notes`. `found` has to be set before the first look unless the handler is replaced. A
 * watch looks for the first time at second 0, which the expected counts include.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Host, openHost } from '../../../../test/in-process.ts';
import type { RoboticsErAnalysis } from '../../inspection/analysis.ts';
import { inspectionChannels } from '../../inspection/channels.ts';
import type { RoboticsErFrame } from '../../inspection/page/picture.ts';
import { type RoboticsErLiveWatchEvent, watchChannels } from '../channels.ts';

/** What the camera sees changes all the time. */
const view = vi.hoisted(() => ({ count: 0, isFrozen: false }));
// Nothing draws here: a still is its name.
vi.mock('../../inspection/page/picture.ts', () => ({
  // `takeWatched` drops a picture whose data equals the last one's, so each drawing raises the
  // count to pass as a new view. While `isFrozen` is set, the count and the data stay as they are.
  drawPicture: async (_: unknown, size: object, name: string): Promise<Partial<RoboticsErFrame>> => ({
    ...size,
    name,
    image_base64: String(view.isFrozen ? view.count : ++view.count).padEnd(40, 'A'),
    image_mime_type: 'image/jpeg',
  }),
}));

const notes: string[] = [];
let tracks: EventTarget[] = [];
Object.defineProperties(HTMLVideoElement.prototype, {
  videoWidth: { value: 4 },
  videoHeight: { value: 3 },
  srcObject: { writable: true, value: null },
});
Object.defineProperty(navigator, 'mediaDevices', {
  value: {
    async getUserMedia() {
      // An `EventTarget`, so that a test can send it `ended`; `muted` is set on it the same way.
      // Each opening of the camera replaces `tracks`, so `tracks[0]` is the newest track.
      const track = Object.assign(new EventTarget(), { stop() {}, getSettings: () => ({}) });
      tracks = [track];
      return { getTracks: () => [track] };
    },
    enumerateDevices: async () => [],
  },
});
vi.stubGlobal(
  'Notification',
  class {
    static permission = 'granted';
    constructor(_: string, { body }: { body: string }) {
      notes.push(body);
    }
  },
);

let host: Host;
/** What the model finds, one picture after the other; a text is a failure. */
let found: (RoboticsErAnalysis | string)[];
let asked: number;
beforeEach(async () => {
  notes.length = asked = 0;
  host = await openHost();
  host.bridge.handle(inspectionChannels.roboticsErAnalyze, async () => {
    // The answers go round: with three entries, the fourth request gets the first one again.
    const result = found[asked++ % found.length]!;
    if (typeof result === 'string') return { ok: false, message: result };
    return { ok: true, result, model: '', raw_text: '', key_source: 'platform' };
  });
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  host.kill();
});

async function open() {
  const page = await host.openWindow(async () => ({
    ...(await import('../../inspection/page/inspection.ts')),
    ...(await import('../../inspection/page/camera.ts')),
    ...(await import('./watch.ts')),
  }));
  page.plantName.value = '';
  await page.toggleCamera();
  expect(page.statusLine.value).toMatch('Camera live');
  return page;
}

const safety = (status: string, ...hazards: string[]) => ({ safety: { status, hazards } });
const SECOND = 1000;
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * SECOND);

test('an hour of watching tells of each change once, however often a picture cannot be looked at', async () => {
  const page = await open();
  page.plantName.value = 'Bay 3';
  page.watchInterval.value = 8;
  const calm = Array.from({ length: 100 }, () => safety('compliant'));
  const oil = Array.from({ length: 49 }, () => safety('hazard', 'Oil'));
  found = [...calm, 'Busy', ...oil, safety('hazard', 'Oil', 'Fire'), ...calm, ...calm, ...calm];
  // Not awaited: this promise settles only when the watch ends.
  void page.toggleWatch();
  // A look every 8 s from second 0 on makes 450, the last at second 3592; second 3600 would bring
  // one more. The list holds 100 + 1 + 49 + 1 + 300 = 451 answers, so it does not start over.
  await pass(3600 - 1);
  expect(asked).toBe(450);
  // `Busy` leaves the last seen result in place, so the first oil answer is still compared with a
  // compliant one, and the next 48 are silent.
  expect(notes).toEqual([
    'Bay 3: safety → hazard — Oil',
    'Bay 3: safety → hazard — Oil; Fire',
    'Bay 3: safety → compliant',
  ]);
  expect(page.safetyAlert.value?.level).toBe('compliant');
  expect([page.front.value, page.currentFrame.value?.name]).toEqual([
    'live',
    expect.stringMatching('watch-450-'),
  ]);

  await page.toggleWatch();
  expect(page.statusLine.value).toBe('Watch stopped');
  await pass(60);
  expect(asked).toBe(450);
});

test('a failure leaves what was found before; the person may look at a picture, and a result ends that', async () => {
  const page = await open();
  found = [safety('watch'), 'Busy', safety('watch')];
  void page.toggleWatch();
  await pass(1);
  page.pickFrame(0);
  await pass(15);
  expect([page.shownResult.value?.safety, page.statusLine.value, page.front.value]).toEqual([
    safety('watch').safety,
    'Busy',
    'still',
  ]);
  // The wait that began at second 15 is already fixed at 15 s, so the third look comes at second
  // 30. Only after it do the 8 s hold, with the fourth look at 38.
  page.watchInterval.value = 8;
  await pass(15);
  expect(page.front.value).toBe('live');
  await pass(8);
  expect(asked).toBe(4);
});

test('while the camera alone is in view, a still of it is looked at, not the picture from before', async () => {
  const page = await open();
  found = [safety('compliant')];
  await page.analyzeView();
  expect(page.currentFrame.value?.name).toMatch(/^camera-/);
  await page.toggleCamera();
  await page.toggleCamera();
  const before = page.currentFrame.value;
  await page.analyzeView();
  expect(page.currentFrame.value).not.toBe(before);
  const taken = page.currentFrame.value;
  await page.analyzeView();
  expect([page.currentFrame.value, asked]).toEqual([taken, 3]);
});

test('a picture that nobody answers for is given up after a minute, and the next one is looked at', async () => {
  // Fake timers do not drive the platform's own `AbortSignal.timeout`, so the limit is rebuilt on
  // `setTimeout`, which they do.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const limit = new AbortController();
    setTimeout(() => limit.abort(), ms);
    return limit.signal;
  });
  const page = await open();
  host.bridge.handle(inspectionChannels.roboticsErAnalyze, () => {
    asked++;
    return new Promise<never>(() => {});
  });
  void page.toggleWatch();
  // At second 60 the answer's limit runs out, and as nothing was seen since second 0,
  // `warnIfBlind` is due as well and appends the retry text to its own. The next look follows at
  // second 75.
  await pass(61);
  expect([asked, page.statusLine.value]).toEqual([
    1,
    'Nothing seen for a minute — Watch #1: no answer within a minute — retrying…',
  ]);
  await pass(15);
  expect([asked, page.statusLine.value]).toEqual([2, 'Watch #2 — analyzing…']);
});

test('a camera that hangs, or a platform that is gone, is told of once', async () => {
  const page = await open();
  found = [safety('compliant')];
  void page.toggleWatch();
  await pass(1);
  Object.assign(tracks[0]!, { muted: true });
  // The looks at 15, 30 and 45 fail, but less than a minute after the good one at 0. The one at 60
  // warns and sets `lookedAt` to infinity, so those at 75, 90 and 105 add nothing.
  await pass(50);
  expect([asked, notes]).toEqual([1, []]);
  await pass(60);
  expect(notes.splice(0)).toEqual([
    expect.stringMatching(/^Nothing seen for a minute — Watch #\d+: camera not ready/),
  ]);
  expect(page.laterFailure.value).toMatch('Nothing seen');
  Object.assign(tracks[0]!, { muted: false });
  await pass(15);
  expect(page.statusLine.value).toMatch('Done');
  found = ['Busy'];
  // The look at second 120 worked and restarted the minute. Failures from 135 on lead to one
  // warning, at 180, with the status line's `Busy` as its reason.
  await pass(180);
  expect(notes).toEqual(['Nothing seen for a minute — Busy']);
});

test('the same picture again is no look at the scene', async () => {
  const page = await open();
  found = [safety('compliant')];
  void page.toggleWatch();
  await pass(1);
  view.isFrozen = true;
  await pass(90);
  view.isFrozen = false;
  expect([asked, page.laterFailure.value]).toEqual([1, expect.stringMatching('Nothing seen for a minute')]);
});

test('without an own key a picture is looked at each second, and the end of the camera ends that', async () => {
  const page = await open();
  found = [safety('compliant')];
  page.watchMode.value = 'live';
  void page.toggleWatch();
  // The kind is settled only after the host has answered the attempt to start a live session, so
  // it has to be waited for.
  await expect.poll(() => page.watchKind.value).toBe('lite');
  await pass(9.5);
  expect(asked).toBe(10);
  tracks[0]!.dispatchEvent(new Event('ended'));
  expect(page.watchKind.value).toBeUndefined();
  expect(page.statusLine.value).toMatch('The camera was disconnected');
  expect(notes).toEqual(['Watch stopped — camera offline.']);
  await pass(9);
  expect(asked).toBe(10);
  await page.toggleWatch();
  expect(page.statusLine.value).toBe('Open Camera before starting Watch.');
});

test('a live session that gets ready tells of the status alone; one that does not is given up', async () => {
  let frames = 0;
  let isRunning = false;
  const { handle, push, newest } = host.bridge;
  handle(watchChannels.roboticsErLiveWatchStart, () => {
    isRunning = true;
    return { model: 'm', key_source: 'user' };
  });
  handle(watchChannels.roboticsErLiveWatchStop, () => {
    isRunning = false;
    return {};
  });
  handle(watchChannels.roboticsErLiveWatchPushFrame, () => {
    frames++;
    return {};
  });
  const page = await open();
  const tell = async (event: RoboticsErLiveWatchEvent) => {
    push(newest(), watchChannels.onRoboticsErLiveWatchEvent, event);
    await pass(1);
  };
  const say = (text: string) => tell({ type: 'text', text, model: 'm' });

  page.watchMode.value = 'live';
  void page.toggleWatch();
  // Without a `ready` event the watch stays at `connecting`, where no frame is pushed. The loop
  // checks once a second and gives up at second 20, which stops the session in the host too.
  await pass(19);
  expect([page.statusLine.value, frames]).toEqual(['Connecting Live ER 2 (m)…', 0]);
  await pass(2);
  expect(page.statusLine.value).toBe('Live ER 2 was not ready after 20 seconds — watch stopped.');
  expect(isRunning).toBe(false);
  expect(notes.splice(0)).toEqual([page.statusLine.value]);

  void page.toggleWatch();
  await pass(1);
  await tell({ type: 'ready', model: 'm', message: 'Ready' });
  await pass(10);
  expect(frames).toBeGreaterThan(8);
  for (const text of ['Compliant.', 'Hazard: oil.', 'Oil there, a hazard.', 'Compliant: no hazard.'])
    await say(text);
  // The first text has nothing earlier to differ from. The third words the hazard differently, but
  // in live texts the status alone counts, so four texts give two alerts.
  expect(notes).toEqual(['Plant: safety → hazard — Hazard: oil', 'Plant: safety → compliant']);
  expect(page.statusLine.value).toBe('Live watch #4 · m');
  expect(page.currentFrame.value?.name).toMatch(/^live-/);
  await tell({ type: 'error', message: 'Quota used up.' });
  // Frames still go out, yet pushing one is no look: in a live session only a text that was
  // understood moves `lookedAt`. The error stays in `live.problem` and returns in the warning and
  // in the closing message.
  await pass(60);
  expect(notes.at(-1)).toBe('Nothing seen for a minute — Quota used up.');
  await tell({ type: 'closed', message: 'Live API session closed.' });
  expect(page.statusLine.value).toBe('Live API session closed. Quota used up.');
  expect(notes.at(-1)).toBe(page.statusLine.value);
  expect([page.watchKind.value, isRunning]).toEqual([undefined, false]);
});
