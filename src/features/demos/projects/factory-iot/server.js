/**
 * FactoryPulse IoT: a simulated plant. Every two seconds its machines report; each change goes to data/factory.json and
 * from there to all open dashboards.
 */
const path = require('node:path');
const express = require('express');
const { readStore, writeStore } = require('./database/db');

const PORT = Number(process.env.PORT) || 3848;
/**
 * Unset gives 45, while "0" stays 0, because the fallback is chosen before the conversion. For the
 * port it comes after, so 0 there gives 3848.
 */
const FAULT_INTERVAL_SEC = Number(process.env.FAULT_INTERVAL_SEC || 45);
const TICK_MS = 2000;
/** A fault that nobody clears lasts for so many ticks. */
const FAULT_TICKS = 10;

const app = express();

// @include own-pages.js

// @include listen.js

app.use(express.static(path.join(__dirname, 'public')));

// @include stream.js

const latest = ({ machines = [], alerts = [], updatedAt }) => ({
  machines,
  alerts: alerts.slice(0, 8),
  updatedAt,
});
/**
 * Takes a function, not a value, so the store is read at the time of the call. The messages carry
 * no history and at most eight alerts.
 */
const broadcast = openStream(app, 'telemetry', () => latest(readStore()));

/** Keeps the plant as it is now, and tells every dashboard. */
const publish = (store) => broadcast('telemetry', latest(writeStore(store)));

// @include simulation.js

// ---- the machines

/** From and to, by the type of a machine: °C, mm/s and kW. */
const MACHINE_LIMITS = {
  press: { temp: [38, 52], vibration: [0.8, 2.4], power: [14, 22] },
  cnc: { temp: [34, 48], vibration: [0.5, 1.6], power: [9, 16] },
  pack: { temp: [26, 34], vibration: [0.15, 0.8], power: [0.5, 7] },
  conveyor: { temp: [26, 33], vibration: [0.35, 1.1], power: [2, 5.5] },
};
const limitsFor = ({ type }) => MACHINE_LIMITS[type] ?? MACHINE_LIMITS.conveyor;

/** What its readings are pulled toward. */
function baselinesOf(machine) {
  // Where a machine has no baseline of its own, one is derived from the lower limit: a cnc gets 34
  // + 4 = 38°C, 0.7 mm/s and 10 kW. A baseline of 0 is kept.
  const { temp, vibration, power } = limitsFor(machine);
  return {
    temp: machine.baseline_temp ?? temp[0] + 4,
    vibration: machine.baseline_vib ?? vibration[0] + 0.2,
    power: machine.baseline_power ?? power[0] + 1,
  };
}

/** What each state does to a machine's readings in one tick. */
const TICKS = {
  // Takes no limits, so the readings may stay outside the normal range. Power, rpm and OEE are not
  // returned and keep their last values.
  fault: ({ temp_c, vibration }, normal) => ({
    temp_c: round1(driftToward(temp_c, normal.temp + 8, 0.4)),
    vibration: round2(driftToward(vibration, normal.vibration + 1.2, 0.08)),
  }),

  // Vibration is pulled toward half its baseline and power toward a fifth. For the seeded pack
  // line that is 0.175 mm/s and 0.2 kW, with power capped at 7 * 0.3 = 2.1 kW. OEE stays as it
  // was.
  idle({ temp_c, vibration, power_kw }, normal, limits) {
    const temp = driftToward(temp_c, normal.temp, 0.15) + noise(0.1);
    return {
      temp_c: round1(clamp(temp, limits.temp[0] - 2, limits.temp[1])),
      vibration: round2(
        clamp(driftToward(vibration, normal.vibration * 0.5, 0.03), 0.1, limits.vibration[1]),
      ),
      power_kw: round1(clamp(driftToward(power_kw, normal.power * 0.2, 0.1), 0.2, limits.power[1] * 0.3)),
      rpm: 0,
    };
  },

  // Each reading is pulled to its baseline, shaken a little and held within the limits, so a
  // running machine does not leave its range by chance. An rpm or OEE of 0 or none starts from 500
  // or 80.
  running: ({ temp_c, vibration, power_kw, rpm, oee }, normal, limits) => ({
    temp_c: round1(clamp(driftToward(temp_c, normal.temp, 0.25) + noise(0.35), ...limits.temp)),
    vibration: round2(
      clamp(driftToward(vibration, normal.vibration, 0.06) + noise(0.08), ...limits.vibration),
    ),
    power_kw: round1(clamp(driftToward(power_kw, normal.power, 0.35) + noise(0.4), ...limits.power)),
    rpm: Math.round(Math.max(0, (rpm || 500) + noise(30))),
    oee: Math.round(clamp((oee || 80) + noise(1.5), 62, 98)),
  }),
};

/**
 * Changes the machine in place, so the caller must publish the store it belongs to. The
 * temperature is the caller's choice; vibration and power go straight to their baselines.
 */
