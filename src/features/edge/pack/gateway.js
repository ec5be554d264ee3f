/**
 * Shows how all cameras are, the worst first, for weeks on a wall. It asks the gateway again and again: while that does not
 * answer nothing on the page looks fine, and once it does the page goes on by itself.
 */

const ASK_MS = 2_000;
const LIMIT_MS = 5_000;

const WORDS = { hazard: 'Hazard', watch: 'Watch', unknown: 'Unknown', compliant: 'Compliant' };
const ORDER = Object.keys(WORDS);
const stateOf = ({ safety }) => (ORDER.includes(safety) ? safety : 'unknown');

async function askGateway(path) {
  const ending = new AbortController();
  const limit = setTimeout(() => ending.abort(), LIMIT_MS);
  try {
    const response = await fetch(path, { cache: 'no-store', signal: ending.signal });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return await response.json();
  } finally {
    clearTimeout(limit);
  }
}

function ageOf(seconds) {
  if (seconds < 120) return `${seconds} s`;
  if (seconds < 7_200) return `${Math.floor(seconds / 60)} min`;
  return seconds < 172_800 ? `${Math.floor(seconds / 3_600)} h` : `${Math.floor(seconds / 86_400)} days`;
}

// ---- the plant

function showPlant(state, word, why) {
  element('plantState').className = `state state--${state}`;
  element('plantMark').setAttribute('href', `#mark-${state}`);
  // Whoever has the page read aloud hears of changes alone.
  if (element('plantWord').textContent !== word) element('plantWord').textContent = word;
  if (element('plantWhy').textContent !== why) element('plantWhy').textContent = why;
  document.title = `${word} · ${PLANT_TITLE}`;
}
const PLANT_TITLE = document.title;

function whyOf(state, cameras) {
  if (state === 'compliant') return cameras.length > 1 ? `All ${cameras.length} cameras` : cameras[0].name;
  const [worst, ...others] = cameras.filter((camera) => stateOf(camera) === state);
  const { name, problem, ageSec, findings } = worst;
  const unseen = ageSec === null ? problem : `${problem}, last seen ${ageOf(ageSec)} ago`;
  const reason = state === 'unknown' ? unseen : findings[0];
  const rest = others.length ? `, and ${counted(others, 'more camera')}` : '';
  return [name, reason].filter(Boolean).join(': ') + rest;
}

// ---- each camera

function cameraRow(camera) {
  const state = stateOf(camera);
  const row = make('li', '', `camera state--${state}`);
  const mark = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  mark.innerHTML = `<use href="#mark-${state}" />`;
  const { ageSec, everySec, findings, problem, name } = camera;
  const seen = ageSec === null ? 'never seen' : `seen ${ageOf(ageSec)} ago`;
  const every = everySec ? `, every ${ageOf(everySec)}` : '';
  row.append(mark, make('h2', name), make('b', WORDS[state]), make('time', seen + every));
  if (problem) row.append(make('p', problem, 'problem'));
  // What was fine once would only soothe.
  if (state !== 'unknown') row.append(...findings.map((finding) => make('p', finding)));
  return row;
}

// ---- what came in last

let latestShown;

async function showLatest(latestAt) {
  showKpi((await askGateway('/api/kpi')).kpi);
  if (latestAt === latestShown) return;
  const { result } = await askGateway('/api/result');
  showResult(result);
  const from = [result.camera_name, latestAt || 'before the last start'];
  element('latestFrom').textContent = from.filter(Boolean).join(' · ');
  // The picture is that of the first inspection, and how safe it is each camera says above.
  const isFromCamera = Boolean(result.camera_id);
  for (const id of ['frameCard', 'safetyCard', 'statusBadge']) element(id).hidden = isFromCamera;
  latestShown = latestAt;
}

// ---- asking

/** What the gateway has said last, and when. */
let known = { state: 'unknown', why: '', at: undefined };

function showSilence({ state, why, at }) {
  const silence =
    at === undefined
      ? 'Start the gateway and open its own page to see the cameras.'
      : `The gateway has not answered for ${ageOf(Math.round((performance.now() - at) / 1000))}. Is it running?`;
  // Nobody has seen it end.
  if (state === 'hazard') showPlant('hazard', WORDS.hazard, `${why}. ${silence}`);
  else showPlant('unknown', 'No answer', silence);
  element('cameraList').replaceChildren();
  element('plantTime').textContent = '';
  // Its figures are no longer true; those of an exported file are what they were.
  if (at !== undefined) showKpi(undefined);
}

async function look() {
  try {
    const { safety, problem, cameras, time, latestAt } = await askGateway('/api/cameras');
    const rank = (camera) => ORDER.indexOf(stateOf(camera));
    const sorted = [...cameras].sort((one, other) => rank(one) - rank(other));
    const state = stateOf({ safety });
    const why = problem || whyOf(state, sorted);
    showPlant(state, WORDS[state], why);
    element('cameraList').replaceChildren(...sorted.map(cameraRow));
    // Without a fresh look from every camera not even those that have one are green.
    element('cameraList').classList.toggle(
      'is-unsure',
      cameras.some((camera) => camera.problem),
    );
    element('plantTime').textContent = time;
    known = { state, why, at: performance.now() };
    // The next look does not wait for it, and tries again what fails.
    showLatest(latestAt).catch(() => {});
  } catch {
    showSilence(known);
  }
  setTimeout(look, ASK_MS);
}

look();
