// @include page.js

// @include later.js

// @include message.js

// ---- the cell

const FONTS =
  'https://fonts.googleapis.com/css2?family=Inter:wght@400;500;600;700;800&family=JetBrains+Mono:wght@400;500&display=swap';
const PLAYER = 'https://cdn.jsdelivr.net/npm/@lottiefiles/lottie-player@2.0.12/dist/lottie-player.js';
/**
 * Belongs to exactly this version of the player, so both constants have to change together.
 */
const PLAYER_HASH = 'sha384-i8zT4p4C0XG4mPhfz0zuffZpppP8NjlttNsP6srEdEBatwZkcYUBoQtAW7sfKEp2';

/**
 * In the order of the pipeline, as render compares positions.
 */
const PHASES = ['idle', 'analyzed', 'planned', 'forwarded', 'complete'];

const at = (id) => document.getElementById(id);
const indented = (value) => JSON.stringify(value, null, 2);

/**
 * Draws the whole page from one state, so it can run for each message without knowing what
 * changed.
 */
function render(cell) {
  if (!cell) return;
  const phase = cell.phase || 'idle';
  at('phasePill').textContent = phase;
  for (const step of at('pipe').children) {
    // Lights the current step and those before it: 'planned' has index 2 and lights 0 to 2. A
    // phase not listed has index -1 and lights none of the listed steps.
    step.classList.toggle('on', PHASES.indexOf(step.dataset.phase) <= PHASES.indexOf(phase));
  }
  renderCamera(cell);
  renderPartner(cell, phase);
  const waiting = { kind: 'waiting', hint: 'Run Plan + VLA JSON' };
  at('jsonBox').textContent = indented(cell.vlaIntent || waiting);
  show(at('log'), html`${(cell.events ?? []).slice(0, 14).map(logItem)}`);
  if (cell.kpi) renderKpis(cell.kpi);
  if (Array.isArray(cell.fleet?.gateways)) renderFleet(cell.fleet.gateways);
}

function renderCamera({ inspection, motionTrigger }) {
  const { enabled = false, autoRunning = false } = motionTrigger ?? {};
  at('er2View').classList.toggle('is-locked', Boolean(inspection));
  at('recBadge').classList.toggle('on', Boolean(inspection));
  at('motionToggle').checked = enabled;
  canSimulate = enabled && !autoRunning;
  offerSimulation();
  at('motionPill').classList.toggle('hidden', !enabled);
  at('motionPill').textContent = autoRunning ? 'AUTO' : 'MOTION';
  show(at('inspectSummary'), summaryOf(inspection, enabled));
}

/**
 * Kept apart from the button, as the answer may arrive while the button is busy and is applied
 * afterwards.
 */
let canSimulate = false;

function offerSimulation() {
  const button = at('btnMotionSim');
  // A busy button is left alone; the click handler calls this again once its request is over.
  if (!button.hasAttribute('aria-busy')) button.disabled = !canSimulate;
}

function summaryOf(inspection, isTriggerOn) {
  if (inspection) return html`${inspection.summary}`;
  return isTriggerOn
    ? html`Motion trigger ON — ER 2 will auto-analyze when camera motion is detected.`
    : html`Click <b>ER 2 Analyze</b> — the camera HUD locks the tote.`;
}

function renderPartner({ partner, vlaIntent }, phase) {
  const isActing = Boolean(partner?.executing);
  at('armGroup').classList.toggle('go', isActing);
  // Executing goes before the phase, so the arm moves even if the phase already says complete.
  setScene(isActing ? 'fetch' : phase === 'complete' ? 'done' : 'rest');
  at('partnerSummary').textContent = isActing
    ? 'OEM adapter executing motion from JSON steps…'
    : phase === 'complete'
      ? 'Partner ACK: tote at staging ST-01. QAV never moved joints.'
      : vlaIntent
        ? 'Intent ready — Forward to partner (HTTP POST).'
        : 'Idle — waiting for JSON intent.';
}

function renderKpis({ cycleTimeSec, totesHandled, uptimePct, safetyEvents }) {
  at('kpiCycle').textContent = `${cycleTimeSec ?? 0}s`;
  at('kpiTotes').textContent = totesHandled ?? 0;
  at('kpiUptime').textContent = `${uptimePct ?? 0}%`;
  at('kpiSafety').textContent = safetyEvents ?? 0;
}

