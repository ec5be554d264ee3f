// @include page.js

// @include later.js

// ---- mission control

const FONTS =
  'https://fonts.googleapis.com/css2?family=DM+Sans:wght@400;500;600;700&family=Space+Grotesk:wght@600;700&display=swap';
const PLAYER = 'https://cdn.jsdelivr.net/npm/lottie-web@5.12.2/build/player/lottie_light.min.js';
/**
 * Subresource Integrity digest of the PLAYER file, so the two lines change together: another
 * version needs another hash.
 */
const PLAYER_HASH = 'sha384-Vtbz3QbtSBqleuQry6kQy5smig1gPZCXUoTFN7RmN9QW47xpEDsV/J1w0Pw0rDJu';
const ASSETS = '/assets/launchpad/';
/**
 * Length of a circle of radius 88, about 553. As a dash offset, this much empties the ring and 0
 * fills it.
 */
const CIRCUMFERENCE = 2 * Math.PI * 88;

const at = (id) => document.getElementById(id);

/** Seconds of a whole count, for the ring. */
let countTotal = 60;

/**
 * Looks for the phases that differ from waiting. HOLD is left out on purpose of lookup: it and any
 * unknown phase fall back to WAITING.
 */
const PHASES = {
  RUNNING: { state: 'running', stage: 'stage--running', rocket: 'rocket.png' },
  LIFTOFF: { state: 'good pulsing', stage: 'stage--liftoff', rocket: 'rocket-fire.png' },
  ABORT: { state: 'bad', stage: 'stage--abort', rocket: 'rocket-pad.png' },
};
const WAITING = { state: 'watch', stage: '', rocket: 'rocket-pad.png' };

/**
 * Clock text from seconds: 75.9 gives T-01:15. Negative, missing or unreadable values give
 * T-00:00.
 */
function tMinus(seconds) {
  const left = Math.max(0, Math.floor(Number(seconds)) || 0);
  const twoDigits = (number) => String(number).padStart(2, '0');
  return `T-${twoDigits(Math.floor(left / 60))}:${twoDigits(left % 60)}`;
}

/**
 * Redraws the whole page from one store payload, both after load and on each launch event. It
 * keeps nothing from the previous payload, so a missing countdown shows as HOLD with zero seconds.
 */
function render({ mission, countdown, systems = [], events = [], updatedAt }) {
  const phase = String(countdown?.phase || 'HOLD').toUpperCase();
  const seconds = countdown?.t_minus_sec ?? 0;
  const counts = pollOf(systems);
  renderMission(mission);
  renderStage(phase, seconds, countdown?.hold_reason);
  renderControls(phase, counts);
  renderPoll(phase, counts, systems.length);
  // The server stores events newest first, so the first ten are the latest ten.
  show(at('events'), html`${events.length ? events.slice(0, 10).map(eventItem) : NO_EVENTS}`);
  show(at('systems'), html`${systems.map(systemCard)}`);
  if (updatedAt) at('updatedAt').textContent = `Updated ${timeOf(updatedAt, { second: '2-digit' })}`;
}

function renderMission(mission) {
  if (!mission) return;
  // The field window is renamed because a local of that name would hide the browser's global.
  const { name, vehicle, pad, window: opens, flight_director } = mission;
  at('missionLine').textContent = [name || 'Mission', vehicle, pad].filter(Boolean).join(' · ');
  at('pad').textContent = pad || '—';
  at('window').textContent = opens || '—';
  at('vehicle').textContent = vehicle || '—';
  at('director').textContent = flight_director || '—';
}

function renderStage(phase, seconds, reason) {
  const { state, stage, rocket } = PHASES[phase] ?? WAITING;
  const isUp = phase === 'LIFTOFF';
  at('phaseChip').textContent = phase;
  at('phaseChip').className = `pill ${state}`;
  at('stage').className = `stage ${stage}`;
  at('readout').hidden = isUp;
  at('liftoff').hidden = !isUp;
  // A liftoff hides the readout above, so the clock text matters just for the other phases; an
  // abort replaces the time with a word.
  at('clock').textContent = phase === 'ABORT' ? 'ABORT' : tMinus(seconds);
  const usual = { ABORT: 'Countdown aborted', RUNNING: 'Terminal count active' }[phase] ?? 'Standing by';
  // The server's hold_reason goes before the usual text, and an empty reason, as in a running
  // count, falls through to it.
  at('reason').textContent = isUp ? '' : reason || usual;
  // Share of the count that is left, clamped because the clock may exceed countTotal. With 45 of
  // 60 seconds it is 0.75, so a quarter of the ring, about 138, is offset. A liftoff shows the
  // full ring.
  const left = isUp ? 1 : Math.min(1, Math.max(0, seconds / countTotal));
  at('ring').style.strokeDashoffset = CIRCUMFERENCE * (1 - left);
  const picture = ASSETS + rocket;
  // The server sends a state every second, so the picture is set just when it changes. The
  // attribute is compared because the src property gives back the full resolved address, which
  // would not equal this path.
  if (at('rocket').getAttribute('src') !== picture) at('rocket').src = picture;
}

/**
 * Mirrors the server's rule that a count resumes with every system on GO. An abort leaves reset as
 * the one enabled order besides none other, and reset stays open in every phase.
 */
