/**
 * AgriSense Farm: a simulated farm. Every two seconds its readings move on; each change goes to data/farm.json and from
 * there to all open dashboards.
 */
const path = require('node:path');
const express = require('express');
const { readStore, writeStore } = require('./database/db');

/**
 * A missing, non-numeric or zero PORT ends up as 3850.
 */
const PORT = Number(process.env.PORT) || 3850;
/**
 * The default applies before the conversion, so "0" stays 0 and makes an event due at nearly every
 * tick. Text that is no number becomes NaN, and isEventDue then never finds one due.
 */
const EVENT_INTERVAL_SEC = Number(process.env.EVENT_INTERVAL_SEC || 48);
const TICK_MS = 2000;

/**
 * The pieces included below register on this app. Express runs handlers in the order they were
 * added, so own-pages has to come before the static files and the routes for its check to cover
 * them.
 */
const app = express();

// @include own-pages.js

// @include listen.js

app.use(express.static(path.join(__dirname, 'public')));

// @include stream.js

const latest = ({ fields = [], alerts = [], updatedAt }) => ({
  fields,
  alerts: alerts.slice(0, 8),
  updatedAt,
});
/**
 * The snapshot is read anew for each page that connects, so its first message already holds the
 * current farm and it need not wait for a tick.
 */
const broadcast = openStream(app, 'telemetry', () => latest(readStore()));

/** Keeps the farm as it is now, and tells every dashboard. */
const publish = (store) => broadcast('telemetry', latest(writeStore(store)));

// @include simulation.js

// ---- what is normal, and what to say about it

/** From and to, by the type of an area: soil moisture and humidity in %, air temperature in °C. */
const FIELD_LIMITS = {
  field: { moisture: [28, 55], temp: [22, 36], humidity: [35, 70] },
  greenhouse: { moisture: [45, 70], temp: [20, 32], humidity: [50, 80] },
  orchard: { moisture: [30, 50], temp: [24, 38], humidity: [35, 65] },
  water: { moisture: [0, 100], temp: [20, 40], humidity: [30, 70] },
};
/**
 * The dashboard has the same table and fallback. A limit changed in one place only would let the
 * bars and the status disagree.
 */
const limitsOf = ({ type }) => FIELD_LIMITS[type] ?? FIELD_LIMITS.field;
const isWater = ({ type }) => type === 'water';
const isCrop = (field) => !isWater(field);
/**
 * Parched begins more than 2 below the lower limit: under 26 for a field, 43 for a greenhouse, 28
 * for an orchard. moveOn and isPumpOn both treat such soil differently.
 */
const isParched = (field) => isCrop(field) && field.soil_moisture < limitsOf(field).moisture[0] - 2;

function deriveStatus(field) {
  const { moisture, temp, humidity } = limitsOf(field);
  // Comes first, since the tank level alone decides for water; its soil moisture of 0 says
  // nothing.
  if (isWater(field)) return field.tank_pct < 30 ? 'act' : field.tank_pct < 45 ? 'watch' : 'healthy';
  if (isParched(field) || field.temp_c > temp[1] + 1) return 'act';
  // Warns before a limit is crossed. An orchard is to be watched at a moisture of 28 to 33, or at
  // a humidity above 62.
  return field.soil_moisture < moisture[0] + 4 || field.humidity > humidity[1] - 3 ? 'watch' : 'healthy';
}

function tipFor(field) {
  // Reads the status, so that has to be set before. The first match wins, and the bounds below are
  // the same for all crop types: a greenhouse parched at 40 is not under 28 and gets a later tip.
  const { status, soil_moisture, temp_c, humidity, tank_pct } = field;
  if (isWater(field)) {
    if (tank_pct < 30) return 'Tank low — refill soon so fields keep water.';
    if (tank_pct < 45) return 'Tank dropping — plan a refill today.';
    return 'Water supply looks steady for today’s irrigation.';
  }
  if (status === 'act') {
    if (soil_moisture < 28) return 'Soil too dry — start irrigation now.';
    if (temp_c > 36) return 'Heat stress risk — shade or irrigate if you can.';
    return 'This area needs action — check soil and water.';
  }
  if (status === 'watch') {
    if (soil_moisture < 35) return 'Soil getting dry — plan irrigation this evening.';
    if (humidity > 75) return 'Humidity a bit high — vent if leaves look wet.';
    return 'Keep an eye on this area — not urgent yet.';
  }
  return 'Looking healthy — no action needed right now.';
}

/** Changes an area, with the tip that follows; without a status given, that follows from its readings too. */
function update(field, change) {
  Object.assign(field, change);
  // A status given here overrides the readings only for now: the next moveOn calls update without
  // one and derives it again. The tip comes last because it depends on the status.
  field.status = change.status ?? deriveStatus(field);
  field.tip = tipFor(field);
}

