/** Shows what an inspection has found and, beside an edge gateway, the plant's figures. */

const element = (id) => document.getElementById(id);
/**
 * A model wrote the result, so a list may be missing or be something else; it then counts as
 * empty.
 */
const listOf = (value) => (Array.isArray(value) ? value : []);
const textOf = (value) => (value === null || value === undefined ? '' : String(value));
const counted = (list, thing) => `${list.length} ${thing}${list.length === 1 ? '' : 's'}`;

/** Everything that was found enters the page as text. */
function make(tag, text = '', className = '') {
  const made = document.createElement(tag);
  made.textContent = text;
  made.className = className;
  return made;
}

/**
 * Prefers the result that data.js has put on the window, since browsers commonly refuse `fetch` to
 * a page opened straight from disk. Only without such an object is the JSON file asked for.
 */
async function loadResult() {
  const embedded = window.__ROBOTICS_ER_RESULT__;
  if (embedded && typeof embedded === 'object') return embedded;
  // A failed connection becomes undefined, so that it ends in the same message as a bad status.
  const response = await fetch('./data/result.json', { cache: 'no-store' }).catch(() => undefined);
  if (!response?.ok) throw new Error('Could not load inspection result');
  return response.json();
}

function showResult(result) {
  // Without a status the result is shown as "watch", not as in order.
  const status = textOf(result.safety?.status) || 'watch';
  const [readings, objects] = [listOf(result.readings), listOf(result.objects)];
  const hazards = listOf(result.safety?.hazards);

  element('summaryText').textContent = textOf(result.summary);
  element('statusBadge').textContent = status;
  // The status also picks the style: "Watch" gives the class "badge--watch".
  element('statusBadge').className = `badge badge--${status.toLowerCase()}`;
  element('readingsBadge').textContent = counted(readings, 'reading');
  element('objectsBadge').textContent = counted(objects, 'object');
  const { inspected_at } = result;
  element('inspectedAt').textContent = inspected_at ? new Date(inspected_at).toLocaleString() : '';

  showTable(element('readingsTable'), readings, {
    Type: (reading) => reading.type,
    Value: (reading) => reading.value,
    Unit: (reading) => reading.unit,
    Confidence: (reading) => reading.confidence,
  });
  showTable(element('objectsTable'), objects, {
    Label: (object) => object.label,
    'Point [y,x]': (object) => listOf(object.point).join(', '),
    Confidence: (object) => object.confidence,
  });
  const lines = hazards.length ? hazards.map(textOf) : ['No hazards reported'];
  element('hazardsList').replaceChildren(...lines.map((line) => make('li', line)));
  element('hazardsList').classList.toggle('none', hazards.length === 0);

  const json = JSON.stringify(result, null, 2);
  element('rawJson').textContent = json;
  // Assigned rather than added as a listener, so showing another result replaces the handler and
  // the old JSON is not copied.
  element('copyJsonBtn').onclick = () => copy(json);
}

/** One column for each entry of `columns`: its heading, and what a row shows there. */
function showTable(place, rows, columns) {
  if (rows.length === 0) return place.replaceChildren(make('p', 'None', 'muted'));
  const table = make('table');
  const head = table.createTHead().insertRow();
  head.append(...Object.keys(columns).map((title) => make('th', title)));
  const body = table.createTBody();
  for (const row of rows) {
    // Keys and values of `columns` come in the same order, which keeps cells below their headings.
    // A row that is null gives empty cells.
    const cells = Object.values(columns).map((cellOf) => make('td', textOf(cellOf(row ?? {}))));
    body.insertRow().append(...cells);
  }
  place.replaceChildren(table);
}

/**
 * Where the clipboard is missing or refused, the label says so and stays until a later copy
 * succeeds.
 */
async function copy(text) {
  const button = element('copyJsonBtn');
  try {
    await navigator.clipboard.writeText(text);
    button.textContent = 'Copied';
    setTimeout(() => {
      button.textContent = 'Copy JSON';
    }, 1200);
  } catch {
    button.textContent = 'Copy failed';
  }
}

/** The picture may have been replaced by one of another kind. */
function followFrame(image) {
  // Each failed load takes the next kind from this list, and setting `src` starts another try.
  // When the list is empty, a line of text replaces the picture, so the tries come to an end.
  const kinds = ['jpeg', 'png', 'webp', 'gif'];
  image.addEventListener('error', () => {
    const kind = kinds.shift();
    if (kind) image.src = `./assets/frame.${kind}`;
    else image.replaceWith(make('p', 'Frame image not found in assets/.', 'muted'));
  });
  // It may have failed before anybody listened.
  if (image.complete && !image.naturalWidth) image.setAttribute('src', image.getAttribute('src'));
}

/** What the edge gateway has exported, or what it says itself when this page comes from there. */
async function loadKpi() {
  // The exported file is asked first, then the gateway. A bad status or broken JSON leads on to
  // the next address, and undefined comes back when both fail.
  for (const address of ['./data/kpi.json', '/api/kpi']) {
    try {
      const response = await fetch(address, { cache: 'no-store' });
      if (!response.ok) continue;
      const body = await response.json();
      // The gateway may wrap its figures: `{ kpi: { metrics } }` gives the inner object, anything
      // else is taken whole.
      return address === '/api/kpi' ? (body?.kpi ?? body) : body;
    } catch {
      // There is none, or it is not whole.
    }
  }
  return undefined;
}

/**
 * Heading of each tile and its field in `kpi.metrics`, in the order shown.
 */
const KPI_TILES = {
  'Inspect events': 'inspect_count',
  Hazard: 'safety_hazard',
  Watch: 'safety_watch',
  Compliant: 'safety_compliant',
  'Motion skips': 'motion_skips',
  Cameras: 'camera_count',
};

/**
 * Without metrics the whole section is hidden; a single missing figure is shown as 0.
 */
function showKpi(kpi) {
  element('kpiSection').classList.toggle('hidden', !kpi?.metrics);
  if (!kpi?.metrics) return;
  const tiles = Object.entries(KPI_TILES).map(([label, field]) => {
    const tile = make('div', '', 'tile');
    tile.append(make('span', label), make('b', textOf(kpi.metrics[field] ?? 0)));
    return tile;
  });
  element('kpiWidgets').className = 'tiles';
  element('kpiWidgets').replaceChildren(...tiles);
}

/**
 * The picture comes first, so it is looked after even when no result loads. An error there or in
 * the result skips the figures and puts its message where the summary would be.
 */
async function start() {
  try {
    if (element('frameImg')) followFrame(element('frameImg'));
    showResult(await loadResult());
    showKpi(await loadKpi());
  } catch (error) {
    element('summaryText').textContent = error.message || 'Failed to load result';
  }
}

start();