function renderFleet(gateways) {
  const online = gateways.filter(({ status }) => status === 'online').length;
  at('fleetSummary').textContent = `${online}/${gateways.length} online`;
  const item = ({ id, name, status, phase, active }) => html`
    <li class="${active && 'active'}">
      <i class="${status === 'online' ? 'online' : 'offline'}"></i>
      <b>${name || id}</b>
      <span>${phase || (status === 'offline' ? 'offline' : 'idle')} · ${status || 'unknown'}</span>
    </li>`;
  show(at('fleetList'), html`${gateways.map(item)}`);
}

/**
 * Kinds not listed, such as 'boot', get no class.
 */
const LOG_STATES = { er2: 'info', plan: 'info', vla: 'info', oem: 'good', kpi: 'good', motion: 'watch' };

const logItem = ({ t, kind, text }) => html`
  <li class="${LOG_STATES[kind] ?? ''}" data-key="${t} ${kind}"><b>${new Date(t).toLocaleTimeString()}</b> ${text}</li>`;

// ---- what is pressed

/** `failure` is said where the server gives no reason. */
async function tellWhy(response, failure) {
  // Without a response, or with a body that is not JSON, answer is undefined and the fallback text
  // is shown.
  const answer = await response?.json().catch(() => undefined);
  openMessage(html`<p>${answer?.message || failure}</p>`, 'panel');
}

// The attribute names the route, so a new button needs no code here.
for (const button of document.querySelectorAll('[data-post]')) {
  button.addEventListener('click', async () => {
    const response = await press(button, `/api/${button.dataset.post}`);
    offerSimulation();
    if (!response?.ok) await tellWhy(response, 'Request failed');
  });
}

at('motionToggle').addEventListener('change', async ({ target }) => {
  const response = await press(target, '/api/motion-trigger', { enabled: target.checked });
  if (!response?.ok) await tellWhy(response, 'Request failed');
});

at('btnKpiExport').addEventListener('click', async () => {
  const response = await fetch('/api/kpi-export').catch(() => undefined);
  if (!response?.ok) return tellWhy(response, 'KPI export failed');
  openMessage(html`<pre>${indented((await response.json()).kpi)}</pre>`, 'panel');
});

// ---- the animations take the drawings' place once they run

let scene = 'rest';
let robot;

/** The arm rests, fetches the tote or has brought it. */
function setScene(next) {
  // Set before the comparison, because the first state is often 'rest' and would otherwise never
  // reach the page.
  at('robotView').dataset.scene = next;
  // States keep coming while the scene stays the same; without this the animation would restart
  // with each one.
  if (next === scene) return;
  scene = next;
  playScene();
}

/**
 * Does nothing until the robot player is ready. The scene's name serves as the name of a marker in
 * the animation.
 */
function playScene() {
  robot?.setSpeed(scene === 'fetch' ? 1.8 : 1);
  robot?.getLottie().goToAndPlay(scene, true);
}

async function animate(player, drawing) {
  // Asks first whether the animation file exists; if not, the drawing stays and the player is not
  // loaded.
  const answer = await fetch(player.getAttribute('src'), { method: 'HEAD' }).catch(() => undefined);
  if (!answer?.ok) return;
  player.addEventListener('ready', () => {
    player.classList.remove('hidden');
    drawing.classList.add('hidden');
    if (player !== at('lottieRobot')) return;
    // The scene may have changed before the player was ready, so the current one is played now.
    robot = player;
    playScene();
  });
  // Comes after the listener, or a quick 'ready' could be missed.
  await loadPlayer();
}

let player;
/**
 * Keeps the first result, so two animations share one load of the script.
 */
const loadPlayer = () => (player ??= loadScript(PLAYER, PLAYER_HASH));

// Stands below the variables that render uses, as a let cannot be read before its declaration has
// run.
follow({ event: 'message', render, load: () => getJson('/api/state') });

loadFonts(FONTS);
// Whoever asks for less motion keeps the still drawings.
if (!matchMedia('(prefers-reduced-motion: reduce)').matches) {
  animate(at('lottieVision'), at('visionSvg'));
  animate(at('lottieRobot'), at('robotSvg'));
}
