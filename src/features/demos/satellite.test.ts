/*
 * Runs the satellite demo as a real project and checks its passes, its alerts and the operator's
 * two actions, reacquire and acknowledge. Tests read the whole store from the event stream, or
 * single parts from the HTTP replies. Fixed random draws make the readings exact, while the long
 * runs check only limits and order. A special starting state is a seeded mission file with some
 * parts changed, given to a second project. Subsystems are looked up by position in places, so
 * their order in the seed matters here.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';

type Project = Awaited<ReturnType<typeof startProject>>;

/** How each subsystem is, by its id. */
const statesOf = async (project: Project) =>
  Object.fromEntries(
    (await project.get('/api/subsystems')).map(({ id, status }: Record<string, string>) => [id, status]),
  );

async function startWith(change: Record<string, object>, options = {}): Promise<Project> {
  const seeded = await startProject('satellite');
  const store = JSON.parse(seeded.readFile('data/mission.json'));
  // Keys are the parts of the mission file, such as telemetry. The merge is shallow and fits only
  // parts that exist as objects; the other fields of a part keep their seeded values.
  for (const [part, values] of Object.entries(change)) Object.assign(store[part], values);
  return startProject('satellite', { files: { 'data/mission.json': JSON.stringify(store) }, ...options });
}

/**
 * The parts of a streamed message that these tests read. Most stay loosely typed because
 * toMatchObject checks their fields.
 */
interface Store {
  readonly mission: { readonly pass_state: string };
  readonly telemetry: object;
  readonly ground: object;
  readonly subsystems: readonly object[];
  readonly history: readonly object[];
  readonly alerts: readonly object[];
}

/** The store after so many ticks. */
const after = async (project: Project, ticks: number) =>
  (await project.stream(ticks + 1)).at(-1)!.data as unknown as Store;

test('the first tick of a pass moves the craft, the link and the antenna', async () => {
  const project = await startProject('satellite', { random: [0.5] });
  expect(project.seeded).toBe('Seeded OrbitLink mission with 6 subsystems\n');
  // Two messages are read for one tick, as the first one counts as the state before it.
  const { mission, telemetry, ground, subsystems, history } = await after(project, 1);
  expect(mission.pass_state).toBe('TRACKING');
  expect(telemetry).toMatchObject({
    solar_w: 44,
    battery_pct: 87.5,
    bus_temp_c: 18.6,
    roll: 0.1,
    pitch: -0.07,
    yaw: 0.18,
    uptime_sec: 482192,
    rssi_dbm: -80.2,
    snr_db: 16.4,
    downlink_kbps: 143.4,
    packets_ok: 18435,
    packets_drop: 3,
  });
  expect(ground).toMatchObject({ antenna_el: 42.3, antenna_az: 119.2, tracking_lock: true });
  // Positions 2 and 3 are the attitude and imager subsystems; a reordered seed would break these
  // lines and the later ones that read position 3.
  expect(subsystems[2]).toMatchObject({ metric_label: 'Attitude err', metric_value: 0.35 });
  expect(subsystems[3]).toMatchObject({ metric_label: 'Imager', metric_value: 28.5, status: 'nominal' });
  expect(history).toHaveLength(1);
});

test('what is lost fades, and comes back with Reacquire', async () => {
  // The signal starts from a round -80 dBm, so that the fade can be read off: two ticks later it
  // is at -92, which is 12 dB lower.
  const change = { mission: { pass_state: 'LOS' }, telemetry: { rssi_dbm: -80 } };
  const project = await startWith(change, { random: [0.5] });
  const { telemetry, ground } = await after(project, 2);
  expect(telemetry).toMatchObject({ downlink_kbps: 19.8, rssi_dbm: -92, snr_db: 14.2 });
  expect(ground).toMatchObject({ tracking_lock: false, antenna_el: 39.6 });
  // The two subsystems judge the loss differently: a weak signal puts COMMS on watch, while the
  // ground station without its lock is at fault.
  expect(await statesOf(project)).toMatchObject({ COMMS: 'watch', GS: 'fault' });

  const { ok, store } = await project.post('/api/reacquire');
  expect(ok).toBe(true);
  expect(store.mission.pass_state).toBe('TRACKING');
  expect(store.telemetry).toMatchObject({ rssi_dbm: -81.5, downlink_kbps: 125, snr_db: 14 });
  expect(store.alerts[0].message).toBe('Operator reacquire — antenna slew complete, link restored.');
  expect(await statesOf(project)).toMatchObject({ COMMS: 'nominal', GS: 'nominal' });
});

// One draw decides which event happens. The rolls 0.5 and 0.6 belong to different events, so a
// boundary lies between them and leaves little room for shifting the ranges.
test.each([
  [0.1, 'COMMS', 'LOS — signal lost below horizon. Standing by for next AOS.'],
  [0.5, 'PAYLOAD', 'Payload thermal spike — imager heaters cycling.'],
  [0.6, 'EPS', 'Battery step-down during eclipse — monitoring recovery.'],
  [0.9, 'GS', 'AOS — auto-track reacquired. Carrier lock confirmed.'],
])('a roll of %d tells of %s', async (roll, source, message) => {
  const env = { EVENT_INTERVAL_SEC: '0' };
  const project = await startProject('satellite', { env, random: [roll] });
  expect((await after(project, 2)).alerts[0]).toMatchObject({ source, message });
});

