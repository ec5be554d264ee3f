// ---- readings that drift, what happens now and then, and what is told of it

const clamp = (value, min, max) => Math.min(max, Math.max(min, value));
const round1 = (value) => Number(value.toFixed(1));
const round2 = (value) => Number(value.toFixed(2));

const driftToward = (current, target, maxStep) =>
  Math.abs(target - current) <= maxStep ? target : current + Math.sign(target - current) * maxStep;

/** Up to half of the width, either way. */
const noise = (width) => (Math.random() - 0.5) * width;

/** Newest first, and no more than 40. */
function pushAlert(store, alert) {
  const id = 1 + Math.max(0, ...store.alerts.map((one) => Number(one.id) || 0));
  const added = { id, ...alert, created_at: new Date().toISOString() };
  store.alerts = [added, ...store.alerts].slice(0, 40);
  return added;
}

let lastEvent;

/** Whether so much time has passed since the last event; the first call only starts the clock. */
function isEventDue(seconds) {
  lastEvent ??= Date.now();
  if (!(Date.now() - lastEvent > seconds * 1000)) return false;
  lastEvent = Date.now();
  return true;
}
