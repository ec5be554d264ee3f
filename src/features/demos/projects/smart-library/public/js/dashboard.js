// @include cards.js

// @include later.js

// ---- the library

const FONTS =
  'https://fonts.googleapis.com/css2?family=DM+Sans:wght@400;500;600;700&family=Literata:opsz,wght@7..72,600;7..72,700&display=swap';

/** From and to, by the type of a zone: air temperature in °C, humidity in % and noise in dB. */
const ZONE_LIMITS = {
  reading: { temp: [21, 26], humidity: [40, 58], noise: [32, 48] },
  study: { temp: [21, 27], humidity: [38, 55], noise: [40, 58] },
  lab: { temp: [20, 25], humidity: [38, 52], noise: [38, 52] },
  quiet: { temp: [20, 25], humidity: [42, 58], noise: [28, 42] },
};

/**
 * Each entry pairs the word on the pill with the class on the card. The class also decides whether
 * the card offers its button.
 */
const HEALTH = { attention: ['Needs attention', 'bad'], warning: ['Warning', 'watch'] };
const COMFORTABLE = ['Comfortable', 'good'];
/**
 * A status without an entry, 'comfortable' included, counts as comfortable, so a new status from
 * the server stays unnoticed until HEALTH knows it.
 */
const zoneHealth = (status) => HEALTH[status] ?? COMFORTABLE;
const TAGS = { critical: ['Urgent', 'bad'], warning: ['Warning', 'watch'] };

/**
 * Redraws the page from one whole payload. A missing list counts as empty and so clears its
 * section instead of keeping what stood there.
 */
function applyPayload({ zones, alerts, updatedAt }) {
  show(at('summary'), html`${figuresOf(zones ?? []).map(figure)}`);
  show(at('zones'), html`${(zones ?? []).map(card)}`);
  show(at('alerts'), html`${alertItems(alerts ?? [], TAGS, 'No alerts — campus conditions look good.')}`);
  at('updatedAt').textContent = updatedAt
    ? `Last update ${new Date(updatedAt).toLocaleTimeString()}`
    : 'Receiving live data…';
}

// ---- the summary

function figuresOf(zones) {
  const count = (wanted) => zones.filter(({ status }) => status === wanted).length;
  // A missing or non-numeric reading adds 0, so one such zone cannot turn a total into NaN. It
  // still counts in the divisor of the average temperature.
  const sum = (key) => zones.reduce((total, zone) => total + (Number(zone[key]) || 0), 0);
  const [attention, warnings] = [count('attention'), count('warning')];
  const [used, total] = [sum('seats_used'), sum('seats_total')];
  // Comfortable zones are those left after attention and warnings. The seeded zones give '3 of 4'
  // with '1 with warnings', 152 - 114 = 38 free seats, and 92.5 / 4 = 23.1°C. Without zones the
  // average shows a dash, as there is nothing to divide by.
  return [
    {
      label: 'Zones comfortable',
      value: `${zones.length - attention - warnings} of ${zones.length}`,
      hint: warnings ? `${warnings} with warnings` : !attention && 'All zones within targets',
    },
    {
      label: 'Need attention',
      value: attention,
      hint: attention ? 'Staff can acknowledge on the zone card' : 'No urgent issues',
      state: attention && 'bad',
    },
    { label: 'Seats available', value: total - used, hint: `${used} of ${total} in use campus-wide` },
    {
      label: 'Avg temperature',
      value: zones.length ? `${(sum('temp_c') / zones.length).toFixed(1)}°C` : '—',
      hint: 'Across all library zones',
    },
  ];
}

// ---- one card for each zone

function card(zone) {
  const { id, name, floor, type, status, temp_c, humidity, noise_db, lights_pct } = zone;
  const [word, state] = zoneHealth(status);
  const limits = ZONE_LIMITS[type] ?? ZONE_LIMITS.reading;
  // The noise bar gets 10 dB of room above the limit, because the server's loud event can go that
  // far over. A reading zone's bar therefore runs from 32 to 58 dB.
  const [quietest, loudest] = limits.noise;
  const [used, total] = [Number(zone.seats_used) || 0, Number(zone.seats_total) || 0];
  // A share from 0 to 1, used both for the drawing and the percentage. A zone with no seats counts
  // as empty instead of dividing by zero.
  const full = total > 0 ? used / total : 0;
  return html`
    <article class="area stripe ${state}" data-key="${id}">
      ${scene(zone, full)}
      <header>
        <h3>${name}</h3>
        <p class="sub">${floor}</p>
        <span class="pill">${word}</span>
      </header>
      <div class="levels">
        ${metricBar('Temperature', temp_c, '°C', limits.temp)}
        ${metricBar('Humidity', humidity, '%', limits.humidity)}
        ${metricBar('Noise level', noise_db, ' dB', [quietest, loudest + 10])}
        <p class="good">
          <span>Lighting</span>
          <span class="bar"><i style="width: ${levelOf(Number(lights_pct) || 0, 0, 100)}%"></i></span>
          <b>${lights_pct}%</b>
        </p>
      </div>
      <footer>
        <p><span><b>${used} / ${total}</b> seats ·</span> <span>${Math.round(full * 100)}% full</span></p>
        ${state !== 'good' && html`<button type="button" data-id="${id}">Staff acknowledge &amp; resolve</button>`}
      </footer>
    </article>`;
}

