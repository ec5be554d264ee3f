/*
 * Runs the factory-iot demo as a real project and judges it from outside, by its event stream, its
 * HTTP API and the store it writes. The `random` list replaces chance and `env` sets the pace of
 * faults, so the first two tests can expect exact numbers. The last one leaves chance alone and
 * checks only bounds, polling until enough faults have been seen. No project is shared between
 * tests.
 */
import { expect, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';

interface Machine {
  readonly id: string;
  readonly type: string;
  readonly status: string;
  readonly temp_c: number;
  readonly vibration: number;
  readonly power_kw: number;
  readonly rpm: number;
  readonly oee: number;
}

/**
 * Index 0 is the latest alert; the test of the operator's ack relies on that order.
 */
const alertsOf = async (project: Awaited<ReturnType<typeof startProject>>) =>
  (await project.get('/api/alerts')).alerts as { id: number; severity: string; message: string }[];

test('in one tick each reading drifts, is disturbed, held and rounded in this order', async () => {
  // No disturbance at all, then the strongest.
  const calm = await startProject('factory-iot', { random: [0.5] });
  const [message] = await calm.stream(1);
  expect(calm.seeded).toBe('Seeded FactoryPulse machines: 4\n');
  expect(message!.event).toBe('telemetry');
  expect(message!.data.machines).toMatchObject([
    { id: 'LINE-A-PRESS', temp_c: 44, vibration: 1.34, power_kw: 18, rpm: 620, oee: 87 },
    { id: 'LINE-A-CNC', temp_c: 39.3, vibration: 0.85, power_kw: 12.1, rpm: 2400, oee: 91 },
    { id: 'LINE-B-PACK', status: 'idle', temp_c: 30.4, vibration: 0.37, power_kw: 1.1, rpm: 0, oee: 74 },
    { id: 'LINE-B-CONV', temp_c: 29.6, vibration: 0.65, power_kw: 3.5, rpm: 180, oee: 82 },
  ]);
  const wild = await startProject('factory-iot', { random: [0.999] });
  const { machines } = (await wild.stream(1))[0]!.data;
  // Against the calm run the press moves from 44 to 44.2 degrees, from 1.34 to 1.38 in vibration,
  // from 18 to 18.2 kW and from 620 to 635 rpm.
  expect((machines as Machine[])[0]).toMatchObject({
    temp_c: 44.2,
    vibration: 1.38,
    power_kw: 18.2,
    rpm: 635,
  });
});

test('a fault strikes a running machine, and ends by itself at the eleventh tick', async () => {
  // With no wait between faults, one falls within the few messages read below.
  const env = { FAULT_INTERVAL_SEC: '0' };
  const project = await startProject('factory-iot', { env, random: [0.5] });
  const messages = await project.stream(16);
  const struck = messages.find(({ event }) => event === 'alert')!;
  expect(struck.data).toMatchObject({
    machine_id: 'LINE-A-CNC',
    severity: 'critical',
    message: 'CNC Mill A2: high temperature & vibration — inspect bearing and coolant',
  });
  // Alerts come in the same stream, so they are filtered out first; index 1 is the CNC, by the
  // order that the first test pins down.
  const mill = messages
    .filter(({ event }) => event === 'telemetry')
    .map(({ data }) => (data.machines as Machine[])[1]!);
  const from = mill.findIndex(({ status }) => status === 'fault');
  expect(mill[from]).toMatchObject({ temp_c: 54, vibration: 2.5 });
  // A fault fades from its first tick on: 54 falls to 53.6, and 2.5 to 2.42.
  expect(mill[from + 1]).toMatchObject({ temp_c: 53.6, vibration: 2.42 });
  const recovered = 'CNC Mill A2 recovered — sensors back to normal';
  await project.until(async () => (await alertsOf(project)).some(({ message }) => message === recovered));
});

test('the operator clears a fault; a machine that runs is left alone', async () => {
  const seeded = await startProject('factory-iot');
  const store = JSON.parse(seeded.readFile('data/factory.json'));
  // The store of a first project is edited and handed to a second, which so begins with a faulted
  // press and need not wait for one.
  Object.assign(store.machines[0], { status: 'fault', temp_c: 58, vibration: 3.3 });
  const files = { 'data/factory.json': JSON.stringify(store) };
  const project = await startProject('factory-iot', { files });
  const cleared = await project.post('/api/machines/LINE-A-PRESS/ack');
  expect(cleared).toMatchObject({
    ok: true,
    machine: { status: 'running', temp_c: 44, vibration: 1.3, power_kw: 18, _faultTicks: 0 },
  });
  const alerts = await alertsOf(project);
  expect(alerts[0]?.message).toBe('Hydraulic Press A1: operator cleared alert — machine resumed');
  // The second ack finds the press running, so it must add no alert: the list stays equal to the
  // one read before.
  await project.post('/api/machines/LINE-A-PRESS/ack');
  expect(await alertsOf(project)).toEqual(alerts);
  // Ids are matched by case, so the same id in lower case is unknown.
  expect(await project.post('/api/machines/line-a-press/ack')).toEqual({
    status: 404,
    ok: false,
    message: 'Machine not found',
  });
});

test('hours of faults leave every reading within its bounds, and the pack line on standby', async () => {
  const project = await startProject('factory-iot', { env: { FAULT_INTERVAL_SEC: '30' } });
  const limits: Record<string, [number, number]> = { press: [38, 52], cnc: [34, 48], conveyor: [26, 33] };
  const struck = new Set<string>();
  await project.until(async () => {
    const { machines, history } = await project.get('/api/telemetry');
    for (const { id, type, status, temp_c, oee, rpm } of machines as Machine[]) {
      expect(oee).toBeGreaterThanOrEqual(62);
      expect(oee).toBeLessThanOrEqual(98);
      // A faulted machine is excused from the limits by type: the CNC reaches 54 as it is struck,
      // above its 48. The bounds of `oee` hold for it all the same.
      if (status === 'fault') struck.add(id);
      else if (type === 'pack') expect([status, rpm]).toEqual(['idle', 0]);
      else expect([temp_c >= limits[type]![0], temp_c <= limits[type]![1]]).toEqual([true, true]);
    }
    expect(history.length).toBeLessThanOrEqual(20);
    return struck.size === 3;
  });
  expect((await alertsOf(project)).length).toBeLessThanOrEqual(40);
});
