// @include board.js

// @include later.js

// ---- the packing line

const FONTS =
  'https://fonts.googleapis.com/css2?family=IBM+Plex+Sans:wght@400;600;700&family=Space+Grotesk:wght@500;600;700&display=swap';

/**
 * These objects are compared by identity further down, so stationHealth has to hand out these very
 * objects and not copies.
 */
const HEALTH = {
  help: { label: 'Needs help', state: 'bad', cell: 'is-help' },
  waiting: { label: 'Waiting', state: 'watch', cell: 'is-waiting' },
};
const RUNNING = { label: 'Running', state: 'good', cell: 'is-running' };
/**
 * An unknown or missing status counts as running.
 */
const stationHealth = ({ status }) => HEALTH[status] ?? RUNNING;
const isRobot = ({ type }) => type !== 'safety';

/**
 * Draws everything from one payload: figures, cards, alerts and the moving scene. Missing lists
 * count as empty, and a payload without a time leaves the old one standing.
 */
function applyPayload({ stations = [], alerts = [], updatedAt }) {
  show(at('kpiRow'), html`${figuresOf(stations).map(figure)}`);
  show(at('stationGrid'), html`${stations.map(stationCard)}`);
  show(at('alertList'), html`${alertItems(alerts, TAGS, 'No alerts — the packing line looks calm.')}`);
  syncLineScene(stations);
  if (updatedAt) at('updatedAt').textContent = `Updated ${timeOf(updatedAt)}`;
}

// ---- the summary

function figuresOf(stations) {
  const count = (wanted) => stations.filter((station) => stationHealth(station) === wanted).length;
  // The three results follow the order of the array: running, waiting, help.
  const [running, waiting, help] = [RUNNING, HEALTH.waiting, HEALTH.help].map(count);
  // The safety gate is left out because its fixed pass rate of 100 would lift the average. The
  // seeded robots, with 98, 94 and 99, give 97%.
  const robots = stations.filter(isRobot);
  const sum = (field) => robots.reduce((total, station) => total + (Number(station[field]) || 0), 0);
  return [
    {
      label: 'Stations running',
      value: `${running} of ${stations.length}`,
      hint: waiting ? `${waiting} waiting` : !help && 'Line moving well',
    },
    {
      label: 'Need help',
      value: help,
      hint: help ? 'Check red cards below' : 'No urgent faults',
      state: help > 0 && 'bad',
    },
    { label: 'Boxes handled', value: sum('throughput'), hint: 'Since this demo started' },
    {
      label: 'Avg pass rate',
      value: robots.length ? `${Math.round(sum('pass_pct') / robots.length)}%` : '—',
      hint: 'Inspection quality',
    },
  ];
}

// ---- one card for each station

function stationCard(station) {
  // The state from stationHealth drives both the colour and the button: a station in good state
  // gets an empty room element in the button's place.
  const { id, name, role, tip } = station;
  const { label, state } = stationHealth(station);
  return html`
    <article class="station stripe ${state}" data-key="${id}">
      <span class="word">${label}</span>
      <h3>${name}</h3>
      <p class="sub">${role}</p>
      <div class="levels">${isRobot(station) ? robotLevels(station) : gateLevels(station)}</div>
      <p class="tip">${tip || 'Robot is moving — line looks steady.'}</p>
      ${
        state === 'good'
          ? html`<span class="room"></span>`
          : html`<button type="button" class="answer" data-resume="${id}">Resume / clear fault</button>`
      }
    </article>`;
}

const robotLevels = ({ cycle_sec, queue, pass_pct }) => {
  // Missing or unreadable readings become 0, which toFixed and the comparisons below can work
  // with.
  const [cycle, boxes, pass] = [cycle_sec, queue, pass_pct].map((value) => Number(value) || 0);
  // Each row passes its bar width, then its limits for bad and watch. A queue of 7 fills half the
  // bar and shows watch. The red limits come a little before the server's own: 12 boxes turn the
  // bar red, while the station needs help from 13.
  return [
    level('Cycle time', `${cycle.toFixed(1)}s`, cycle * 10, cycle > 8.5, cycle > 6),
    level(
      'Queue on belt',
      boxes === 1 ? '1 box' : `${boxes} boxes`,
      (boxes / 14) * 100,
      boxes > 11,
      boxes > 6,
    ),
    level('Pass rate', `${pass}%`, pass, pass < 86, pass < 92),
  ];
};

