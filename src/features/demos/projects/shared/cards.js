// @include board.js

// ---- cards with levels

/** In %, where a value lies between two others. */
const levelOf = (value, from, to) =>
  Math.min(100, Math.max(0, (100 * (value - from)) / Math.max(1, to - from)));

const plainState = (value, from, to) => {
  const level = levelOf(value, from, to);
  return level >= 90 ? 'bad' : level >= 75 ? 'watch' : 'good';
};

function metricBar(label, given, unit, [from, to], stateOf = plainState) {
  const value = Number(given) || 0;
  return html`
    <p class="${stateOf(value, from, to)}">
      <span>${label}</span>
      <span class="bar"><i style="width: ${levelOf(value, from, to)}%"></i></span>
      <b>${value.toFixed(unit === '%' ? 0 : 1)}${unit}</b>
    </p>`;
}