test('Acknowledge takes the alerts of a subsystem away and helps it', async () => {
  const project = await startWith({ telemetry: { battery_pct: 40, bus_temp_c: 24.6 } }, { random: [0.5] });
  // The spaces check that the source is trimmed before it is matched.
  await project.post('/api/acknowledge', { source: ' EPS ' });
  await project.post('/api/acknowledge', { source: 'PAYLOAD' });
  // Without a source the call must change nothing: the COMMS alert is still there below.
  await project.post('/api/acknowledge');
  const { telemetry, alerts, subsystems } = await project.get('/api/telemetry');
  // Acknowledging also mends the reading behind the trouble: the battery goes from 40 to 62 and
  // the bus from 24.6 to 22.
  expect(telemetry).toMatchObject({ battery_pct: 62, bus_temp_c: 22 });
  expect(alerts.map(({ source }: { source: string }) => source)).toEqual(['COMMS']);
  expect(subsystems[3]).toMatchObject({
    status: 'nominal',
    tip: 'Anomaly acknowledged — returning to nominal.',
  });
});

test('what is acknowledged stays so until it has been good and turns bad again', async () => {
  const env = { EVENT_INTERVAL_SEC: 'never' };
  const change = { telemetry: { bus_temp_c: 30 } };
  const project = await startWith(change, { env, random: [0.48] });
  const payload = async () => (await project.get('/api/subsystems'))[3];
  // The warm bus has to show as watch first; otherwise the acknowledgement would have nothing to
  // silence and the checks after it would prove nothing.
  await project.until(async () => (await payload()).status === 'watch');
  await project.post('/api/acknowledge', { source: 'PAYLOAD' });
  await after(project, 3);
  expect(await payload()).toMatchObject({
    status: 'nominal',
    tip: 'Anomaly acknowledged — returning to nominal.',
  });
  // Still too warm for a bus that nobody has acknowledged.
  expect((await payload()).metric_value).toBeGreaterThan(30);

  // The order matters. At 18 the bus is good and the acknowledgement lapses, so the same 30 that
  // was silenced before must now show as watch. Without the first step the subsystem could rightly
  // stay nominal.
  for (const [bus_temp_c, status] of [
    [18, 'nominal'],
    [30, 'watch'],
  ] as const) {
    // The server is stopped before its file is edited, so that no tick writes over the new
    // temperature. Only the temperature changes; whatever else the store remembers is carried
    // through the restart.
    await project.stop();
    const store = JSON.parse(project.readFile('data/mission.json'));
    store.telemetry.bus_temp_c = bus_temp_c;
    writeFileSync(join(project.folder, 'data/mission.json'), JSON.stringify(store));
    await project.start();
    await after(project, 1);
    expect((await payload()).status).toBe(status);
  }
});

test('what nobody acknowledges ends by itself', async () => {
  const change = { telemetry: { battery_pct: 30, bus_temp_c: 43 } };
  // Nothing else happens.
  const project = await startWith(change, { env: { EVENT_INTERVAL_SEC: 'never' } });
  // The uptime bound, over 100 seconds beyond the 482192 of a first tick, keeps the wait from
  // ending in an early moment when both subsystems still look nominal.
  const isWell = async () => {
    const { EPS, PAYLOAD } = await statesOf(project);
    const { telemetry } = await project.get('/api/telemetry');
    return telemetry.uptime_sec > 482_300 && EPS === 'nominal' && PAYLOAD === 'nominal';
  };
  await project.until(isWell);
});

test('hours of passes keep 90 samples in their order, and 40 alerts', async () => {
  const project = await startProject('satellite');
  // Forty is the cap on stored alerts, so reaching it means the run was long enough to put the
  // limits to work.
  await project.until(async () => (await project.get('/api/alerts')).length === 40);
  const { history, telemetry } = await project.get('/api/telemetry');
  const times = history.map(({ at }: { at: string }) => at);
  expect(times).toHaveLength(90);
  // The default sort compares text, so this relies on timestamps whose text order is their time
  // order. The oldest sample comes first.
  expect(times).toEqual([...times].sort());
  expect(telemetry.battery_pct).toBeGreaterThanOrEqual(28);
});

// The store file exists but its parts are null, so both the running server and a reacquire must
// cope without telemetry.
test('before the first seed there is nothing to move, and nothing breaks', async () => {
  const empty = { mission: null, telemetry: null, ground: null, subsystems: [], alerts: [] };
  const files = { 'data/mission.json': JSON.stringify(empty) };
  const project = await startProject('satellite', { files });
  expect(await project.post('/api/reacquire')).toMatchObject({ ok: true, store: { telemetry: null } });
  // An unknown path gets an HTML page with status 200 and not a 404, even below /api.
  const page = await fetch(`${project.url}/api/nothing`);
  expect([page.status, page.headers.get('content-type')]).toEqual([200, 'text/html; charset=UTF-8']);
});
