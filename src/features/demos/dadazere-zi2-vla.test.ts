/*
 * Drives the demo's server over HTTP, each test with a project of its own, and judges it by its
 * answers and by what `/api/state` then reports. The steps build on one another: a plan makes the
 * intent, forwarding hands it to the partner, and a tote is counted only once time has passed.
 * Counts start from 12 totes, so an expected 13 or 14 stands for one or two finished runs.
 * Automatic runs take the same path, set off by motion instead of by requests.
 */
import { expect, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';

type Project = Awaited<ReturnType<typeof startProject>>;

const stateOf = (project: Project) => project.get('/api/state');
const phaseOf = async (project: Project) => (await stateOf(project)).phase as string;
/**
 * Events come newest first, which is why `boot` stands at the end of the expected lists.
 */
const kindsOf = async (project: Project) =>
  (await stateOf(project)).events.map(({ kind }: { kind: string }) => kind) as string[];

test('by hand a tote goes from the camera to the partner robot, and is counted', async () => {
  const project = await startProject('dadazere-zi2-vla', { random: [0.5] });
  expect(project.seeded).toBe('Seeded data/cell.json\n');
  // The same lack of an intent is a 404 for whoever forwards, but only a message for whoever
  // merely looks.
  expect(await project.post('/api/vla-handoff/forward')).toEqual({
    status: 404,
    ok: false,
    message: 'No VLA intent — Plan + VLA first.',
  });
  expect(await project.get('/api/vla-handoff')).toMatchObject({
    message: 'No VLA intent yet — run Plan + VLA.',
  });
  expect(await project.post('/api/analyze')).toMatchObject({ inspection: { kind: 'robotics_er_analyze' } });
  expect(await project.post('/api/plan')).toMatchObject({
    vlaIntent: { kind: 'vla_handoff_intent', robot_step_count: 2 },
  });
  expect(await project.post('/api/vla-handoff/forward')).toMatchObject({ ack: { status: 'accepted' } });
  // The partner has accepted but is still at work; the phase becomes `complete` only after the
  // wait below.
  expect(await stateOf(project)).toMatchObject({ phase: 'forwarded', partner: { executing: true } });
  await project.pass(5);
  expect(await phaseOf(project)).toBe('complete');
  expect(await kindsOf(project)).toEqual(['kpi', 'oem', 'vla', 'plan', 'er2', 'boot']);
  // One run on top of the initial 12 totes makes 13.
  expect(await project.get('/api/kpi-export')).toMatchObject({
    kpi: {
      kind: 'robotics_er_kpi',
      metrics: {
        cycle_time_sec: 5.4,
        totes_handled: 13,
        uptime_pct: 99.4,
        inspect_count: 49,
        forward_ok: 12,
      },
      fleet_online: 3,
      fleet_total: 4,
    },
  });
});

test('motion in front of the camera runs it all, again and again, until the trigger is off', async () => {
  const project = await startProject('dadazere-zi2-vla', { random: [0.5] });
  const totes = async () => (await stateOf(project)).kpi.totesHandled;
  expect(await project.post('/api/motion-simulate')).toMatchObject({
    status: 400,
    message: 'Enable motion trigger first.',
  });
  await project.post('/api/motion-trigger', { enabled: true });
  // Nothing is posted after the trigger is on, so both runs, from 12 to 14, start by themselves.
  await project.until(async () => (await totes()) === 14);
  const kinds = await kindsOf(project);
  // With the newest first, the last eight are the oldest: the start, the motion and the whole
  // first run. What the second run added stands before them and is cut off.
  expect(kinds.slice(-8)).toEqual(['kpi', 'oem', 'vla', 'plan', 'er2', 'motion', 'motion', 'boot']);
  // Without a body, a trigger that is on goes off.
  expect(await project.post('/api/motion-trigger')).toMatchObject({ motionTrigger: { enabled: false } });
  await project.pass(60);
  expect(await totes()).toBe(14);
});

/** What a step means for a run that has just begun: it leads to `phase`, and then so many totes are done. */
test.each([
  ['analyze', { phase: 'analyzed', totes: 12 }],
  ['reset', { phase: 'idle', totes: 12 }],
  ['plan', { phase: 'complete', totes: 13 }],
  ['motion-trigger', { phase: 'complete', totes: 13 }],
])('%s during an automatic run: it goes on or is called off', async (step, { phase, totes }) => {
  const project = await startProject('dadazere-zi2-vla', { random: [0.99] });
  await project.post('/api/motion-trigger', { enabled: true });
  await project.post('/api/motion-simulate');
  // The refusal proves that the first run is still under way when the step arrives.
  expect(await project.post('/api/motion-simulate')).toMatchObject({
    status: 409,
    message: 'Auto pipeline already running.',
  });
  // Analyzing or resetting calls the run off, so the count stays at 12; planning or switching the
  // trigger lets it finish, which makes 13.
  await project.post(`/api/${step}`);
  // Off by name, since otherwise new motion could start another run during the wait and spoil the
  // count.
  await project.post('/api/motion-trigger', { enabled: false });
  await project.pass(60);
  expect(await stateOf(project)).toMatchObject({
    phase,
    kpi: { totesHandled: totes },
    motionTrigger: { autoRunning: false },
  });
});

test('a robot that has its intent finishes, whatever is reset', async () => {
  const project = await startProject('dadazere-zi2-vla');
  await project.post('/api/plan');
  await project.post('/api/vla-handoff/forward');
  // Forwarded twice from one plan, so two totes are due: 12 + 2 = 14.
  await project.post('/api/vla-handoff/forward');
  await project.post('/api/reset');
  expect(await stateOf(project)).toMatchObject({
    phase: 'idle',
    vlaIntent: null,
    partner: { lastAck: null },
  });
  // The reset emptied the intent and the acknowledgement, yet the work already handed over still
  // sets the phase and the count when it ends.
  await project.pass(5);
  expect(await stateOf(project)).toMatchObject({
    phase: 'complete',
    vlaIntent: null,
    kpi: { totesHandled: 14 },
  });
});

test('after a restart nothing is under way, and the trigger sees motion again', async () => {
  const project = await startProject('dadazere-zi2-vla');
  await project.post('/api/motion-trigger', { enabled: true });
  await project.post('/api/motion-simulate');
  await project.pass(4);
  expect(await phaseOf(project)).toBe('forwarded');
  // Stopped halfway, with the partner at work; the same project then starts again from what it had
  // stored.
  await project.stop();
  await project.start();
  expect(await stateOf(project)).toMatchObject({
    phase: 'idle',
    inspection: null,
    taskPlan: null,
    vlaIntent: null,
    partner: { executing: false, lastAck: null },
    motionTrigger: { enabled: true, autoRunning: false },
  });
  // The trigger stayed on through the restart, so a new run comes without any request.
  await project.until(async () => (await phaseOf(project)) === 'complete');
});

test('a file that lacks nearly everything works, and pages hear of it without a name', async () => {
  // Here `gateways` is a number where a list belongs; the last check finds a list in its place.
  const files = { 'data/cell.json': '{ "phase": "idle", "fleet": { "gateways": 3 } }' };
  const project = await startProject('dadazere-zi2-vla', { files });
  // An event without a name reaches the plain `message` handler of an `EventSource`; a named one
  // would need a listener of its own.
  const [message] = await project.stream(1);
  expect(message).toMatchObject({ event: '', data: { phase: 'idle', kpi: { totesHandled: 12 } } });
  // The order matters: forwarding before a plan would be answered with 404.
  for (const step of ['analyze', 'plan', 'vla-handoff/forward', 'reset']) {
    expect(await project.post(`/api/${step}`)).toMatchObject({ ok: true });
  }
  const { fleet } = await project.get('/api/fleet');
  expect(fleet.gateways[0]).toMatchObject({ id: 'gw-bay-a', phase: 'idle', active: true });
});
