/**
 * CampusSense Library: a simulated library. Every two seconds its zones report; each change goes to data/library.json
 * and from there to all open dashboards.
 */
const path = require('node:path');
const express = require('express');
const { readStore, writeStore } = require('./database/db');

const PORT = Number(process.env.PORT) || 3849;
const EVENT_INTERVAL_SEC = Number(process.env.EVENT_INTERVAL_SEC || 50);
const TICK_MS = 2000;

const app = express();

// @include own-pages.js

// @include listen.js

app.use(express.static(path.join(__dirname, 'public')));

// @include stream.js

const latest = ({ zones = [], alerts = [], updatedAt }) => ({
  zones,
  alerts: alerts.slice(0, 8),
  updatedAt,
});
const broadcast = openStream(app, 'telemetry', () => latest(readStore()));

/** Keeps the library as it is now, and tells every dashboard. */
const publish = (store) => broadcast('telemetry', latest(writeStore(store)));

// @include simulation.js

// ---- what is comfortable

/** From and to, by the type of a zone: air temperature in °C, humidity in % and noise in dB. */
const ZONE_LIMITS = {
  reading: { temp: [21, 26], humidity: [40, 58], noise: [32, 48] },
  study: { temp: [21, 27], humidity: [38, 55], noise: [40, 58] },
  lab: { temp: [20, 25], humidity: [38, 52], noise: [38, 52] },
  quiet: { temp: [20, 25], humidity: [42, 58], noise: [28, 42] },
};
const limitsOf = ({ type }) => ZONE_LIMITS[type] ?? ZONE_LIMITS.reading;
const occupancyOf = ({ seats_used, seats_total }) => (seats_total > 0 ? seats_used / seats_total : 0);

/** What can strain a zone, each by a reading of its own. */
const STRAINS = {
  noise: (zone) => zone.noise_db > limitsOf(zone).noise[1] - 6,
  seats: (zone) => occupancyOf(zone) > 0.88,
  humidity: (zone) => zone.humidity > limitsOf(zone).humidity[1] - 2,
};
const strainsOf = (zone) => Object.keys(STRAINS).filter((name) => STRAINS[name](zone));
const isAcknowledged = (zone, strain) => (zone.acknowledged ?? []).includes(strain);

function deriveStatus(zone) {
  const open = strainsOf(zone).filter((strain) => !isAcknowledged(zone, strain));
  if (open.includes('noise') && zone.noise_db > limitsOf(zone).noise[1] - 2) return 'attention';
  return open.length > 0 ? 'warning' : 'comfortable';
}

// ---- the students come and go

function moveOn(zone) {
  const limits = limitsOf(zone);
  const { baseline_temp = 23, baseline_hum = 48, baseline_noise = 40 } = zone;
  const [quietest, loudest] = limits.noise;
  const next = { ...zone };
  next.temp_c = round1(clamp(driftToward(zone.temp_c, baseline_temp, 0.2) + noise(0.25), ...limits.temp));
  next.humidity = Math.round(
    clamp(driftToward(zone.humidity, baseline_hum, 0.4) + noise(0.8), ...limits.humidity),
  );
  next.noise_db = Math.round(
    clamp(driftToward(zone.noise_db, baseline_noise, 0.6) + noise(1.2), quietest, loudest + 8),
  );
  if (Math.random() > 0.55) {
    next.seats_used = clamp(zone.seats_used + (Math.random() > 0.5 ? 1 : -1), 0, zone.seats_total);
  }
  next.lights_pct = Math.round(driftToward(zone.lights_pct, 35 + 65 * occupancyOf(next), 3));
  // A reading that has been good again can strain the zone anew.
  next.acknowledged = strainsOf(next).filter((strain) => isAcknowledged(zone, strain));
  next.status = deriveStatus(next);
  return next;
}

function tickTelemetry() {
  const store = { alerts: [], history: [], ...readStore() };
  store.zones = (store.zones ?? []).map(moveOn);
  if (isEventDue(EVENT_INTERVAL_SEC) && store.zones.length > 0) happen(store);
  const snapshot = store.zones.map(({ id, temp_c, noise_db, seats_used, status }) => ({
    id,
    temp_c,
    noise_db,
    seats_used,
    status,
  }));
  store.history = [{ at: new Date().toISOString(), snapshot }, ...store.history].slice(0, 60);
  publish(store);
}

const oneOf = (list) => list[Math.floor(Math.random() * list.length)];
const tell = (store, zone, severity, text) =>
  pushAlert(store, { zone_id: zone.id, severity, message: zone.name + text });

/** A campus event: every second one is noise. */
function happen(store) {
  const isLively = Math.random() < 0.5;
  const loud = oneOf(store.zones.filter((zone) => isLively || zone.noise_db > limitsOf(zone).noise[1] - 3));
  if (loud) {
    loud.noise_db = Math.round(limitsOf(loud).noise[1] + 4 + 6 * Math.random());
    loud.status = 'attention';
    const text = ': noise level too high for study — send staff to quiet the area';
    return broadcast('alert', tell(store, loud, 'critical', text));
  }
  const full = oneOf(store.zones.filter((zone) => occupancyOf(zone) > 0.9 && !isAcknowledged(zone, 'seats')));
  if (full) {
    full.seats_used = full.seats_total;
    return broadcast(
      'alert',
      tell(store, full, 'warning', ' is nearly full — direct students to open seats'),
    );
  }
  const warm = oneOf(store.zones);
  warm.temp_c = round1(limitsOf(warm).temp[1] + 1.2);
  warm.status = 'warning';
  tell(store, warm, 'info', ': HVAC adjusting — temperature slightly above target');
}

// ---- what the dashboard asks

app.get('/', (_request, response) => response.redirect('/dashboard.html'));
app.get('/api/health', (_request, response) =>
  response.json({ ok: true, name: 'CampusSense Library', port: PORT }),
);

app.get('/api/zones', (_request, response) => {
  const { zones = [], updatedAt } = readStore();
  response.json({ zones, updatedAt });
});

app.get('/api/alerts', (_request, response) => response.json({ alerts: readStore().alerts ?? [] }));

app.get('/api/telemetry', (_request, response) => {
  const { zones = [], alerts = [], history = [], updatedAt } = readStore();
  response.json({ zones, alerts: alerts.slice(0, 12), history: history.slice(0, 20), updatedAt });
});

/** "Staff acknowledge & resolve": somebody has gone there and it is quiet again. Its seats may stay taken. */
app.post('/api/zones/:id/ack', (request, response) => {
  const store = { alerts: [], ...readStore() };
  const zone = store.zones?.find(({ id }) => id === request.params.id);
  if (!zone) return response.status(404).json({ ok: false, message: 'Zone not found' });
  const limits = limitsOf(zone);
  Object.assign(zone, {
    noise_db: Math.round(zone.baseline_noise ?? limits.noise[0] + 4),
    temp_c: round1(zone.baseline_temp ?? limits.temp[0] + 2),
    status: 'comfortable',
  });
  zone.acknowledged = strainsOf(zone);
  tell(store, zone, 'info', ': staff acknowledged — conditions returning to normal');
  publish(store);
  return response.json({ ok: true, zone });
});

setInterval(tickTelemetry, TICK_MS);
tickTelemetry();
listen(() => console.log(`CampusSense Library: http://localhost:${PORT}/dashboard.html`));