/**
 * pushAlert spreads store.alerts, so the store needs a list there; both places that load a store
 * for this default it to an empty one.
 */
const tell = (store, { id: field_id, name }, severity, text) =>
  pushAlert(store, { field_id, severity, message: `${name}: ${text}` });

// ---- the weather and the pumps

function moveOn(field) {
  // The defaults serve areas stored without baselines.
  const { baseline_moisture = 42, baseline_temp = 27, baseline_hum = 50 } = field;
  const { moisture, temp, humidity } = limitsOf(field);
  // Taken before anything moves, so that the pace of the soil and the choice of the pump rest on
  // the same reading.
  const wasParched = isParched(field);
  const next = { ...field };

  // Parched soil takes water up slowly: there is time to see it, and to act.
  const soil = driftToward(field.soil_moisture, baseline_moisture, wasParched ? 0.25 : 0.5);
  // The random part runs from -0.66 to 0.54, a slight pull towards dry. Rounding turns the small
  // drift into a chance of a whole step: 42 with a baseline of 44 becomes 41.84 to 43.04, so 42 or
  // 43. Parched soil at 24 comes to 23.59 to 24.79, so it holds or gains one.
  next.soil_moisture = isWater(field)
    ? 0
    : Math.round(clamp(soil + (Math.random() - 0.55) * 1.2, moisture[0] - 8, moisture[1] + 5));
  const air = driftToward(field.temp_c, baseline_temp, 0.25) + noise(0.35);
  // The ceiling lies 2 above the limit, because deriveStatus calls for action only beyond 1 above
  // it.
  next.temp_c = round1(clamp(air, temp[0], temp[1] + 2));
  const damp = driftToward(field.humidity, baseline_hum, 0.5) + noise(1);
  next.humidity = Math.round(clamp(damp, humidity[0], humidity[1] + 5));

  if (isWater(field)) {
    // Drifts towards 55 from either side, with a random part of -0.48 to 0.32. A level of 24
    // becomes 24 or 25, one of 78 becomes 77 or 78.
    const tank = driftToward(field.tank_pct, 55, 0.35) + (Math.random() - 0.6) * 0.8;
    next.tank_pct = Math.round(clamp(tank, 12, 100));
  } else if (field.pump_on) {
    // Adds 0.8 to 1.8 to the moisture just worked out. The floor is now the lower limit itself, so
    // an orchard parched at 24 with its pump on comes out at 30.
    const watered = next.soil_moisture + 0.8 + Math.random();
    next.soil_moisture = Math.round(clamp(watered, moisture[0], moisture[1] + 8));
    // Uses 0.4 to 0.7 a tick. From 65 that leaves 64.3 to 64.6, which rounds down to 64 about two
    // times in three.
    next.tank_pct = Math.round(clamp(field.tank_pct - 0.4 - 0.3 * Math.random(), 8, 100));
  } else {
    next.tank_pct = Math.round(clamp(field.tank_pct + noise(0.4), 15, 100));
  }

  // Needs the new readings, while next.pump_on still holds the old setting copied from field.
  next.pump_on = isPumpOn(next, wasParched);
  update(next, {});
  return next;
}

/** The pumps follow the readings, except where the soil is parched: that is the farmer's to decide. */
function isPumpOn(field, wasParched) {
  if (wasParched) return field.pump_on;
  // The first rule that fits decides, so a humid greenhouse is not tested for dryness. Its pump
  // runs in 60% of such ticks; dry crops in the next line get 45%.
  if (field.type === 'greenhouse' && field.humidity > 74) return Math.random() > 0.4;
  if (isCrop(field) && field.soil_moisture < 32) return Math.random() > 0.55;
  // Otherwise the pump switches over in 8% of the ticks, about once in 25 seconds.
  return Math.random() > 0.92 ? !field.pump_on : field.pump_on;
}

function tickTelemetry() {
  // The defaults stand first so that stored lists win over them. Reading the file at each tick
  // takes in what an acknowledgement or an edit has changed.
  const store = { alerts: [], history: [], ...readStore() };
  store.fields = (store.fields ?? []).map(moveOn);
  // Comes after moveOn, which would derive away the status an event sets, and before the snapshot,
  // which should show it. isEventDue is asked first, so its clock starts even on an empty farm;
  // happen itself needs at least one area.
  if (isEventDue(EVENT_INTERVAL_SEC) && store.fields.length > 0) happen(store);
  const snapshot = store.fields.map(({ id, soil_moisture, tank_pct, temp_c, status }) => ({
    id,
    soil_moisture,
    tank_pct,
    temp_c,
    status,
  }));
  // Newest first; 60 entries at one every two seconds cover the last two minutes.
  store.history = [{ at: new Date().toISOString(), snapshot }, ...store.history].slice(0, 60);
  publish(store);
}

