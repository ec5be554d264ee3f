// @include page.js

// @include later.js

// ---- the ground station

const FONTS =
  'https://fonts.googleapis.com/css2?family=DM+Sans:wght@400;500;600;700&family=Space+Grotesk:wght@500;600;700&display=swap';
const PLAYER = 'https://cdn.jsdelivr.net/npm/lottie-web@5.12.2/build/player/lottie_light.min.js';
/**
 * An integrity hash fits exactly one file, so it has to change together with the version in
 * PLAYER.
 */
const PLAYER_HASH = 'sha384-Vtbz3QbtSBqleuQry6kQy5smig1gPZCXUoTFN7RmN9QW47xpEDsV/J1w0Pw0rDJu';
const ASSETS = '/assets/orbitlink/';

const at = (id) => document.getElementById(id);
/** Whole readings keep their decimal, so that nothing jumps. */
const known = (value) => (Number.isInteger(value) ? value.toFixed(1) : (value ?? '—'));

/**
 * Maps a pass state to the class of the chip; a state not listed here, such as STANDBY, gets
 * 'standby' in renderPass.
 */
const PASSES = { TRACKING: 'tracking', AOS: 'watch', LOS: 'bad' };

/**
 * Draws the whole page from one record, whether it was loaded or came in as an event. Before the
 * first seed mission, telemetry and ground are null, so they are replaced by empty objects here
 * and the readings show dashes.
 */
function applyPayload({ mission, telemetry, ground, subsystems = [], alerts = [], updatedAt }) {
  const craft = telemetry ?? {};
  const pass = String(mission?.pass_state || 'STANDBY').toUpperCase();
  renderPass(pass, mission ?? {}, ground ?? {});
  show(at('figures'), html`${figuresOf(craft, mission).map(figure)}`);
  show(at('meters'), html`${metersOf(craft).map(meter)}`);
  show(at('alerts'), html`${alerts.length ? alerts.slice(0, 8).map(alertItem) : NO_ALERTS}`);
  show(at('subsystems'), html`${subsystems.map(subsystemCard)}`);
  if (updatedAt) at('updatedAt').textContent = `Updated ${timeOf(updatedAt, { second: '2-digit' })}`;
}

function renderPass(pass, { name, norad_id, orbit }, { tracking_lock, antenna_az, antenna_el, site }) {
  at('passChip').textContent = pass;
  at('passChip').className = `pill ${PASSES[pass] ?? 'standby'}`;
  // An empty orbit drops out of the line, while an absent NORAD number stays as a dash. The number
  // is stored as text, so known() leaves '99007' as it is; a numeric 99007 would read 99007.0.
  at('missionLine').textContent = [name || 'Mission', `NORAD ${known(norad_id)}`, orbit]
    .filter(Boolean)
    .join(' · ');
  at('pass').textContent = pass;
  at('lock').textContent = tracking_lock ? 'LOCKED' : 'OPEN';
  at('azEl').textContent = [antenna_az, antenna_el].map((angle) => `${known(angle)}°`).join(' / ');
  at('site').textContent = site || '—';

  const isUp = pass === 'TRACKING' || pass === 'AOS';
  at('scene').classList.toggle('is-linked', isUp && Boolean(tracking_lock));
  pace(at('scene').querySelectorAll('.turn, .craft'), isUp ? 1 : 0.5);
  const picture = `${ASSETS}${isUp ? 'satellite' : 'satellite-2'}.png`;
  // This runs for every payload, so the attribute is touched only when the picture really changes.
  if (at('craft').getAttribute('href') !== picture) at('craft').setAttribute('href', picture);
}

// ---- figures and meters

function upFor(seconds) {
  // Zero is a real uptime and reads 0d 0h; only an absent value gives the dash.
  if (seconds === undefined || seconds === null) return '—';
  // The rest below an hour is cut off: 482190 seconds are 5 days and 50190 seconds, which reads 5d
  // 13h.
  return `${Math.floor(seconds / 86_400)}d ${Math.floor((seconds % 86_400) / 3600)}h`;
}

const figuresOf = ({ battery_pct, downlink_kbps, rssi_dbm, uptime_sec }, mission) => [
  ['Battery', `${known(battery_pct)}%`, '', 'EPS bus'],
  ['Downlink', known(downlink_kbps), 'kbps', 'S-band'],
  ['RSSI', known(rssi_dbm), 'dBm', 'Carrier'],
  ['Uptime', upFor(uptime_sec), '', mission?.orbit || 'Orbit'],
];

