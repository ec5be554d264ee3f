/*
 * Runs the launch countdown project as a real server and checks it through its HTTP API. Each test
 * starts its own project, with chosen random values, environment or data files where the outcome
 * depends on them. Requests change the countdown, `pass` and `until` let its time go by, and the
 * answers show the resulting store.
 */
import { expect, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';

const phaseOf = async (project: Awaited<ReturnType<typeof startProject>>) =>
  (await project.get('/api/launch')).countdown.phase;

test('counts from the seed to liftoff, which is logged once until the next reset', async () => {
  const project = await startProject('launch', { random: [0.9] });
  expect(project.seeded).toBe('Seeded LaunchPad with 8 systems\n');
  expect(await project.get('/api/launch')).toMatchObject({ countdown: { phase: 'HOLD', t_minus_sec: 60 } });
  expect(await project.post('/api/resume')).toMatchObject({
    ok: true,
    store: { countdown: { phase: 'RUNNING' } },
  });
  // The seed leaves 60 s on the count, so 60 s of running bring it exactly to zero.
  await project.pass(60);
  expect(await phaseOf(project)).toBe('LIFTOFF');
  // Resuming after liftoff must neither start the count again nor log a second liftoff, which the
  // filter on the events checks below.
  await project.post('/api/resume');
  await project.pass(5);
  expect(await phaseOf(project)).toBe('LIFTOFF');
  const { countdown, events } = await project.get('/api/launch');
  expect(countdown).toMatchObject({ t_minus_sec: 0, liftoff_at: expect.any(String) });
  const isLiftoff = ({ message }: { message: string }) => message.startsWith('LIFTOFF');
  expect(events.filter(isLiftoff)).toHaveLength(1);
  const { store } = await project.post('/api/reset');
  expect(store.events[0].message).toBe('Countdown reset to T-01:00.');
  expect(store).toMatchObject({ countdown: { phase: 'HOLD', t_minus_sec: 60 }, _liftoffLogged: false });
});

test('a system that drifts holds the count until somebody clears it', async () => {
  // The sixth system; not verified; drifts.
  const project = await startProject('launch', { random: [0.7, 0.5, 0.05] });
  await project.post('/api/resume');
  // The count stops by itself here: nobody posts a hold, so the phase is polled until the drift
  // has caused one.
  await project.until(async () => (await phaseOf(project)) === 'HOLD');
  const held = await project.get('/api/launch');
  expect(held.countdown).toMatchObject({
    auto_run: false,
    hold_reason: 'Payload in WATCH — hold for verification',
  });
  expect(await project.post('/api/resume')).toEqual({
    status: 400,
    ok: false,
    message: 'Cannot resume — fix NO-GO / WATCH systems first.',
  });
  const { store } = await project.post('/api/systems/PL/ack');
  expect(store.events[0]).toMatchObject({ source: 'PL', message: 'PL cleared to GO.' });
  // Clearing the system does not restart the clock. The count keeps the seconds it had when it was
  // held, and runs on only after another resume.
  expect(store.countdown).toMatchObject({ phase: 'HOLD', t_minus_sec: held.countdown.t_minus_sec });
  expect(await project.post('/api/resume')).toMatchObject({ store: { countdown: { phase: 'RUNNING' } } });
});

test('hold, abort and an unknown system do as they say; the list of events keeps 40', async () => {
  const project = await startProject('launch', { env: { COUNTDOWN_START_SEC: '90' } });
  expect(await project.get('/api/config')).toEqual({ countdownStart: 90 });
  expect(await project.post('/api/hold')).toMatchObject({
    store: { countdown: { hold_reason: 'Manual hold — Flight Director' } },
  });
  expect(await project.post('/api/systems/nobody/ack')).toMatchObject({ status: 200 });
  // Together with the other requests this logs more than the list can hold. The newest id is 44
  // while 40 entries remain, so ids go on counting when old entries drop out.
  for (let times = 0; times < 40; times++) await project.post('/api/abort');
  const { store } = await project.post('/api/reset');
  expect(store.countdown.t_minus_sec).toBe(90);
  expect(store.events).toHaveLength(40);
  expect(store.events[0].id).toBe(44);
});

test('each page hears the whole store at once, and then every change', async () => {
  const project = await startProject('launch');
  // Not awaited yet: the stream has to be open before the resume, or that change could be missed.
  const hearing = project.stream(3);
  const { store } = await project.post('/api/resume');
  const messages = await hearing;
  expect(messages.map(({ event }) => event)).toEqual(['launch', 'launch', 'launch']);
  // A tick may arrive before or after the resume, so its store may be any of the three messages.
  expect(messages.some(({ data }) => data.updatedAt === store.updatedAt)).toBe(true);
  const page = await fetch(`${project.url}/api/nothing`);
  expect([page.status, page.headers.get('content-type')]).toEqual([200, 'text/html; charset=UTF-8']);
  expect((await fetch(`${project.url}/js/dashboard.js`)).headers.get('cache-control')).toBe('no-store');
});

test.each([
  ['HOLD', 60],
  ['RUNNING', 300],
])('at its start a count of 300 s in %s is one of %i s', async (phase, left) => {
  const seeded = await startProject('launch');
  // The first run only supplies a valid data file. It is stopped before the file is read, so that
  // nothing writes to it meanwhile.
  await seeded.stop();
  const store = JSON.parse(seeded.readFile('data/launch.json'));
  // A waiting count goes back to the configured 60 s at start, while a running one keeps its 300
  // s.
  Object.assign(store.countdown, { phase, t_minus_sec: 300 });
  const project = await startProject('launch', { files: { 'data/launch.json': JSON.stringify(store) } });
  expect((await project.get('/api/launch')).countdown.t_minus_sec).toBe(left);
});
