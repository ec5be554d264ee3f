/**
 * Orbital Launch Pad: a simulated terminal count. One second is one tick; every change goes to data/launch.json and
 * from there to all open dashboards.
 */
const path = require('node:path');
const express = require('express');
const { readStore, writeStore } = require('./database/db');

/**
 * An unset, non-numeric or zero value falls back to the default, here and for the countdown below.
 */
const PORT = Number(process.env.PORT) || 3854;
const COUNTDOWN_START = Number(process.env.COUNTDOWN_START_SEC) || 60;
const PUBLIC = path.join(__dirname, 'public');

const app = express();

// @include own-pages.js

// @include listen.js

app.use(express.json());
app.use(
  express.static(PUBLIC, {
    etag: false,
    maxAge: 0,
    // A header set here takes the place of the Cache-Control that express.static would send, so
    // browsers fetch the page and its scripts anew each time.
    setHeaders: (response) => response.setHeader('Cache-Control', 'no-store'),
  }),
);

// @include stream.js

const broadcast = openStream(app, 'launch', readStore);

// ---- the count

function tMinus(seconds) {
  // NaN becomes 0 through the || and negatives are raised to 0, so 60 gives T-01:00 and -5 gives
  // T-00:00.
  const left = Math.max(0, Math.floor(Number(seconds)) || 0);
  const twoDigits = (number) => String(number).padStart(2, '0');
  return `T-${twoDigits(Math.floor(left / 60))}:${twoDigits(left % 60)}`;
}

/**
 * True for an empty list as well, so a store without systems does not block the count.
 */
const allGo = (systems) => systems.every(({ status }) => status === 'go');

/** The phase that follows from the clock and the poll. A liftoff or an abort is final. */
function syncCountdownPhase(countdown, systems) {
  // Works on a copy: the caller has to assign the result back to store.countdown.
  const next = { ...countdown };
  if (next.phase === 'LIFTOFF' || next.phase === 'ABORT') return next;
  // Leaves auto_run as it was. A count held here with auto_run still true therefore runs again by
  // itself once all systems are GO, while an existing reason is kept.
  if (!allGo(systems)) {
    return { ...next, phase: 'HOLD', hold_reason: next.hold_reason || 'NO-GO on one or more systems' };
  }
  if (next.phase === 'HOLD' && next.auto_run) Object.assign(next, { phase: 'RUNNING', hold_reason: '' });
  // Comes after the step from HOLD to RUNNING, so a count that starts at zero lifts off within the
  // same call.
  if (next.phase === 'RUNNING' && next.t_minus_sec <= 0) {
    Object.assign(next, { phase: 'LIFTOFF', liftoff_at: new Date().toISOString(), t_minus_sec: 0 });
  }
  return next;
}

/** Newest first, and no more than 40. */
function logEvent(store, source, severity, message) {
  // One above the highest id still kept, so the number goes on rising after old events are cut
  // off. Unreadable ids count as 0, and an empty log starts at 1.
  const id = 1 + Math.max(0, ...store.events.map((event) => Number(event.id) || 0));
  const event = { id, source, severity, message, created_at: new Date().toISOString() };
  store.events = [event, ...store.events].slice(0, 40);
}

/**
 * Lives in memory, so the rhythm of drift starts over with the process.
 */
let ticks = 0;

/**
 * One second of the simulation: take a second off, let a system drift, derive the phase, log a
 * liftoff, then write and send. It runs without a pause between read and write, so no request
 * handler can change the store in the middle.
 */
function tickCountdown() {
  const store = readStore();
  ticks += 1;
  const isRunning = store.countdown?.phase === 'RUNNING';
  // The decrement precedes the phase check below: the tick that takes the clock from 1 to 0 is
  // also the one that lifts off.
  if (isRunning && allGo(store.systems) && store.countdown.t_minus_sec > 0) store.countdown.t_minus_sec -= 1;
  // Ticks are counted during a hold too. A run of 60 seconds thus meets two or three multiples of
  // 25.
  if (isRunning && ticks % 25 === 0 && store.systems.length > 0) drift(store);
  if (store.countdown) store.countdown = syncCountdownPhase(store.countdown, store.systems);
  // The phase stays LIFTOFF on later ticks, so a flag kept in the store limits the event to one
  // until a reset clears it.
  if (store.countdown?.phase === 'LIFTOFF' && !store._liftoffLogged) {
    store._liftoffLogged = true;
    logEvent(store, 'FD', 'info', 'LIFTOFF — OrbitLink-7 demo ascent initiated.');
  }
  // Written and sent every second, even on hold.
  broadcast('launch', writeStore(store));
}

