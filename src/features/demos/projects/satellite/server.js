/**
 * OrbitLink: a simulated satellite and its ground station. Every two seconds both report; each change goes to
 * data/mission.json and from there to all open dashboards.
 */
const path = require('node:path');
const express = require('express');
const { readStore, writeStore } = require('./database/db');
const { mission: seeded } = require('./database/seed');

const PORT = Number(process.env.PORT) || 3853;
const EVENT_INTERVAL_SEC = Number(process.env.EVENT_INTERVAL_SEC || 40);
const TICK_MS = 2000;
const PUBLIC = path.join(__dirname, 'public');

const app = express();

// @include own-pages.js

// @include listen.js

app.use(express.json());
app.use(express.static(PUBLIC));

// @include stream.js

const broadcast = openStream(app, 'telemetry', readStore);

/** Keeps the mission as it is now, and tells every dashboard. Gives it back as written. */
function publish(store) {
  const written = writeStore(store);
  // The dashboards get what writeStore returned, not the argument, so they show the record as it
  // was kept.
  broadcast('telemetry', written);
  return written;
}

// @include simulation.js

const tell = (store, source, severity, message) => pushAlert(store, { source, severity, message });

// ---- the subsystems: what they measure, how they are, and what to do

const METRICS = {
  EPS: ({ battery_pct }) => ['Battery', round1(battery_pct), '%'],
  COMMS: ({ downlink_kbps }) => ['Downlink', round1(downlink_kbps), 'kbps'],
  ADCS: ({ roll, pitch, yaw }) => [
    'Attitude err',
    round2(Math.abs(roll) + Math.abs(pitch) + Math.abs(yaw)),
    '°',
  ],
  // The imager has no reading of its own; it follows the bus. At 18.6 °C the bus gives 28 + 0.6 *
  // 0.8 = 28.48 before rounding.
  PAYLOAD: ({ bus_temp_c }) => ['Imager', round1(28 + (bus_temp_c - 18) * 0.8), '°C'],
  GS: (_, { antenna_el }) => ['Elevation', round1(antenna_el), '°'],
  THERMAL: ({ bus_temp_c }) => ['Bus', round1(bus_temp_c), '°C'],
};

/**
 * Writes the current readings into the stored subsystems in place. It has to run before
 * deriveSubStatus, because the PAYLOAD check reads metric_value. A subsystem whose id has no entry
 * in METRICS keeps its old metric.
 */
function syncSubMetrics({ subsystems, telemetry, ground }) {
  for (const subsystem of subsystems) {
    const metric = METRICS[subsystem.id]?.(telemetry, ground);
    if (!metric) continue;
    [subsystem.metric_label, subsystem.metric_value, subsystem.metric_unit] = metric;
  }
}

/** [is it a fault, is it to be watched] */
const CHECKS = {
  // COMMS has no watch limit here; its watch state comes from the LOS case in deriveSubStatus.
  COMMS: ({ rssi_dbm, downlink_kbps }, { tracking_lock }) => [
    !tracking_lock || rssi_dbm < -105 || downlink_kbps < 20,
  ],
  EPS: ({ battery_pct }) => [battery_pct < 35, battery_pct < 55],
  // The imager limit is met well before the bus limit: a bus at 20.6 °C already puts the imager at
  // 30.08.
  PAYLOAD: ({ bus_temp_c }, _, imager) => [bus_temp_c > 38, imager > 30 || bus_temp_c > 28],
  ADCS({ roll, pitch }) {
    // Yaw counts in the metric on the card but not here: the seeded angles give 0.20 here and 0.41
    // there.
    const error = Math.abs(roll) + Math.abs(pitch);
    return [error > 2.5, error > 1.2];
  },
  GS: (_, { tracking_lock, antenna_el }) => [!tracking_lock, antenna_el < 10],
};

