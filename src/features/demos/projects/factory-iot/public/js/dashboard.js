// @include board.js

// ---- the plant

/** From and to, by the type of a machine: °C, mm/s and kW. */
const LIMITS = {
  press: { temp: [38, 52], vibration: [0.8, 2.4], power: [14, 22] },
  cnc: { temp: [34, 48], vibration: [0.5, 1.6], power: [9, 16] },
  pack: { temp: [26, 34], vibration: [0.15, 0.8], power: [0.5, 7] },
  conveyor: { temp: [26, 33], vibration: [0.35, 1.1], power: [2, 5.5] },
};

/**
 * Each entry holds the word on the card and the state for its styling. A status not listed here,
 * "running" included, counts as healthy.
 */
const HEALTH = { fault: ['Needs attention', 'bad'], idle: ['Standby', 'watch'] };
const machineHealth = ({ status }) => HEALTH[status] ?? ['Healthy', 'good'];

/**
 * Redraws the whole board from one message. The defaults let a message without machines or alerts
 * through, and an empty updatedAt shows the waiting text.
 */
function render({ machines = [], alerts = [], updatedAt }) {
  show(at('kpiRow'), html`${figuresOf(machines).map(figure)}`);
  show(at('machineGrid'), html`${machines.map(machineCard)}`);
  show(at('alertList'), html`${alertItems(alerts, TAGS, 'No alerts — all machines look good.')}`);
  at('updatedAt').textContent = updatedAt
    ? `Last update ${new Date(updatedAt).toLocaleTimeString()}`
    : 'Receiving live data…';
}

// ---- the summary

function figuresOf(machines) {
  const inState = (wanted) => machines.filter(({ status }) => status === wanted);
  const [running, idle, fault] = ['running', 'idle', 'fault'].map(inState);
  // A missing or unreadable field adds 0 but still counts in the divisor. An empty list would give
  // 0 / 0, which is NaN, so both callers check the length first.
  const mean = (list, field) => list.reduce((sum, one) => sum + (Number(one[field]) || 0), 0) / list.length;
  // With the seeded plant this gives "3 of 4" running, an OEE of 334 / 4 = 83.5 shown as 84%, and
  // an average of 113.5 / 3 = 37.8°C, as the idle pack line is left out of the temperature.
  return [
    {
      label: 'Machines running',
      value: `${running.length} of ${machines.length}`,
      hint: idle.length ? `${idle.length} on standby` : !fault.length && 'All lines active',
    },
    {
      label: 'Need attention',
      value: fault.length,
      hint: fault.length ? 'Click Clear alert on the machine' : 'No active faults',
      state: fault.length > 0 && 'bad',
    },
    {
      label: 'Plant efficiency (OEE)',
      value: `${machines.length ? Math.round(mean(machines, 'oee')) : 0}%`,
      hint: 'Overall equipment effectiveness',
    },
    {
      label: 'Avg temperature',
      value: running.length ? `${mean(running, 'temp_c').toFixed(1)}°C` : '—',
      hint: 'Running machines only',
    },
  ];
}

// ---- one card for each machine

function machineCard(machine) {
  const { id, name, line, type, temp_c, vibration, power_kw, oee } = machine;
  const [word, state] = machineHealth(machine);
  // An unknown type borrows both the drawing and the limits of the conveyor, the same fallback the
  // server uses when it simulates.
  const kind = LIMITS[type] ? type : 'conveyor';
  const limits = LIMITS[kind];
  return html`
    <article class="machine stripe ${state}" data-key="${id}">
      <div class="stage">
        <svg class="scene" aria-hidden="true"><use href="#scene-${kind}" /></svg>
        ${state === 'bad' && html`<button type="button" data-ack="${id}">Clear alert &amp; resume machine</button>`}
      </div>
      <header>
        <h3>${name}</h3>
        <p class="sub">${line}</p>
        <span class="pill">${word}</span>
      </header>
      <div class="levels">
        ${metricBar('Temperature', temp_c, 1, '°C', limits.temp)}
        ${metricBar('Vibration', vibration, 2, ' mm/s', limits.vibration)}
        ${metricBar('Power draw', power_kw, 1, ' kW', limits.power)}
        ${bar('Efficiency (OEE)', `${oee}%`, Math.min(100, oee), 'good')}
      </div>
    </article>`;
}

/**
 * Places a value within its limits as 0 to 100 percent. A press at 44.2°C within 38 to 52 is at
 * about 44 and good; from about 48.9°C it is watch, and from about 50.9°C bad. A fault at 58°C
 * would be at 143 and is held at 100, so the bar never outgrows its track.
 */
function barLevel(value, [min, max]) {
  const percent = Math.min(100, Math.max(0, ((value - min) / (max - min)) * 100));
  return { percent, state: percent >= 92 ? 'bad' : percent >= 78 ? 'watch' : 'good' };
}

/**
 * The level is worked out from the unrounded value; only the text is rounded to the given digits.
 * A missing reading is drawn as 0.
 */
function metricBar(label, given, digits, unit, limits) {
  const value = Number(given) || 0;
  const { percent, state } = barLevel(value, limits);
  return bar(label, value.toFixed(digits) + unit, percent, state);
}

/**
 * The percent only sets the width, while the value is ready text. Efficiency therefore calls this
 * directly with a fixed state: a high OEE is good, and barLevel would mark it bad.
 */
const bar = (label, value, percent, state) => html`
  <p class="${state}">
    <span>${label}</span><span class="bar"><i style="width: ${percent}%"></i></span><b>${value}</b>
  </p>`;

// ---- alerts

const TAGS = { critical: ['Critical', 'bad'], warning: ['Warning', 'watch'] };

// ---- what is pressed, and what comes in

at('machineGrid').addEventListener('click', ({ target }) => {
  // One listener on the grid serves all cards, as render replaces them with each message. Only the
  // clear button carries data-ack, so other clicks fall through.
  const { ack } = target.dataset;
  // Encoded so that an id with a slash or space stays one part of the path.
  if (ack) press(target, `/api/machines/${encodeURIComponent(ack)}/ack`, undefined, 'Clearing…');
});

// The event name must match the one the server broadcasts. The loaded answer and the streamed
// message both have machines, alerts and updatedAt, so one render fits either.
follow({
  event: 'telemetry',
  render,
  load: () => getJson('/api/telemetry'),
  offline: 'Offline',
  reconnecting: 'Reconnecting…',
});