/**
 * A clear gate still shows a short bar of 18%, and the missing fifth argument means it has no
 * watch state.
 */
const gateLevels = ({ estop }) => [
  level('Emergency stop', estop ? 'ACTIVE' : 'Clear', estop ? 100 : 18, estop),
  html`<p class="zone"><span>Zone</span><b>Door / e-stop</b></p>`,
];

/**
 * Bad outranks watch, since a value past the red limit is past the watch limit too. The width is
 * clamped because a queue of 16 would give 114%.
 */
const level = (label, value, percent, isBad, isWatch) => html`
  <p class="${isBad ? 'bad' : isWatch ? 'watch' : 'good'}">
    <span>${label}</span>
    <span class="bar"><i style="width: ${Math.min(100, Math.max(0, percent))}%"></i></span>
    <b>${value}</b>
  </p>`;

// ---- alerts

const TAGS = { critical: ['Needs help', 'bad'], warning: ['Watch', 'watch'] };

// ---- the floor moves with the stations

const SCENE_CELLS = {
  'PICK-PLACE': 'cell-pick',
  INSPECT: 'cell-inspect',
  PACK: 'cell-pack',
  SAFETY: 'cell-safety',
};
/**
 * The keys double as the list of state classes that syncLineScene takes off a cell, so a new cell
 * class has to be entered here or it would stick.
 */
const PACES = { 'is-running': 1, 'is-waiting': 0.45, 'is-help': 0 };

function syncLineScene(stations) {
  for (const station of stations) {
    // The ids tie stations to drawn cells; a station without a cell is skipped here but still
    // counts for the line as a whole below.
    const cell = at(SCENE_CELLS[station.id]);
    if (!cell) continue;
    const state = stationHealth(station).cell;
    // The old state goes first, since a cell would otherwise collect the classes of all its past
    // states.
    cell.classList.remove(...Object.keys(PACES));
    cell.classList.add(state);
    pace(cell.querySelectorAll('.arm'), PACES[state]);
  }

  const inState = (wanted) => stations.filter((station) => stationHealth(station) === wanted);
  // The worst state rules the scene: one station in need of help stops the belt even if others
  // just wait.
  const [help, waiting] = [inState(HEALTH.help), inState(HEALTH.waiting)];
  const scene = at('lineScene');
  scene.classList.toggle('is-line-stopped', help.length > 0);
  scene.classList.toggle('is-line-slow', !help.length && waiting.length > 0);
  // Belt and boxes stop for help and slow to 0.34 for waiting. The hud on the next line keeps full
  // pace while the line is merely slow.
  pace(scene.querySelectorAll('.stripes, .box'), help.length ? 0 : waiting.length ? 0.34 : 1);
  pace(scene.querySelectorAll('.hud *'), help.length ? 0 : 1);

  const caption = at('sceneCaption');
  caption.className = `pill caption ${help.length ? 'bad' : waiting.length ? 'watch' : 'good'}`;
  caption.textContent = help.length
    ? `Line paused — ${help.map(({ name }) => name).join(', ')} needs help`
    : waiting.length
      ? `Line slowed — ${waiting.length} station(s) waiting`
      : 'All stations running — robots in motion';
}

// ---- what is pressed, and what comes in

at('stationGrid').addEventListener('click', ({ target }) => {
  // Clicks beside a button carry no data-resume and do nothing. The id is encoded because it
  // becomes one segment of the path.
  if (target.dataset.resume)
    press(target, `/api/stations/${encodeURIComponent(target.dataset.resume)}/resume`);
});

follow({
  event: 'telemetry',
  render: applyPayload,
  // On failure the page says what it waits for and the error is thrown on, so the caller still
  // learns that the load failed. The next payload with a time replaces the text.
  load: () =>
    getJson('/api/telemetry').catch((error) => {
      at('updatedAt').textContent = 'Waiting for line server…';
      throw error;
    }),
});

loadFonts(FONTS);
