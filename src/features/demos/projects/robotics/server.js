/**
 * LineBot: a simulated packing line. Every two seconds its stations report; each change goes to data/line.json and from
 * there to all open dashboards.
 */
const path = require('node:path');
const express = require('express');
const { readStore, writeStore } = require('./database/db');

const PORT = Number(process.env.PORT) || 3851;
const EVENT_INTERVAL_SEC = Number(process.env.EVENT_INTERVAL_SEC || 45);
const TICK_MS = 2000;
/** An emergency stop that nobody clears ends after so many ticks. */
const STOP_TICKS = 15;

const app = express();

// @include own-pages.js

// @include listen.js

app.use(express.static(path.join(__dirname, 'public')));

// @include stream.js

const latest = ({ stations = [], alerts = [], updatedAt }) => ({
  stations,
  alerts: alerts.slice(0, 8),
  updatedAt,
});
/**
 * The state is passed as a function, so it is read from the store when asked for and not once at
 * startup.
 */
const broadcast = openStream(app, 'telemetry', () => latest(readStore()));

/** Keeps the line as it is now, and tells every dashboard. */
const publish = (store) => broadcast('telemetry', latest(writeStore(store)));

// @include simulation.js

// ---- what a station's readings mean

const isGate = ({ type }) => type === 'safety';

/**
 * Status from readings, worst first. The gate is settled before the queue is looked at, because
 * its queue of 0 would otherwise read as waiting.
 */
function deriveStatus(station) {
  const { estop, queue, pass_pct, cycle_sec } = station;
  if (estop) return 'help';
  if (isGate(station)) return 'running';
  // For robots, 13 boxes, a pass rate of 85 or a cycle of 9.1 seconds is enough by itself.
  if (queue > 12 || pass_pct < 86 || cycle_sec > 9) return 'help';
  // Both ends of the queue mean waiting: 0 boxes for lack of work, 7 to 12 for a backlog.
  return queue === 0 || queue > 6 || pass_pct < 92 ? 'waiting' : 'running';
}

function tipFor(station) {
  const { estop, status, queue, pass_pct } = station;
  if (isGate(station)) {
    return estop || status === 'help'
      ? 'Emergency stop active — clear the area, then resume when safe.'
      : 'Gate closed and safe — operators can work nearby.';
  }
  if (status === 'help') {
    // Finds the likely cause of a stop that is already known, so its limits are looser than those
    // in deriveStatus. The queue is asked first and wins when both apply.
    if (queue > 10) return 'Box jam or backlog — clear the belt, then resume.';
    if (pass_pct < 88) return 'Too many fails — check the product or camera, then resume.';
    return 'Station needs help — clear the fault, then resume.';
  }
  if (status !== 'waiting') return 'Robot is moving — line looks steady.';
  return queue === 0
    ? 'Waiting for the next box — normal idle.'
    : 'Queue building — waiting for upstream to catch up.';
}

/** Changes a station, with the tip that follows; without a status given, that follows from its readings too. */
function update(station, change) {
  // The order matters: the status is derived from the changed readings, and the tip is then chosen
  // from that status.
  Object.assign(station, change);
  station.status = change.status ?? deriveStatus(station);
  station.tip = tipFor(station);
}

/**
 * The text follows the name directly, so callers begin it with a colon. The alert from pushAlert
 * is returned so that happen can broadcast it.
 */
const tell = (store, station, severity, text) =>
  pushAlert(store, { station_id: station.id, severity, message: station.name + text });

// ---- the shift goes on

/** More boxes come, or fewer; mostly neither. */
const boxes = () => (Math.random() < 0.5 ? 0 : Math.random() > 0.55 ? 1 : -1);

/**
 * Returns just the new readings, which update merges into the station. The baselines serve as
 * targets, with defaults for a station that lacks them.
 */
function moveRobot({ baseline_cycle = 4, baseline_queue = 2, ...station }) {
  const cycle = driftToward(station.cycle_sec, baseline_cycle, 0.15) + noise(0.35);
  // boxes() adds one in 22.5% of calls and takes one away in 27.5%. Rounding keeps the queue
  // whole, and the clamp holds it within 0 to 16.
  const queue = clamp(Math.round(driftToward(station.queue, baseline_queue, 0.6) + boxes()), 0, 16);
  const pass = driftToward(station.pass_pct, 96, 0.4) + noise(1.2);
  // Uses the status from before this tick. A station that needs help handles nothing; one with
  // boxes handles one in about 65% of ticks.
  const isHandling = station.status !== 'help' && queue > 0 && Math.random() > 0.35;
  return {
    cycle_sec: round1(clamp(cycle, 2.2, 11)),
    queue,
    pass_pct: Math.round(clamp(pass, 80, 100)),
    throughput: clamp(station.throughput + (isHandling ? 1 : 0), 0, 9999),
  };
}

/**
 * A stop ends when its count reaches 15, which is 30 seconds at 2 seconds a tick. A clear gate
 * trips by itself in about 1.5% of ticks, with the count at 0.
 */
