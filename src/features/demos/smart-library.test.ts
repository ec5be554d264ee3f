/*
 * Drives the smart-library demo from outside, over its HTTP API and its event stream. Each test
 * starts a project of its own, so nothing a test changes reaches the next. Where a course of
 * events matters, `random` scripts the draws; where the zones matter, `files` brings its own
 * `data/library.json`. The helpers fetch afresh at each call, and `until` repeats a check for
 * states that take time to come.
 */
import { expect, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';

/**
 * The answers are cast to this shape, not checked: a field the server renames reads as undefined
 * and fails only where a test compares it.
 */
interface Zone {
  readonly id: string;
  readonly type: string;
  readonly temp_c: number;
  readonly humidity: number;
  readonly noise_db: number;
  readonly seats_used: number;
  readonly seats_total: number;
  readonly lights_pct: number;
  readonly status: string;
}

type Project = Awaited<ReturnType<typeof startProject>>;
const zonesOf = async (project: Project) => (await project.get('/api/zones')).zones as Zone[];
/**
 * Newest first: the tests take entry 0 as what happened last.
 */
const alertsOf = async (project: Project) =>
  (await project.get('/api/alerts')).alerts as { id: number; severity: string; message: string }[];

test('a page hears at once of four zones, each from the seed', async () => {
  const project = await startProject('smart-library', { random: [0.5] });
  expect(project.seeded).toBe('Seeded CampusSense zones: 4\n');
  // One message is enough: the zones must be in the first, not only in a later one.
  const [message] = await project.stream(1);
  expect(message!.event).toBe('telemetry');
  const zones = message!.data.zones as Zone[];
  expect(zones.map(({ id }) => id)).toEqual(['READING-HALL', 'STUDY-ZONE-B', 'COMPUTER-LAB', 'PERIODICALS']);
  expect(zones[0]).toMatchObject({ noise_db: 38, seats_used: 62, status: 'comfortable' });
  expect(await project.get('/api/health')).toMatchObject({ ok: true, name: 'CampusSense Library' });
  // `fetch` follows redirects, so `url` is where the bare address ended up.
  expect((await fetch(project.url)).url).toBe(`${project.url}/dashboard.html`);
});

test('a zone gets too loud, stays so until staff acknowledge it, and is told of', async () => {
  // Every draw is a noise event's, and picks the first zone.
  const project = await startProject('smart-library', { random: [0.45, 0.2] });
  const hall = async () => (await zonesOf(project))[0]!;
  await project.until(async () => (await hall()).status === 'attention');
  // A reading zone is at warning with 43 dB and at attention with 47, as the table in the next
  // test has it.
  expect((await hall()).noise_db).toBeGreaterThan(46);
  expect((await alertsOf(project))[0]).toMatchObject({
    severity: 'critical',
    message: 'Main Reading Hall: noise level too high for study — send staff to quiet the area',
  });
  const { zone } = await project.post('/api/zones/READING-HALL/ack');
  expect(zone).toMatchObject({ noise_db: 38, temp_c: 23, status: 'comfortable' });
  // The acknowledgement is an alert too, and now stands before the critical one.
  const [last] = await alertsOf(project);
  expect(last?.message).toBe('Main Reading Hall: staff acknowledged — conditions returning to normal');
  // Ids are case-sensitive: `READING-HALL` was found just above.
  expect(await project.post('/api/zones/reading-hall/ack')).toEqual({
    status: 404,
    ok: false,
    message: 'Zone not found',
  });
});

test('a zone is called what its readings are', async () => {
  // Pairs sit on both sides of a limit: 42 and 43 dB, humidity 56 and 57, 70 and 71 of 80 seats
  // (87.5% and 88.75%). With 0 of 0 seats a share cannot be divided out, and the zone must still
  // be comfortable.
  const cases: [string, object, string][] = [
    ['at its limits', { noise_db: 42, seats_used: 70, humidity: 56 }, 'comfortable'],
    ['a little loud', { noise_db: 43 }, 'warning'],
    ['crowded', { seats_used: 71 }, 'warning'],
    ['damp', { humidity: 57 }, 'warning'],
    ['too loud', { noise_db: 47 }, 'attention'],
    ['without seats', { seats_used: 0, seats_total: 0 }, 'comfortable'],
    ['of an unknown type', { type: 'roof', noise_db: 47 }, 'attention'],
  ];
  // Comfortable in each reading, so that a row's own change is the sole reason for its status.
  const usual = { type: 'reading', temp_c: 23, humidity: 48, noise_db: 38, seats_used: 60, seats_total: 80 };
  const zones = cases.map(([id, change]) => {
    // `change` comes last and wins, even over `type`. The row's label is the id, so a failure
    // names its case.
    const zone = { id, ...usual, ...change };
    // At its baselines nothing drifts.
    return { ...zone, baseline_hum: zone.humidity, baseline_noise: zone.noise_db };
  });
  const files = { 'data/library.json': JSON.stringify({ zones, alerts: [] }) };
  const project = await startProject('smart-library', { files, random: [0.5] });
  const called = (await zonesOf(project)).map(({ id, status }) => [id, status]);
  expect(called).toEqual(cases.map(([id, _, status]) => [id, status]));
});

test('a full zone that staff have acknowledged stays so, until its noise is a reason of its own', async () => {
  const hall = { id: 'HALL', name: 'Hall', type: 'reading', seats_used: 80, seats_total: 80, noise_db: 38 };
  // 80 of 80 seats is past the limit while 38 dB is quiet: the seats alone make the warning.
  const zones = [{ ...hall, temp_c: 23, humidity: 48, baseline_noise: 38 }];
  const files = { 'data/library.json': JSON.stringify({ zones, alerts: [] }) };
  // The seats stay taken, and then it gets loud.
  const project = await startProject('smart-library', { files, random: [0.45] });
  const status = async () => (await zonesOf(project))[0]!.status;
  expect(await status()).toBe('warning');
  await project.post('/api/zones/HALL/ack');
  // Six messages in a row: an acknowledgement that held for one update only would show a warning
  // among them.
  const heard = await project.stream(6);
  expect(heard.map(({ data }) => (data.zones as Zone[])[0]!.status)).toEqual(Array(6).fill('comfortable'));
  await project.until(async () => (await status()) === 'attention');
});

test('a nearly full zone fills up, and students are sent elsewhere', async () => {
  // 73 of 80 seats is 91.25%, so it starts as a warning. Temperature, humidity and baselines are
  // left out, and the project has to run without them.
  const hall = { id: 'HALL', name: 'Hall', type: 'reading', seats_used: 73, seats_total: 80, noise_db: 38 };
  const files = { 'data/library.json': JSON.stringify({ zones: [hall], alerts: [] }) };
  const env = { EVENT_INTERVAL_SEC: '0' };
  const project = await startProject('smart-library', { files, random: [0.5], env });
  // Exactly 80: the seven free seats go, and no more.
  await project.until(async () => (await zonesOf(project))[0]!.seats_used === 80);
  expect((await alertsOf(project))[0]).toMatchObject({
    severity: 'warning',
    message: 'Hall is nearly full — direct students to open seats',
  });
});

test('through a long day every reading stays in its bounds, and each zone gets loud once', async () => {
  const project = await startProject('smart-library', { env: { EVENT_INTERVAL_SEC: '0' } });
  // A set, so a zone that gets loud twice counts once.
  const loud = new Set<string>();
  await project.until(async () => {
    // One answer for the three lists, so they belong to the same moment. The bounds are checked at
    // each poll, not just at the end.
    const { zones, alerts, history } = await project.get('/api/telemetry');
    for (const zone of zones as Zone[]) {
      expect(zone.temp_c).toBeLessThanOrEqual(28.2);
      expect(zone.humidity).toBeLessThanOrEqual(58);
      expect(zone.noise_db).toBeLessThanOrEqual(68);
      expect(zone.seats_used).toBeGreaterThanOrEqual(0);
      expect(zone.seats_used).toBeLessThanOrEqual(zone.seats_total);
      expect(zone.lights_pct).toBeGreaterThanOrEqual(35);
      if (zone.status === 'attention') loud.add(zone.id);
    }
    // Telemetry carries at most 12 alerts; the list of its own, checked last, may hold 40.
    expect(alerts.length).toBeLessThanOrEqual(12);
    expect(history.length).toBeLessThanOrEqual(20);
    return loud.size === 4;
  });
  expect((await alertsOf(project)).length).toBeLessThanOrEqual(40);
});

test('without zones it runs on', async () => {
  const files = { 'data/library.json': '{ "zones": [], "alerts": [], "updatedAt": null }' };
  const env = { EVENT_INTERVAL_SEC: '0' };
  const project = await startProject('smart-library', { files, env });
  // Four messages have to come although there is no zone for an event to pick.
  await project.stream(4);
  // Empty arrays match only empty ones here, so no alert may come up either.
  expect(await project.get('/api/telemetry')).toMatchObject({ zones: [], alerts: [] });
});