function deriveSubStatus({ id, metric_value }, { mission, telemetry, ground }) {
  // LOS also drops the tracking lock, which the COMMS check would report as a fault, so this has
  // to come first. GS has no such exception and turns to fault.
  if (id === 'COMMS' && mission.pass_state === 'LOS') return 'watch';
  // A fault outweighs a watch, and an id without a check ends up nominal.
  const [isFault, isWatch] = CHECKS[id]?.(telemetry, ground, metric_value) ?? [];
  return isFault ? 'fault' : isWatch ? 'watch' : 'nominal';
}

/**
 * Taken from a fresh seed, because each tick overwrites the tips in the store. Nothing is written
 * here.
 */
const USUAL_TIPS = new Map(seeded().subsystems.map(({ id, tip }) => [id, tip]));

const ACKNOWLEDGED = 'Anomaly acknowledged — returning to nominal.';

/**
 * Reads the status on the subsystem, so the caller has to set that first.
 */
function tipFor({ id, status }, { rssi_dbm, solar_w }) {
  if (status === 'fault') {
    if (id === 'COMMS') return 'Link degraded — check antenna lock, then Reacquire.';
    if (id === 'EPS') return 'Power margin low — shed non-critical loads, then Acknowledge.';
    return 'Subsystem fault — clear anomaly, then Acknowledge.';
  }
  if (status === 'watch') {
    return id === 'PAYLOAD'
      ? 'Thermal watch on payload — shorten exposures if climbing.'
      : 'Watch band — metrics drifting; keep an eye on the next pass.';
  }
  if (id === 'COMMS' && rssi_dbm < -95) return 'RSSI soft — still locked but near edge of budget.';
  // The usual words speak of sunlight.
  const isDark = id === 'EPS' && solar_w < 5;
  // Sunlight gives 38 to 50 W and darkness at most 1.7 W, so the limit of 5 W parts them clearly.
  // EPS in the dark, or an id without a seeded tip, gets the general words.
  return (!isDark && USUAL_TIPS.get(id)) || 'Nominal operations.';
}

// ---- the pass

/** What nobody acknowledges ends by itself: the bus cools down, and the sun fills the battery again. */
const USUAL = { battery: 87.4, busTemp: 18.6 };
/**
 * Kept in memory and not in the store, so the cycle of day and night begins anew with each start
 * of the server.
 */
let ticks = 0;

function moveSpacecraft(craft) {
  // One cycle takes about 113 ticks, or 226 seconds: roughly 62 ticks of day and 51 of night.
  const isDay = Math.sin(ticks / 18) > -0.15;
  craft.solar_w = round1(isDay ? 38 + 12 * Math.random() : 0.2 + 1.5 * Math.random());
  const lack = Math.max(0, USUAL.battery - craft.battery_pct);
  // The emptier the battery, the faster it fills by day: at 62 % the lack of 25.4 adds about 0.25
  // to each tick. By night it loses 0.08 to 0.13 before rounding.
  const charge = isDay ? 0.04 + 0.06 * Math.random() + 0.01 * lack : -(0.08 + 0.05 * Math.random());
  craft.battery_pct = round1(clamp(craft.battery_pct + charge, 28, 98));
  // Takes back a fiftieth of the distance to the usual temperature: at 28.6 °C that is 0.2 °C a
  // tick, beside a random part of under 0.2.
  const cooling = (USUAL.busTemp - craft.bus_temp_c) * 0.02;
  const temp = craft.bus_temp_c + cooling + (Math.random() - 0.48) * 0.35;
  craft.bus_temp_c = round1(clamp(temp, 8, 42));
  // Keeping 85 % of the last angle pulls it towards zero, so the noise cannot add up without
  // limit.
  craft.roll = round2(0.85 * craft.roll + noise(0.08));
  craft.pitch = round2(0.85 * craft.pitch + noise(0.08));
  craft.yaw = round2(0.85 * craft.yaw + noise(0.1));
  // The seconds of one tick; this has to change together with TICK_MS.
  craft.uptime_sec += 2;
}