const figure = ([label, value, unit, hint]) => html`
  <p class="figure">
    <span>${label}</span><b>${value}${unit && html`<small>${unit}</small>`}</b><span class="hint">${hint}</span>
  </p>`;

function metersOf({ snr_db, solar_w, bus_temp_c, roll, pitch, yaw }) {
  const attitude = [roll, pitch, yaw].map((angle) => (Number(angle) || 0).toFixed(2)).join(' / ');
  // The third entry is the filled share of the bar, from 0 to 1. An SNR of 14.2 dB gives 14.2 /
  // 22, about 0.65; a bus at 18.6 °C gives 23.6 / 50, about 0.47, on a scale from -5 to 45 °C. The
  // attitude bar is fixed at 0.7.
  return [
    ['SNR', `${known(snr_db)} dB`, snr_db / 22],
    ['Solar input', `${known(solar_w)} W`, solar_w / 55],
    ['Bus temp', `${known(bus_temp_c)} °C`, (bus_temp_c + 5) / 50],
    ['Attitude (R/P/Y)', attitude, 0.7],
  ];
}

/**
 * An absent reading makes the share NaN, which Math.min and Math.max would pass on, so it becomes
 * 0 before the clamp.
 */
const meter = ([label, value, share]) => html`
  <p>
    <span>${label}</span><b>${value}</b>
    <span class="bar"><i style="width: ${100 * Math.min(1, Math.max(0, share || 0))}%"></i></span>
  </p>`;

// ---- alerts and subsystems

const NO_ALERTS = html`<li class="info"><span class="word">Info</span><p>No alerts — pass looks clean.</p></li>`;
const SEVERITIES = { warn: 'watch', fault: 'bad' };

const alertItem = ({ id, source, severity, message, created_at }) => html`
  <li class="${SEVERITIES[severity] ?? 'info'}" data-key="${id}">
    <time>${timeOf(created_at)}</time>
    <span class="word">${source || 'SYS'} · ${severity || 'info'}</span>
    <p>${message}</p>
  </li>`;

const STATES = { nominal: 'good', watch: 'watch' };

function subsystemCard({ id, name, role, status, metric_value, metric_unit, metric_label, tip }) {
  const word = status || 'nominal';
  // Any word other than nominal and watch, such as fault, counts as bad. Both watch and bad bring
  // the Acknowledge button.
  const state = STATES[word] ?? 'bad';
  return html`
    <article class="subsystem stripe ${state}" data-key="${id}">
      <h3>${name}</h3>
      <span class="word">${word}</span>
      <p>${role}</p>
      <p class="metric"><b>${known(metric_value)}</b> ${[metric_unit, metric_label].filter(Boolean).join(' · ')}</p>
      <p class="tip">${tip}</p>
      ${state !== 'good' && html`<button type="button" class="answer" data-source="${id}">Acknowledge</button>`}
    </article>`;
}

// ---- what is pressed, and what comes in

at('reacquire').addEventListener('click', ({ target }) =>
  press(target, '/api/reacquire', undefined, 'Slewing…'),
);
// The cards are drawn from each payload, so the container listens for them. The button carries
// data-source, and clicks elsewhere on a card do nothing.
at('subsystems').addEventListener('click', ({ target }) => {
  if (target.dataset.source) press(target, '/api/acknowledge', { source: target.dataset.source });
});

follow({
  event: 'telemetry',
  render: applyPayload,
  load: () =>
    getJson('/api/telemetry').catch((error) => {
      at('updatedAt').textContent = 'Waiting for ground-station server…';
      // Thrown on so that the caller of load still learns of the failure.
      throw error;
    }),
});

loadFonts(FONTS);
loadScript(PLAYER, PLAYER_HASH).then(() => {
  play('earth');
  play('radar');
});

/** Takes the place of the drawing once it is there. */
function play(name) {
  // Held before the player puts its own svg into the same container. It goes on DOMLoaded, so if
  // the animation file does not load, the drawing stays.
  const drawing = at(name).firstElementChild;
  const animation = lottie.loadAnimation({
    container: at(name),
    path: `${ASSETS}${name}.json`,
    renderer: 'svg',
    loop: true,
    autoplay: !matchMedia('(prefers-reduced-motion: reduce)').matches,
    rendererSettings: { viewBoxOnly: true },
  });
  // Keeps the animation to the frame rate of its file instead of drawing in-between frames.
  animation.setSubframe(false);
  animation.addEventListener('DOMLoaded', () => drawing.remove());
}
