// @include cards.js

// @include later.js

// ---- the farm

const FONTS =
  'https://fonts.googleapis.com/css2?family=Fraunces:opsz,wght@9..144,600;9..144,700&family=Source+Sans+3:wght@400;600;700&display=swap';

/** From and to, by the type of an area: soil moisture and humidity in %, air temperature in °C. */
const FIELD_LIMITS = {
  field: { moisture: [28, 55], temp: [22, 36], humidity: [35, 70] },
  greenhouse: { moisture: [45, 70], temp: [20, 32], humidity: [50, 80] },
  orchard: { moisture: [30, 50], temp: [24, 38], humidity: [35, 65] },
  water: { moisture: [0, 100], temp: [20, 40], humidity: [30, 70] },
};
/**
 * An area with a missing or unknown type is measured as an open field.
 */
const limitsOf = ({ type }) => FIELD_LIMITS[type] ?? FIELD_LIMITS.field;
const isWater = ({ type }) => type === 'water';

/**
 * Each status maps to the word on the pill and the class that goes with it. Statuses without an
 * entry take HEALTHY in card.
 */
const HEALTH = { act: ['Act now', 'bad'], watch: ['Watch closely', 'watch'] };
const HEALTHY = ['Healthy', 'good'];
const TAGS = { critical: ['Act now', 'bad'], warning: ['Watch', 'watch'] };

/**
 * Draws the first answer and every later message of the stream alike. Lists that are undefined
 * count as empty, and without an updatedAt the line keeps its text. Since show changes only what
 * differs, this can run every two seconds without taking the focus from a button.
 */
function applyPayload({ fields = [], alerts = [], updatedAt }) {
  show(at('summary'), html`${figuresOf(fields).map(figure)}`);
  show(at('fields'), html`${fields.map(card)}`);
  show(at('alerts'), html`${alertItems(alerts, TAGS, 'No alerts — the farm looks calm.')}`);
  if (updatedAt) at('updatedAt').textContent = `Updated ${timeOf(updatedAt)}`;
}

// ---- the summary

function figuresOf(fields) {
  const count = (wanted) => fields.filter(({ status }) => status === wanted).length;
  // Healthy is whatever these two do not count, so an unknown status counts as healthy, just as
  // card draws it. The seeded farm gives 4 - 1 - 2, "1 of 4".
  const [act, watch] = [count('act'), count('watch')];
  // The water area stays out of the average, as its soil moisture is held at 0. The seeded 42, 58
  // and 31 give 44%; with the 0 among them it would be 33%. Without crops the average is 0 / 0,
  // which is why the value below checks crops.length.
  const crops = fields.filter((field) => !isWater(field));
  const moisture = crops.reduce((sum, { soil_moisture }) => sum + soil_moisture, 0) / crops.length;
  // The first water area stands for all. Without one this is undefined, every comparison below is
  // false, and the figure shows a dash with no state.
  const tank = fields.find(isWater)?.tank_pct;
  return [
    {
      label: 'Fields healthy',
      value: `${fields.length - act - watch} of ${fields.length}`,
      hint: watch ? `${watch} to watch today` : !act && 'All areas looking good',
    },
    {
      label: 'Need action',
      value: act,
      hint: act ? 'Check red cards below' : 'Nothing urgent',
      state: act && 'bad',
    },
    {
      label: 'Avg soil moisture',
      value: crops.length ? `${Math.round(moisture)}%` : '—',
      hint: 'Across crop fields',
    },
    {
      label: 'Water tank',
      value: tank === undefined ? '—' : `${Math.round(tank)}%`,
      hint: tank < 40 ? 'Refill soon' : 'Shared irrigation supply',
      state: tank < 30 ? 'bad' : tank < 45 && 'watch',
    },
  ];
}

// ---- one card for each area

function card(field) {
  const { id, name, crop, area, type, status, tip, pump_on, temp_c, soil_moisture, humidity, tank_pct } =
    field;
  const [word, state] = HEALTH[status] ?? HEALTHY;
  const limits = limitsOf(field);
  const temperature = metricBar('Air temperature', temp_c, '°C', limits.temp);
  // The limits table doubles as the list of drawings: an unknown type gets the field's, in step
  // with limitsOf.
  const scene = FIELD_LIMITS[type] ? type : 'field';
  // From moist to parched, and from full to empty: the drawing shows both.
  const [from, to] = limits.moisture;
  // 0 is moist, 100 parched. The scale starts 8 below the lower limit, the floor the server's
  // moveOn keeps, and ends midway between the limits. For an orchard that is 22 to 40: a moisture
  // of 31 lies halfway and gives 50, while 40 or more gives 0.
  const dry = isWater(field) ? 0 : Math.round(100 - levelOf(soil_moisture, from - 8, (from + to) / 2));
  // html joins nested arrays and writes nothing for false, so the conditions inside can be plain
  // &&. The data-key ties each article to its area across redraws, and the button's data-id is
  // what the click handler looks for.
  return html`
    <article class="area stripe ${state}" data-key="${id}">
      <svg class="scene ${pump_on && 'is-watered'}" style="--dry: ${dry}; --tank: ${tank_pct}" aria-hidden="true">
        <use href="#scene-${scene}" />
      </svg>
      <header>
        <h3>${name}</h3>
        <p class="sub">${[crop, area].filter(Boolean).join(' · ')}</p>
        <span class="pill">${word}</span>
      </header>
      <div class="levels">
        ${
          isWater(field)
            ? [metricBar('Water tank', tank_pct, '%', [0, 100], tankState), temperature]
            : [
                metricBar('Soil moisture', soil_moisture, '%', limits.moisture, moistureState),
                temperature,
                metricBar('Humidity', humidity, '%', limits.humidity),
                html`<p class="pump ${pump_on && 'info'}">${pump_on ? '● Pump ON — watering now' : '○ Pump off'}</p>`,
              ]
        }
      </div>
      <footer>
        <p>${tip || 'Looking healthy — no action needed right now.'}</p>
        ${state !== 'good' && html`<button type="button" data-id="${id}">Mark as handled</button>`}
      </footer>
    </article>`;
}

/**
 * Takes the place of plainState in metricBar, because here low is bad, not high. With an orchard's
 * lower limit of 30, 29 is bad, 30 to 35 is watch and 36 is good.
 */
const moistureState = (value, from) => (value < from ? 'bad' : value < from + 6 ? 'watch' : 'good');
/**
 * Uses the same bounds as deriveStatus on the server, 30 and 45, so that bar and status agree.
 */
const tankState = (value) => (value < 30 ? 'bad' : value < 45 ? 'watch' : 'good');

// ---- what is pressed, and what comes in

at('fields').addEventListener('click', ({ target }) => {
  // One listener on the list also serves cards drawn later. Only the button carries a data-id, so
  // clicks elsewhere do nothing. The answer is not used: the server publishes the change, and the
  // stream brings the new card.
  if (target.dataset.id) press(target, `/api/fields/${encodeURIComponent(target.dataset.id)}/ack`);
});

// The event name has to equal the one the server gives openStream, or the page would stay at its
// first answer.
follow({
  event: 'telemetry',
  render: applyPayload,
  load: () =>
    getJson('/api/telemetry').catch((error) => {
      // Stands until a payload with an updatedAt replaces it. The error is thrown on so that
      // follow can mark the chip offline; swallowed, it would leave render with undefined.
      at('updatedAt').textContent = 'Waiting for farm server…';
      throw error;
    }),
});

loadFonts(FONTS);