/** Now and then a system reports again, and sometimes it is off its mark: then the count holds. */
function drift(store) {
  const system = store.systems[Math.floor(Math.random() * store.systems.length)];
  // About 35% of calls confirm the system as GO. Of the other 65%, 12% turn to WATCH, which is
  // about 8% of all calls; the remaining 57% change nothing.
  if (Math.random() < 0.35) {
    system.status = 'go';
    system.detail = (system.detail ?? '').replace(/watch|hold|fault/gi, 'nominal');
    logEvent(store, system.id, 'info', `${system.name} — verified GO.`);
  } else if (Math.random() < 0.12) {
    system.status = 'watch';
    system.detail = 'Parameter drifting — monitoring during count';
    logEvent(store, system.id, 'warn', `${system.name} — WATCH during terminal count.`);
    // Clearing auto_run makes this hold last: after the system is back on GO, someone still has to
    // press resume. The countdown exists here because drift is called just for a running count.
    Object.assign(store.countdown, {
      phase: 'HOLD',
      auto_run: false,
      hold_reason: `${system.name} in WATCH — hold for verification`,
    });
  }
}

/** A count that was left waiting with a longer clock starts at the configured one. */
function migrateLegacyCountdown() {
  try {
    // An empty store has a null countdown, and taking it apart throws, which the catch below
    // treats like a store that cannot be read.
    const store = readStore();
    const { phase, t_minus_sec } = store.countdown;
    const isWaiting = !phase || phase === 'HOLD' || phase === 'ABORT';
    // With a start of 60, a held clock of 600 becomes 60, but a running one, or a held one of 45,
    // is left alone.
    if (t_minus_sec <= COUNTDOWN_START || !isWaiting) return;
    store.countdown.t_minus_sec = COUNTDOWN_START;
    writeStore(store);
  } catch {
    // Not seeded yet.
  }
}

// ---- what the dashboard asks

app.get('/api/config', (_request, response) => response.json({ countdownStart: COUNTDOWN_START }));
app.get('/api/launch', (_request, response) => response.json(readStore()));

/** A button of the flight director: changes the store, and every dashboard hears of it. */
function onPost(route, change) {
  app.post(route, (request, response) => {
    const store = readStore();
    // change edits the store in place and returns a message to refuse or nothing to accept. A
    // refused change is neither written nor sent.
    const refusal = change(store, request.params);
    if (refusal) return response.status(400).json({ ok: false, message: refusal });
    const written = writeStore(store);
    broadcast('launch', written);
    return response.json({ ok: true, store: written });
  });
}

onPost('/api/resume', (store) => {
  // Refused here because the next tick would put the count back on HOLD anyway.
  if (!allGo(store.systems)) return 'Cannot resume — fix NO-GO / WATCH systems first.';
  // The start value is overridden by the stored clock, so a resumed count goes on from where it
  // was held.
  const clock = { t_minus_sec: COUNTDOWN_START, ...store.countdown };
  store.countdown = { ...clock, phase: 'RUNNING', auto_run: true, hold_reason: '' };
  logEvent(store, 'FD', 'info', 'Countdown resumed — terminal count active.');
});

onPost('/api/hold', (store) => {
  const hold_reason = 'Manual hold — Flight Director';
  // auto_run has to go false along with the phase, or the next tick would see a HOLD that may run
  // and start the count again.
  store.countdown = { ...store.countdown, phase: 'HOLD', auto_run: false, hold_reason };
  logEvent(store, 'FD', 'warn', 'HOLD — manual hold called.');
});

onPost('/api/abort', (store) => {
  const hold_reason = 'Launch abort — safeing vehicle';
  // The spread keeps the clock at the second of the abort, and ticks leave this phase as it is.
  store.countdown = { ...store.countdown, phase: 'ABORT', auto_run: false, hold_reason };
  logEvent(store, 'FD', 'fault', 'ABORT — countdown stopped. Vehicle safed.');
});

onPost('/api/reset', (store) => {
  store.countdown = {
    phase: 'HOLD',
    t_minus_sec: COUNTDOWN_START,
    auto_run: false,
    liftoff_at: null,
    hold_reason: 'Demo reset — press Resume count when ready',
  };
  // Lets the next liftoff be logged again.
  store._liftoffLogged = false;
  for (const system of store.systems) system.status = 'go';
  logEvent(store, 'FD', 'info', `Countdown reset to ${tMinus(COUNTDOWN_START)}.`);
});

onPost('/api/systems/:id/ack', (store, params) => {
  const id = params.id.trim();
  for (const system of store.systems.filter((one) => one.id === id)) {
    Object.assign(system, { status: 'go', detail: 'Cleared by operator — GO for launch' });
  }
  logEvent(store, id, 'info', `${id} cleared to GO.`);
  // Derives the phase at once instead of on the next tick. A manual or drift hold has auto_run
  // false and stays on HOLD even when the last system clears.
  if (store.countdown) store.countdown = syncCountdownPhase(store.countdown, store.systems);
});

// Express tries routes in order, so this catch-all stands after the API routes; placed earlier it
// would answer their GET requests with the page.
app.get('*', (_request, response) => response.sendFile(path.join(PUBLIC, 'dashboard.html')));

// Runs before the timer, so the first tick already sees the shortened clock.
migrateLegacyCountdown();
setInterval(tickCountdown, 1000);
listen(() => console.log(`LaunchPad listening on http://127.0.0.1:${PORT}`));