function moveLink({ mission, telemetry: craft, ground }) {
  const state = mission.pass_state;
  // The lock follows from the pass state at each tick, so setting tracking_lock alone would not
  // last.
  ground.tracking_lock = state === 'TRACKING' || state === 'AOS';
  if (ground.tracking_lock) {
    // The step lies between -0.63 and +1.17 degrees, so the dish climbs on average.
    ground.antenna_el = round1(clamp(ground.antenna_el + (Math.random() - 0.35) * 1.8, 8, 78));
    ground.antenna_az = round1((ground.antenna_az + 0.6 + 0.4 * Math.random()) % 360);
    // Each value feeds the next, so the order counts. Without the random parts, an elevation of 42
    // gives -80.3 dBm, that gives an SNR of about 15.9 dB, and that a downlink of about 135 kbps.
    craft.rssi_dbm = round1(clamp(-95 + 0.35 * ground.antenna_el + noise(3), -118, -68));
    craft.snr_db = round1(clamp(8 + 0.4 * (craft.rssi_dbm + 100) + Math.random(), 2, 22));
    craft.downlink_kbps = round1(clamp(40 + 6 * craft.snr_db + 10 * Math.random(), 0, 220));
    craft.packets_ok += Math.round(8 + 14 * Math.random());
    if (Math.random() < 0.08) craft.packets_drop += 1;
    mission.pass_state = ground.antenna_el < 12 ? 'AOS' : 'TRACKING';
  } else if (state === 'LOS') {
    // The link fades over several ticks: 124 kbps falls to 49.6, then to about 19.8. Nothing in
    // this branch ends the LOS; that takes the last case of happen() or a reacquire.
    craft.downlink_kbps = round1(Math.max(0, 0.4 * craft.downlink_kbps));
    craft.rssi_dbm = round1(clamp(craft.rssi_dbm - 2, -125, -90));
    ground.antenna_el = round1(Math.max(0, ground.antenna_el - 1.2));
  } else {
    craft.downlink_kbps = 0;
    craft.rssi_dbm = round1(-120 + 4 * Math.random());
  }
}

/** The signal is lost or found again, the payload warms up, or the battery steps down. */
function happen(store) {
  const { mission, telemetry: craft, ground } = store;
  const roll = Math.random();
  // One draw decides: 34 % loss, 21 % heat, 17 % battery and 28 % reacquired. During LOS a draw
  // below 0.34 falls through to the heat case, which then has 55 %.
  if (roll < 0.34 && mission.pass_state !== 'LOS') {
    mission.pass_state = 'LOS';
    ground.tracking_lock = false;
    tell(store, 'COMMS', 'warn', 'LOS — signal lost below horizon. Standing by for next AOS.');
  } else if (roll < 0.55) {
    craft.bus_temp_c = round1(clamp(craft.bus_temp_c + 6, 8, 44));
    tell(store, 'PAYLOAD', 'warn', 'Payload thermal spike — imager heaters cycling.');
  } else if (roll < 0.72) {
    craft.battery_pct = round1(Math.max(30, craft.battery_pct - 12));
    tell(store, 'EPS', 'warn', 'Battery step-down during eclipse — monitoring recovery.');
  } else {
    mission.pass_state = 'TRACKING';
    // moveLink has already run in this tick, and the status checks that follow read the lock, so
    // it is set here too.
    ground.tracking_lock = true;
    ground.antenna_el = round1(35 + 20 * Math.random());
    craft.rssi_dbm = round1(-86 + 6 * Math.random());
    tell(store, 'GS', 'info', 'AOS — auto-track reacquired. Carrier lock confirmed.');
  }
}

/** Before the first seed there is no mission to move on. */
const hasMission = ({ mission, telemetry, ground }) => Boolean(mission && telemetry && ground);