function renderControls(phase, { watch, noGo }) {
  const isFinal = phase === 'LIFTOFF' || phase === 'ABORT';
  const disabled = {
    resume: isFinal || watch + noGo > 0,
    hold: isFinal,
    abort: phase === 'LIFTOFF',
    reset: false,
  };
  for (const button of at('controls').children) {
    // A button marked aria-busy keeps its present state, since the render that comes each second
    // would otherwise overwrite it. The data-order values must match the keys above.
    if (!button.hasAttribute('aria-busy')) button.disabled = disabled[button.dataset.order];
  }
}

// ---- the poll

function pollOf(systems) {
  // A system without a status counts as go, as it does on its card.
  const count = (isMeant) => systems.filter(({ status }) => isMeant(status || 'go')).length;
  const [go, watch] = [count((status) => status === 'go'), count((status) => status === 'watch')];
  // NO-GO is the remainder, so any word other than go and watch lands here. Of 8 systems with 6 go
  // and 1 watch, 1 is NO-GO.
  return { go, watch, noGo: systems.length - go - watch };
}

/**
 * The order decides: a final phase outranks the poll, and an open system outranks a running count.
 */
function overallOf(phase, { watch, noGo }) {
  if (phase === 'ABORT') return ['ABORT', 'bad'];
  if (phase === 'LIFTOFF') return ['LIFTOFF', 'good'];
  if (watch + noGo > 0) return ['HOLD — FIX WATCH', 'watch'];
  return phase === 'RUNNING' ? ['GO FOR LAUNCH', 'good'] : ['READY — RESUME COUNT', 'watch'];
}

function renderPoll(phase, counts, total) {
  const [text, state] = overallOf(phase, counts);
  at('overall').textContent = text;
  at('overall').className = `pill badge ${state}`;
  const rows = [
    ['GO', counts.go, 'good'],
    ['WATCH', counts.watch, 'watch'],
    ['NO-GO', counts.noGo, 'bad'],
  ];
  at('pollLine').textContent = rows.map(([word, count]) => `${count} ${word}`).join(' · ');
  // With no systems the total is 0, and dividing by 1 instead keeps the width at 0% rather than
  // NaN. 7 of 8 gives 88%.
  const row = ([word, count, color]) => html`
    <p class="${color}">
      <span class="word">${word}</span>
      <span class="bar"><i style="width: ${Math.round((count / (total || 1)) * 100)}%"></i></span>
      <b>${count}</b>
    </p>`;
  show(at('poll'), html`${rows.map(row)}`);
}

const NO_EVENTS = html`<li class="info"><span class="word">Info</span><p>No events yet.</p></li>`;

const eventItem = ({ id, source, severity, message, created_at }) => html`
  <li class="${{ warn: 'watch', fault: 'bad' }[severity] ?? 'info'}" data-key="${id}">
    <time>${timeOf(created_at)}</time>
    <span class="word">${source}</span>
    <p>${message}</p>
  </li>`;

/**
 * Unlike the colour, which turns bad for any unknown status, the button appears for the three
 * listed words.
 */
function systemCard({ id, name, group, status, detail, owner }) {
  const word = status || 'go';
  const state = { go: 'good is-go', watch: 'watch' }[word] ?? 'bad';
  const isOpen = ['watch', 'fault', 'no-go'].includes(word);
  return html`
    <article class="system stripe ${state}" data-key="${id}">
      <h3>${name}</h3>
      <span class="word badge">${word}</span>
      <span class="group">${group}</span>
      <span class="owner">${owner}</span>
      <p class="detail">${detail}</p>
      ${isOpen && html`<button type="button" class="answer" data-system="${id}">Acknowledge GO</button>`}
    </article>`;
}

// ---- what is pressed, and what comes in

at('controls').addEventListener('click', ({ target }) => {
  // One listener on the container serves all its buttons. A click elsewhere in it has no
  // data-order and is ignored; the value itself is the last part of the API path.
  if (target.dataset.order) press(target, `/api/${target.dataset.order}`);
});
// Listening on the container also covers cards that are drawn after this line has run.
at('systems').addEventListener('click', ({ target }) => {
  if (target.dataset.system) press(target, `/api/systems/${encodeURIComponent(target.dataset.system)}/ack`);
});

// This call comes after the constants and helpers that render uses, such as NO_EVENTS, because a
// const cannot be read before its line has run.
follow({
  event: 'launch',
  render,
  // Both requests start together. A config reply that fails to parse is tolerated and leaves
  // settings undefined; any other config error, or a failed launch request, rejects the load.
  async load() {
    const config = getJson('/api/config').catch((error) => {
      if (!(error instanceof SyntaxError)) throw error;
    });
    const [settings, launch] = await Promise.all([config, getJson('/api/launch')]);
    // Set before the state is returned, so the ring drawn from that state already measures against
    // the configured length. A missing or zero value keeps the present one.
    countTotal = settings?.countdownStart || countTotal;
    return launch;
  },
});

loadFonts(FONTS);
// The lottie global exists once the script has run, hence the wait. For visitors who ask for
// reduced motion the scene is loaded but does not start by itself.
loadScript(PLAYER, PLAYER_HASH).then(() => {
  lottie.loadAnimation({
    container: at('air'),
    path: `${ASSETS}liftoff-scene.json`,
    renderer: 'svg',
    loop: true,
    autoplay: !matchMedia('(prefers-reduced-motion: reduce)').matches,
    rendererSettings: { preserveAspectRatio: 'xMidYMax slice' },
  });
});