function moveGate({ estop, stop_ticks = 0 }) {
  const ticks = estop ? stop_ticks + 1 : 0;
  return {
    cycle_sec: 0,
    queue: 0,
    pass_pct: 100,
    throughput: 0,
    estop: estop ? ticks < STOP_TICKS : Math.random() > 0.985,
    stop_ticks: ticks,
  };
}

function tickTelemetry() {
  // The empty lists come first in the spread, so stored ones replace them and a store that lacks
  // one still works.
  const store = { stations: [], alerts: [], history: [], ...readStore() };
  for (const station of store.stations) {
    // Read before update overwrites it; the comparison below needs the old value to notice a
    // release.
    const wasStopped = station.estop;
    update(station, isGate(station) ? moveGate(station) : moveRobot(station));
    if (wasStopped && !station.estop) tell(store, station, 'info', ': area clear — emergency stop released.');
  }
  // Comes after the stations have moved, because moving derives the status anew and would wipe out
  // the fault before anyone saw it. The snapshot below then records it too.
  if (isEventDue(EVENT_INTERVAL_SEC)) happen(store);
  const snapshot = store.stations.map(({ id, status, queue, cycle_sec, pass_pct }) => ({
    id,
    status,
    queue,
    cycle_sec,
    pass_pct,
  }));
  // Newest first; 60 entries at 2 seconds each cover about two minutes.
  store.history = [{ at: new Date().toISOString(), snapshot }, ...store.history].slice(0, 60);
  publish(store);
}

/** A jam, an emergency stop, or a camera that sees too many fails. */
function happen(store) {
  // One roll shares out the faults: 34% jam, 28% emergency stop, 38% failed checks. If a station
  // is missing, its share falls through to the next branch.
  const roll = Math.random();
  const [pick, safety, inspect] = ['pick', 'safety', 'inspect'].map((wanted) =>
    store.stations.find(({ type }) => type === wanted),
  );
  const strike = (station, change, severity, text) => {
    // The status is given outright because the readings may not yield it: a pass rate of 86 would
    // derive as waiting.
    update(station, { ...change, status: 'help' });
    // Goes out as an event of its own, ahead of the telemetry that the tick publishes at its end.
    broadcast('alert', tell(store, station, severity, text));
  };
  if (roll < 0.34 && pick) {
    // Gives 13 to 16 boxes and a cycle of at least 9.5 seconds, both beyond the limits for help.
    const jam = { queue: Math.round(13 + 3 * Math.random()), cycle_sec: round1(9.5 + Math.random()) };
    strike(pick, jam, 'critical', ': box jam on the belt — clear the path, then resume.');
  } else if (roll < 0.62 && safety) {
    const stop = { estop: true, stop_ticks: 0 };
    strike(safety, stop, 'critical', ': emergency stop — clear the area, then resume when safe.');
  } else if (inspect) {
    const fails = { pass_pct: Math.round(82 + 4 * Math.random()) };
    strike(inspect, fails, 'warning', ': pass rate dropped — check camera or product, then resume.');
  }
}

// ---- what the dashboard asks

app.get('/', (_request, response) => response.redirect('/dashboard.html'));
app.get('/api/health', (_request, response) =>
  response.json({ ok: true, name: 'LineBot Robotics', port: PORT }),
);

app.get('/api/stations', (_request, response) => {
  const { stations = [], updatedAt } = readStore();
  response.json({ stations, updatedAt });
});

app.get('/api/alerts', (_request, response) => response.json({ alerts: readStore().alerts ?? [] }));

app.get('/api/telemetry', (_request, response) => {
  // Sends more than the stream does: 12 alerts instead of 8, and the last 20 history entries,
  // about 40 seconds.
  const { stations = [], alerts = [], history = [], updatedAt } = readStore();
  response.json({ stations, alerts: alerts.slice(0, 12), history: history.slice(0, 20), updatedAt });
});

/** "Resume / clear fault". */
app.post('/api/stations/:id/resume', (request, response) => {
  const store = { alerts: [], ...readStore() };
  // The station found is the object inside store, so changing it below also changes what publish
  // writes.
  const station = store.stations?.find(({ id }) => id === request.params.id);
  if (!station) return response.status(404).json({ ok: false, message: 'Station not found' });
  const { baseline_cycle = 4, baseline_queue = 2 } = station;
  // For the gate this is false, and spreading false adds no fields, so its readings stay
  // untouched.
  const readings = !isGate(station) && {
    queue: Math.round(baseline_queue),
    cycle_sec: round1(baseline_cycle),
    pass_pct: Math.round(96 + 3 * Math.random()),
  };
  // The status is set outright, as a baseline queue of 0 would otherwise derive as waiting. The
  // next tick judges the readings again.
  update(station, { ...readings, estop: false, status: 'running' });
  tell(store, station, 'info', ': supervisor resumed — station back to normal.');
  publish(store);
  return response.json({ ok: true, station });
});

setInterval(tickTelemetry, TICK_MS);
// The interval first fires after two seconds, so one tick runs now to have derived statuses in the
// store before the server listens.
tickTelemetry();
listen(() => console.log(`LineBot robotics board → http://127.0.0.1:${PORT}/dashboard.html`));