function tickTelemetry() {
  // The defaults fill in absent keys; the empty record, for one, has no history.
  const store = { subsystems: [], alerts: [], history: [], ...readStore() };
  if (!hasMission(store)) return;
  ticks += 1;
  moveSpacecraft(store.telemetry);
  moveLink(store);
  // Stands after the movement and before the metrics, so that an event shows in the same tick.
  if (isEventDue(EVENT_INTERVAL_SEC)) happen(store);
  syncSubMetrics(store);
  for (const subsystem of store.subsystems) {
    const status = deriveSubStatus(subsystem, store);
    // What was acknowledged can turn bad anew once it has been good.
    if (status === 'nominal') subsystem.acknowledged = false;
    // An acknowledged subsystem shows nominal even while its readings are still off, until they
    // are back in range and the flag is cleared.
    subsystem.status = subsystem.acknowledged ? 'nominal' : status;
    subsystem.tip = subsystem.acknowledged ? ACKNOWLEDGED : tipFor(subsystem, store.telemetry);
  }
  const { battery_pct, downlink_kbps, rssi_dbm } = store.telemetry;
  const sample = { at: new Date().toISOString(), battery_pct, downlink_kbps, rssi_dbm };
  // Ninety samples at two seconds each are the last three minutes.
  store.history = [...store.history, sample].slice(-90);
  publish(store);
}

// ---- what the dashboard asks

app.get('/api/telemetry', (_request, response) => response.json(readStore()));
app.get('/api/subsystems', (_request, response) => response.json(readStore().subsystems ?? []));
app.get('/api/alerts', (_request, response) => response.json(readStore().alerts ?? []));

app.post('/api/reacquire', (_request, response) => {
  const store = { subsystems: [], alerts: [], ...readStore() };
  if (hasMission(store)) {
    store.mission.pass_state = 'TRACKING';
    store.ground.tracking_lock = true;
    store.ground.antenna_el = round1(38 + 15 * Math.random());
    store.telemetry.rssi_dbm = round1(-84 + 5 * Math.random());
    store.telemetry.downlink_kbps = round1(110 + 30 * Math.random());
    store.telemetry.snr_db = round1(12 + 4 * Math.random());
    tell(store, 'GS', 'info', 'Operator reacquire — antenna slew complete, link restored.');
    // The other statuses and the tips wait for the next tick, which derives them all from the
    // readings.
    for (const subsystem of store.subsystems) {
      if (subsystem.id === 'COMMS' || subsystem.id === 'GS') subsystem.status = 'nominal';
    }
    syncSubMetrics(store);
  }
  // Without a mission the record is published unchanged, and the answer is still ok.
  response.json({ ok: true, store: publish(store) });
});

app.post('/api/acknowledge', (request, response) => {
  const source = String(request.body?.source ?? '').trim();
  const store = { subsystems: [], alerts: [], ...readStore() };
  if (source) {
    store.alerts = store.alerts.filter((alert) => alert.source !== source);
    for (const subsystem of store.subsystems.filter(({ id }) => id === source)) {
      Object.assign(subsystem, { acknowledged: true, status: 'nominal', tip: ACKNOWLEDGED });
    }
    const craft = store.telemetry;
    // 62 % lies above both EPS limits, so the next check finds it nominal.
    if (craft && source === 'EPS') craft.battery_pct = round1(Math.max(62, craft.battery_pct));
    // At 22 °C the imager still comes to 31.2 °C, above its watch limit of 30; the acknowledged
    // flag covers that until the bus has cooled further.
    if (craft && source === 'PAYLOAD') craft.bus_temp_c = round1(Math.min(22, craft.bus_temp_c));
  }
  publish(store);
  response.json({ ok: true });
});

// Stands after the other GET routes, since it answers any path and would take their requests.
app.get('*', (_request, response) => response.sendFile(path.join(PUBLIC, 'dashboard.html')));

setInterval(tickTelemetry, TICK_MS);
listen(() => console.log(`OrbitLink Ground Station listening on http://127.0.0.1:${PORT}`));
