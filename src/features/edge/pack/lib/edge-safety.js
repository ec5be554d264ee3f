/** How safe a plant is, as far as its cameras know. What none of them has seen lately is unknown, and unknown is not fine. */

/** From the best to the worst. A hazard that nobody has seen end is still one. */
const STATES = ['compliant', 'watch', 'unknown', 'hazard'];

const worseOf = (one, other) => (STATES.indexOf(one) > STATES.indexOf(other) ? one : other);

/** So much longer than its interval camera and model may take for a look, in s. */
const PATIENCE_SEC = 30;

const VERDICT = /^(compliant|watch|hazard)$/i;
const isRecord = (value) => typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * What a model says of safety. Without a status a scene is to be watched, and so is one that is called fine and has a hazard.
 * Some models say the status alone, and a hazard as a record of its own.
 */
function readSafety(safety) {
  const alone = String(safety).trim();
  const { status, hazards } = isRecord(safety) ? safety : { status: VERDICT.test(alone) ? alone : '' };
  const found = [hazards].flat().map(hazardOf).filter(Boolean);
  const said = String(status ?? '').trim() || 'watch';
  return { status: found.length && /^compliant$/i.test(said) ? 'watch' : said, hazards: found };
}

function hazardOf(given) {
  if (!isRecord(given)) return String(given ?? '').trim();
  return Object.values(given)
    .filter((part) => typeof part === 'string')
    .join(' · ');
}

function readVerdict(safety) {
  const said = readSafety(safety).status;
  const state = said.toLowerCase();
  if (state === 'unknown' || !STATES.includes(state)) {
    return { state: 'unknown', problem: `The verdict cannot be read: ${said.slice(0, 40)}` };
  }
  return { state, problem: null };
}

/**
 * Gives `safety`, one of the states, and `problem`: why it is unknown, or null. Of a camera it takes the `result` of the
 * last look, how old that is (`ageSec`), how often it is looked at (`everySec`; 0 for one that is not), and the `error`
 * that the newest look has ended with. What there is none of is null.
 */
function judgeCamera({ result, ageSec, everySec, error }) {
  const verdict = result ? readVerdict(result.safety) : { state: 'unknown', problem: 'Not seen yet' };
  const isLate = ageSec !== null && ageSec > everySec + PATIENCE_SEC;
  const isUnwatched = !everySec && 'Not watched. Restart the gateway; each camera needs an id of its own.';
  const missing = isUnwatched || error || (isLate && 'No new picture since then');
  if (!missing) return { safety: verdict.state, problem: verdict.problem };
  return { safety: worseOf(verdict.state, 'unknown'), problem: missing };
}

/** The worst of them all. Without a camera nobody knows. */
const judgePlant = (cameras) =>
  cameras.length ? cameras.map(({ safety }) => safety).reduce(worseOf) : 'unknown';

module.exports = { isRecord, judgeCamera, judgePlant, readSafety };
