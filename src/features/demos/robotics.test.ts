/*
 * Runs the robotics demo as a real project and checks it from outside, through its HTTP replies
 * and its event stream. Most tests fix the random draws, so that the readings after a tick can be
 * stated exactly; the long run leaves them free and checks bounds instead. Special starting states
 * are made by editing a seeded store file and starting a second project from it. The waiting is
 * done by stream, which collects a number of messages, and until, which repeats a check until it
 * holds.
 */
import { expect, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';

interface Station {
  readonly id: string;
  readonly status: string;
  readonly tip: string;
  readonly estop: boolean;
  readonly queue: number;
  readonly cycle_sec: number;
  readonly pass_pct: number;
}

type Project = Awaited<ReturnType<typeof startProject>>;
const stationsOf = async (project: Project) => (await project.get('/api/stations')).stations as Station[];
/**
 * The tests below take index 0 for the newest message, so they depend on the server listing alerts
 * newest first.
 */
const messagesOf = async (project: Project) =>
  (await project.get('/api/alerts')).alerts.map(({ message }: { message: string }) => message) as string[];

/** The line as it is seeded, with some stations changed. */
async function startWith(change: Record<number, Partial<Station>>, options = {}): Promise<Project> {
  // This project serves only to produce a seeded store, which keeps the tests free of a copy of
  // the seed data.
  const seeded = await startProject('robotics');
  const store = JSON.parse(seeded.readFile('data/line.json'));
  // Keys are positions in the list, not ids, and only the named readings are overwritten. A files
  // entry in options would replace the changed store altogether, as options are spread last.
  for (const [at, values] of Object.entries(change)) Object.assign(store.stations[at], values);
  return startProject('robotics', { files: { 'data/line.json': JSON.stringify(store) }, ...options });
}

test('in one tick each reading drifts, is disturbed, held and rounded in this order', async () => {
  const project = await startProject('robotics', { random: [0.5] });
  expect(project.seeded).toBe('Seeded LineBot stations: 4\n');
  // The very first message already shows the readings after a tick, so no second one is awaited.
  const [message] = await project.stream(1);
  expect(message!.event).toBe('telemetry');
  // A draw of 0.5 disturbs nothing, but takes a box from each queue.
  expect(message!.data.stations).toMatchObject([
    { cycle_sec: 4.2, queue: 1, pass_pct: 98, throughput: 143, status: 'running' },
    { cycle_sec: 3, queue: 0, pass_pct: 94, throughput: 138, status: 'waiting' },
    { cycle_sec: 5.6, queue: 5, pass_pct: 99, throughput: 121, status: 'running' },
    { cycle_sec: 0, queue: 0, pass_pct: 100, throughput: 0, status: 'running' },
  ]);
});

// Each row changes a single reading of the first station, so the status and tip can be traced to
// that reading: a queue of 9 only makes it wait, while 15 calls for help.
test.each([
  [{ queue: 15 }, 'help', 'Box jam or backlog — clear the belt, then resume.'],
  [{ pass_pct: 82 }, 'help', 'Too many fails — check the product or camera, then resume.'],
  [{ cycle_sec: 10.4 }, 'help', 'Station needs help — clear the fault, then resume.'],
  [{ queue: 9 }, 'waiting', 'Queue building — waiting for upstream to catch up.'],
])('with %j a robot shows %s', async (readings, status, tip) => {
  const project = await startWith({ 0: readings }, { random: [0.45] });
  expect((await stationsOf(project))[0]).toMatchObject({ status, tip });
});

// The single draw selects the event, so each roll has to stay within the range of its own event.
// If those ranges are changed in the server, these rolls must follow.
test.each([
  [0.1, 'PICK-PLACE', ': box jam on the belt — clear the path, then resume.'],
  [0.5, 'SAFETY', ': emergency stop — clear the area, then resume when safe.'],
  [0.9, 'INSPECT', ': pass rate dropped — check camera or product, then resume.'],
])('a roll of %d strikes %s, and the supervisor resumes it', async (roll, id, text) => {
  const env = { EVENT_INTERVAL_SEC: '0' };
  const project = await startProject('robotics', { env, random: [roll] });
  // Alerts arrive in the same stream as telemetry, so the strike is searched for among three
  // messages instead of expected at a fixed position.
  const struck = (await project.stream(3)).find(({ event }) => event === 'alert');
  expect(struck?.data).toMatchObject({ station_id: id, message: expect.stringContaining(text) });
  expect((await stationsOf(project)).find((station) => station.id === id)).toMatchObject({ status: 'help' });
  // The resume must clear both the status and the emergency stop. Its own message then comes
  // before that of the strike.
  const { station } = await project.post(`/api/stations/${id}/resume`);
  expect(station).toMatchObject({ status: 'running', estop: false });
  expect((await messagesOf(project))[0]).toBe(
    `${station.name}: supervisor resumed — station back to normal.`,
  );
});

test('an emergency stop that nobody clears ends by itself', async () => {
  const project = await startWith({ 3: { estop: true } }, { random: [0.5] });
  const gates = (await project.stream(17)).map(({ data }) => (data.stations as Station[])[3]!.status);
  // At least 10 of the 17 messages must show the gate in need of help, so a stop released too soon
  // fails just as one that never ends, which the next line catches.
  expect(gates.filter((status) => status === 'help').length).toBeGreaterThan(9);
  expect(gates.at(-1)).toBe('running');
  expect((await messagesOf(project))[0]).toBe('Safety Gate: area clear — emergency stop released.');
});

test('a resume knows its station by the exact id, and says so each time', async () => {
  const project = await startProject('robotics', { random: [0.5] });
  const before = await messagesOf(project);
  const { station } = await project.post('/api/stations/PACK/resume');
  expect(station).toMatchObject({ queue: 4, cycle_sec: 5.5, pass_pct: 98 });
  await project.post('/api/stations/PACK/resume');
  // The second resume finds nothing left to repair and is still recorded, hence exactly two more
  // messages.
  expect(await messagesOf(project)).toHaveLength(before.length + 2);
  // Ids are case-sensitive: 'pack' is not 'PACK'. The expected object holds the HTTP status beside
  // the fields of the reply.
  expect(await project.post('/api/stations/pack/resume')).toEqual({
    status: 404,
    ok: false,
    message: 'Station not found',
  });
});

test('through a day unattended the line keeps going: no station stands still for good', async () => {
  const project = await startProject('robotics');
  const seen = new Map<string, Set<string>>();
  // The bounds are checked at each poll, so a reading that strays in between polls can go unseen,
  // but one that is seen ends the test at once.
  await project.until(async () => {
    for (const { id, status, queue, pass_pct } of await stationsOf(project)) {
      expect(queue).toBeLessThanOrEqual(16);
      expect(pass_pct).toBeGreaterThanOrEqual(80);
      seen.set(id, (seen.get(id) ?? new Set()).add(status));
    }
    // PACK is left out, as the three rolls tested above strike only these stations. The loop has
    // just entered all the ids of the reply, which is what the non-null assertions rely on.
    return ['PICK-PLACE', 'INSPECT', 'SAFETY'].every(
      (id) => seen.get(id)!.has('help') && seen.get(id)!.has('running'),
    );
  });
  // Exactly 20 entries shows that the history in the reply is capped, after a run long enough to
  // fill it.
  expect((await project.get('/api/telemetry')).history).toHaveLength(20);
});

test('without stations it runs on', async () => {
  const files = { 'data/line.json': '{ "stations": [], "alerts": [], "updatedAt": null }' };
  const project = await startProject('robotics', { files, env: { EVENT_INTERVAL_SEC: '0' } });
  // With an interval of 0 events fall due while there is no station to strike. The stream must
  // still deliver, and no alert may appear.
  await project.stream(4);
  expect(await project.get('/api/telemetry')).toMatchObject({ stations: [], alerts: [] });
});