/**
 * An empty list gives undefined, which happen relies on to see that no crop fits.
 */
const oneOf = (list) => list[Math.floor(Math.random() * list.length)];

/** A farm event: every second one is a drought. */
function happen(store) {
  const isDrought = Math.random() < 0.5;
  const isDry = (field) => field.soil_moisture < limitsOf(field).moisture[0] + 2;
  // In a drought any crop area may be hit, otherwise only one less than 2 above its lower limit,
  // or below it.
  const dry = oneOf(store.fields.filter((field) => isCrop(field) && (isDrought || isDry(field))));
  if (dry) {
    // Lands well inside what isParched covers: an orchard gets 20 to 24, under its bound of 28.
    // From the next tick on its pump therefore stays off and its soil recovers slowly, until
    // someone acts.
    const soil = Math.max(18, limitsOf(dry).moisture[0] - 6 - 4 * Math.random());
    update(dry, { soil_moisture: Math.round(soil), pump_on: false, status: 'act' });
    const text = `soil too dry — start irrigation now to protect ${dry.crop.toLowerCase()}.`;
    // The event goes out at once, ahead of the telemetry that tickTelemetry publishes. The same
    // alert is also in the stored list.
    return broadcast('alert', tell(store, dry, 'critical', text));
  }
  // Reached only when no crop area was picked.
  const tank = store.fields.find((field) => isWater(field) && field.tank_pct < 40);
  if (tank) {
    // A tank at 39 drops to 31 and is marked for action, though 31 alone would only mean watch;
    // the next tick derives the status again.
    update(tank, { tank_pct: Math.round(Math.max(15, tank.tank_pct - 8)), status: 'act' });
    const text = 'tank low — refill before the next irrigation cycle.';
    return broadcast('alert', tell(store, tank, 'warning', text));
  }
  const damp = store.fields.find(({ type }) => type === 'greenhouse') ?? oneOf(store.fields);
  update(damp, { humidity: Math.min(88, limitsOf(damp).humidity[1] + 6), status: 'watch' });
  // Sends no event of its own: this one reaches the pages in the alert list of the next telemetry.
  tell(store, damp, 'info', 'humidity rising — open vents if leaves look damp.');
}

// ---- what the dashboard asks

app.get('/', (_request, response) => response.redirect('/dashboard.html'));
app.get('/api/health', (_request, response) =>
  response.json({ ok: true, name: 'AgriSense Farm', port: PORT }),
);

app.get('/api/fields', (_request, response) => {
  const { fields = [], updatedAt } = readStore();
  response.json({ fields, updatedAt });
});

// Gives the whole stored list, which pushAlert holds to 40; /api/telemetry gives 12 and the stream
// 8.
app.get('/api/alerts', (_request, response) => response.json({ alerts: readStore().alerts ?? [] }));

app.get('/api/telemetry', (_request, response) => {
  const { fields = [], alerts = [], history = [], updatedAt } = readStore();
  response.json({ fields, alerts: alerts.slice(0, 12), history: history.slice(0, 20), updatedAt });
});

/** "Mark as handled": the tank is filled, or the area is as it should be. */
app.post('/api/fields/:id/ack', (request, response) => {
  // From this read to publish nothing is awaited, so no tick can come between and have its changes
  // overwritten.
  const store = { alerts: [], ...readStore() };
  const field = store.fields?.find(({ id }) => id === request.params.id);
  if (!field) return response.status(404).json({ ok: false, message: 'Field not found' });
  const { moisture, temp, humidity } = limitsOf(field);
  const { baseline_moisture, baseline_temp, baseline_hum } = field;
  // A tank is refilled to 72 to 82%. A crop area goes straight to its baselines, or to values just
  // inside its limits where it has none: an orchard without a baseline gets a moisture of 30 + 10
  // = 40.
  const readings = isWater(field)
    ? { tank_pct: Math.round(72 + 10 * Math.random()) }
    : {
        soil_moisture: Math.round(baseline_moisture ?? moisture[0] + 10),
        temp_c: round1(baseline_temp ?? temp[0] + 3),
        humidity: Math.round(baseline_hum ?? humidity[0] + 8),
        pump_on: false,
      };
  update(field, { ...readings, status: 'healthy' });
  tell(store, field, 'info', 'farmer acknowledged — conditions returning to normal.');
  publish(store);
  return response.json({ ok: true, field });
});

setInterval(tickTelemetry, TICK_MS);
// The first tick does not wait for the interval, so the farm has moved on and been saved before
// the port opens. It also starts the event clock, so no event comes at once.
tickTelemetry();
listen(() => console.log(`AgriSense Farm: http://localhost:${PORT}/dashboard.html`));