function resume(machine, temp) {
  const normal = baselinesOf(machine);
  Object.assign(machine, {
    status: 'running',
    _faultTicks: 0,
    temp_c: round1(temp),
    vibration: round2(normal.vibration),
    power_kw: round1(normal.power),
  });
}

const tell = (store, machine, severity, text) =>
  pushAlert(store, { machine_id: machine.id, severity, message: machine.name + text });

/**
 * One step of the simulation: read the store, move the readings, end old faults, perhaps start a
 * new one, record a snapshot and publish. The order matters, since the snapshot must show the
 * state that is published, and nothing is saved before the last line.
 */
function tickTelemetry() {
  const store = { alerts: [], history: [], ...readStore() };
  // Fields that a move does not return survive through the spread. An unknown status moves like a
  // running machine.
  store.machines = (store.machines ?? []).map((machine) => {
    const move = TICKS[machine.status] ?? TICKS.running;
    return { ...machine, ...move(machine, baselinesOf(machine), limitsFor(machine)) };
  });
  for (const machine of store.machines) {
    if (machine.status !== 'fault') continue;
    // A new fault is injected after this loop, so it is first counted in the next tick. Counts 1
    // to 10 leave it alone and the eleventh resumes it, about 22 seconds after it began.
    machine._faultTicks = (machine._faultTicks ?? 0) + 1;
    if (machine._faultTicks <= FAULT_TICKS) continue;
    resume(machine, baselinesOf(machine).temp + 1);
    tell(store, machine, 'info', ' recovered — sensors back to normal');
  }
  if (isEventDue(FAULT_INTERVAL_SEC)) injectFault(store);
  const snapshot = store.machines.map(({ id, temp_c, vibration, power_kw, status }) => ({
    id,
    temp_c,
    vibration,
    power_kw,
    status,
  }));
  // Newest first; 60 snapshots at two seconds each cover the last two minutes.
  store.history = [{ at: new Date().toISOString(), snapshot }, ...store.history].slice(0, 60);
  publish(store);
}

function injectFault(store) {
  const running = store.machines.filter(({ status }) => status === 'running');
  // With nothing running the index is 0 and the machine undefined, so the next line returns
  // without a fault.
  const machine = running[Math.floor(Math.random() * running.length)];
  if (!machine) return;
  const { temp, vibration } = limitsFor(machine);
  // Starts beyond the upper limits, so the dashboard shows full bars: a press jumps to 52 + 6 =
  // 58°C and 2.4 + 0.9 = 3.3 mm/s. Later ticks pull it toward 52°C and 2.5 mm/s, its baselines
  // plus 8 and 1.2.
  Object.assign(machine, {
    status: 'fault',
    _faultTicks: 0,
    temp_c: round1(temp[1] + 6),
    vibration: round2(vibration[1] + 0.9),
  });
  const text = ': high temperature & vibration — inspect bearing and coolant';
  // Sent as an event of its own, ahead of the telemetry that tickTelemetry publishes at the end of
  // the same tick.
  broadcast('alert', tell(store, machine, 'critical', text));
}

// ---- what the dashboard asks

app.get('/', (_request, response) => response.redirect('/dashboard.html'));
app.get('/api/health', (_request, response) =>
  response.json({ ok: true, name: 'FactoryPulse IoT', port: PORT }),
);

app.get('/api/machines', (_request, response) => {
  const { machines = [], updatedAt } = readStore();
  response.json({ machines, updatedAt });
});

app.get('/api/alerts', (_request, response) => response.json({ alerts: readStore().alerts ?? [] }));

// Gives more than the stream does: up to 12 alerts, and 20 snapshots, which is about 40 seconds of
// history.
app.get('/api/telemetry', (_request, response) => {
  const { machines = [], alerts = [], history = [], updatedAt } = readStore();
  response.json({ machines, alerts: alerts.slice(0, 12), history: history.slice(0, 20), updatedAt });
});

/** "Clear alert & resume machine". */
app.post('/api/machines/:id/ack', (request, response) => {
  const store = { alerts: [], ...readStore() };
  const machine = store.machines?.find(({ id }) => id === request.params.id);
  if (!machine) return response.status(404).json({ ok: false, message: 'Machine not found' });
  // A machine that is not in fault is returned unchanged, so pressing twice, or after it recovered
  // by itself, adds no second alert.
  if (machine.status === 'fault') {
    // The press returns to its baseline of 44°C; without a baseline it would be 38 + 2 = 40°C.
    resume(machine, machine.baseline_temp ?? limitsFor(machine).temp[0] + 2);
    tell(store, machine, 'info', ': operator cleared alert — machine resumed');
    publish(store);
  }
  return response.json({ ok: true, machine });
});

setInterval(tickTelemetry, TICK_MS);
// The interval first fires after two seconds, so this call provides fresh readings before the
// server starts to listen.
tickTelemetry();
listen(() => console.log(`FactoryPulse IoT dashboard → http://127.0.0.1:${PORT}/dashboard.html`));