/** Where people sit, in the order in which they take their places; `desk` stands before each of them. */
const ROOMS = {
  reading: { y: 79, seats: [182, 218, 146, 254, 110, 290, 74, 326, 38, 362], desk: 'book', deskY: 76 },
  study: { y: 80, seats: [200, 174, 226, 294, 106, 80, 320, 54, 346] },
  lab: { y: 70, seats: [180, 220, 140, 260, 100, 300, 60, 340], desk: 'monitor', deskY: 79, isFixed: true },
  quiet: {
    y: 88,
    seats: [170, 230, 92, 308, 44, 356],
    desk: 'seat',
    deskY: 0,
    chair: 'chair',
    isFixed: true,
  },
};
const CLOTHES = ['#c96b52', '#5f8fc4', '#d6a552', '#6aa58a', '#9c7fc2', '#d9d2c3'];

/** The room as it is: its readers, its lamps and its noise. */
function scene({ type, noise_db, lights_pct }, full) {
  // An unknown type is drawn as the reading room. The name also selects the noise limits and the
  // '-room', '-front' and '-light' symbols, so a new type in ROOMS needs an entry in ZONE_LIMITS
  // and those symbols too.
  const name = ROOMS[type] ? type : 'reading';
  const { y, seats, desk, deskY, chair, isFixed } = ROOMS[name];
  // The drawing has fewer places than the zone, so it shows the share: 62 of 80 seats is 0.775,
  // and of 10 places that rounds to 8 readers.
  const taken = Math.round(full * seats.length);
  const put = (shape, places, top) =>
    html`${places.map((x) => html`<use href="#${shape}" x="${x}" y="${top}" />`)}`;
  // Places fill from the front of the list, so when a reader comes or goes the others keep their
  // place and colour. Colours repeat after the sixth.
  const readers = seats
    .slice(0, taken)
    .map(
      (x, index) => html`<use href="#reader" x="${x}" y="${y}" color="${CLOTHES[index % CLOTHES.length]}" />`,
    );
  // The sound marks respond to the last 8 dB below the limit. For a study zone that is 50 to 58
  // dB, so a reading of 52 lies a quarter of the way in.
  const loudest = ZONE_LIMITS[name].noise[1];
  const loudness = levelOf(noise_db, loudest - 8, loudest) / 100;
  // SVG paints in document order: chairs go behind the readers, desks in front, and the lamps
  // above the dusk. With isFixed a desk stands at each place; otherwise it appears only with its
  // reader, as a book does.
  return html`
    <svg class="scene" viewBox="0 0 400 100" preserveAspectRatio="xMidYMax slice" style="--lights: ${lights_pct / 100}; --loud: ${loudness}" aria-hidden="true">
      <use href="#${name}-room" />
      ${chair && put(chair, seats, 0)}
      <g>${readers}</g>
      <use href="#${name}-front" />
      <g>${desk && put(desk, isFixed ? seats : seats.slice(0, taken), deskY)}</g>
      <rect class="dusk" width="400" height="100" />
      <use class="lamps" href="#${name}-light" />
      <g class="noise">${put('sound', seats.slice(0, 5), y - 28)}</g>
    </svg>`;
}

// ---- what is pressed, and what comes in

at('zones').addEventListener('click', ({ target }) => {
  // The listener sits on the container because the cards are replaced with each payload. Only the
  // button carries data-id; the article has data-key, so a click elsewhere on a card does nothing.
  const { id } = target.dataset;
  if (id) press(target, `/api/zones/${encodeURIComponent(id)}/ack`, undefined, 'Resolving…');
});

follow({
  event: 'telemetry',
  render: applyPayload,
  // This reply holds up to 12 alerts, a streamed one at most 8, so the alert list can get shorter
  // with the first event. Its history goes unused here.
  load: () => getJson('/api/telemetry'),
  offline: 'Offline',
  reconnecting: 'Reconnecting…',
});

loadFonts(FONTS);
