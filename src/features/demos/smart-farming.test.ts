/*
 * Runs the smart-farming demo as a real project and checks it through its HTTP replies and event
 * stream. The first tests follow a low tank and a drought from the alarm to the farmer's
 * acknowledgement. The later ones look at long runs and at an empty farm. Fixed random draws are
 * used where a certain event or exact reading is needed; elsewhere the weather is left free and
 * only bounds are checked.
 */
import { expect, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';

/**
 * One type covers fields and the tank alike: a water area has a soil_moisture too, which stays at
 * 0 after an acknowledgement.
 */
interface Area {
  readonly id: string;
  readonly type: string;
  readonly soil_moisture: number;
  readonly tank_pct: number;
  readonly humidity: number;
  readonly pump_on: boolean;
  readonly status: string;
  readonly tip: string;
}

const alertsOf = async (project: Awaited<ReturnType<typeof startProject>>) =>
  (await project.get('/api/alerts')).alerts as { id: number; severity: string; message: string }[];

test('the farm starts with a low tank, and a page hears of it at once', async () => {
  const project = await startProject('smart-farming');
  expect(project.seeded).toBe('Seeded AgriSense fields: 4\n');
  const [message] = await project.stream(1);
  const fields = message!.data.fields as Area[];
  expect(message!.event).toBe('telemetry');
  expect(fields.map(({ id }) => id)).toEqual(['NORTH-FIELD', 'GREENHOUSE-A', 'ORCHARD', 'WATER-BAY']);
  // The tank is the fourth area and already needs action in the first message, so a page shows the
  // alarm without waiting for an event.
  expect(fields[3]).toMatchObject({
    status: 'act',
    tip: 'Tank low — refill soon so fields keep water.',
  });
  expect(await project.get('/api/health')).toMatchObject({ ok: true, name: 'AgriSense Farm' });
  // The fetch follows redirects, so the final address shows that the root leads to the dashboard.
  expect((await fetch(project.url)).url).toBe(`${project.url}/dashboard.html`);
});

test('a drought is told of, and handled on its card', async () => {
  // Every draw is a drought's, and picks the first area.
  const project = await startProject('smart-farming', { random: [0.45, 0.2] });
  const field = async () => (await project.get('/api/fields')).fields[0] as Area;
  // The drought comes at some later tick, so the test waits for the status before it reads the
  // alert.
  await project.until(async () => (await field()).status === 'act');
  const [drought] = await alertsOf(project);
  expect(drought).toMatchObject({
    severity: 'critical',
    message: 'North Field: soil too dry — start irrigation now to protect wheat.',
  });
  const handled = await project.post('/api/fields/NORTH-FIELD/ack');
  // The acknowledgement resets several readings at once. Moisture back at 44 is what lets the
  // status be healthy again.
  expect(handled).toMatchObject({
    ok: true,
    field: { soil_moisture: 44, temp_c: 27, humidity: 52, pump_on: false, status: 'healthy' },
  });
  expect(handled.field.tip).toBe('Looking healthy — no action needed right now.');
});

test('dry soil stays red long enough for somebody to act', async () => {
  const seeded = await startProject('smart-farming');
  const store = JSON.parse(seeded.readFile('data/farm.json'));
  // The pumps are switched off as well, so the areas start out dry with no watering under way.
  for (const area of store.fields) Object.assign(area, { soil_moisture: 20, pump_on: false });
  const files = { 'data/farm.json': JSON.stringify(store) };
  const project = await startProject('smart-farming', { files });
  const messages = await project.stream(4);
  // The fourth area is the tank, which dry soil says nothing about, so only the three crops are
  // compared.
  const states = messages.map(({ data }) => (data.fields as Area[]).slice(0, 3).map(({ status }) => status));
  // Four messages of three crops give 12 states, and the set equals one value only if all of them
  // are 'act'.
  expect(new Set(states.flat())).toEqual(new Set(['act']));
});

test('what is handled is healthy, and each time told', async () => {
  const project = await startProject('smart-farming', { random: [0.5] });
  const before = await alertsOf(project);
  for (const _ of [1, 2]) {
    expect(await project.post('/api/fields/WATER-BAY/ack')).toMatchObject({
      field: { tank_pct: 77, soil_moisture: 0, status: 'healthy' },
    });
  }
  const after = await alertsOf(project);
  // The two acknowledgements get ids 3 and 4 and stand in front, newest first, with the earlier
  // alerts unchanged behind them. The second is recorded although the tank was already healthy.
  expect(after.map(({ id }) => id)).toEqual([4, 3, ...before.map(({ id }) => id)]);
  expect(after[0]?.message).toBe('Water Tank Bay: farmer acknowledged — conditions returning to normal.');
  expect(await project.post('/api/fields/water-bay/ack')).toEqual({
    status: 404,
    ok: false,
    message: 'Field not found',
  });
});

test('through hours of weather every reading stays in its bounds, and something happens to every crop', async () => {
  const project = await startProject('smart-farming', { env: { EVENT_INTERVAL_SEC: '0' } });
  const seen = new Set<string>();
  await project.until(async () => {
    const { fields, alerts, history } = await project.get('/api/telemetry');
    for (const { id, type, soil_moisture, tank_pct, humidity, status } of fields as Area[]) {
      // The water area has bounds of its own: its tank may not fall below 12, against 8 for a
      // crop, while its soil moisture may be 0 where a crop keeps at least 18.
      expect(tank_pct).toBeGreaterThanOrEqual(type === 'water' ? 12 : 8);
      expect(tank_pct).toBeLessThanOrEqual(100);
      expect(humidity).toBeLessThanOrEqual(88);
      expect(soil_moisture).toBeGreaterThanOrEqual(type === 'water' ? 0 : 18);
      // The tank fills up within the first moments.
      if (status === 'act' && type !== 'water') seen.add(id);
    }
    expect(alerts.length).toBeLessThanOrEqual(12);
    expect(history.length).toBeLessThanOrEqual(20);
    // Water is never added to the set, so 3 means that all the crops have needed action at least
    // once.
    return seen.size === 3;
  });
  // The telemetry reply carries at most 12 alerts, while the full list is allowed 40, so the two
  // caps are checked separately.
  expect((await alertsOf(project)).length).toBeLessThanOrEqual(40);
});

test('without areas it runs on', async () => {
  const files = { 'data/farm.json': '{ "fields": [], "alerts": [], "updatedAt": null }' };
  const project = await startProject('smart-farming', { files, env: { EVENT_INTERVAL_SEC: '0' } });
  // Events are due here without an area to happen to. Four messages show that the ticks survive
  // this, and the alerts must stay empty.
  await project.stream(4);
  expect(await project.get('/api/telemetry')).toMatchObject({ fields: [], alerts: [] });
});
