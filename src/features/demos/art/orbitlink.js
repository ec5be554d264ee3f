/** The satellite of the ground-station demo, silver and blue; the turning Earth and the radar's scan. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { animation, ellipse, fill, glow, layer, path, stroke } from './lottie.js';

export const slug = 'satellite';

// ---- the Earth turns about an upright axis, so each point keeps its height and moves from left to right

/** Rings of [longitude, latitude]: Natural Earth, 1:110m, public domain. */
const land = JSON.parse(readFileSync(join(import.meta.dirname, 'land.json'), 'utf8'));

const RADIUS = 384;
const SIZE = 800;
/** The continents are cut into slices of so many degrees: each is out of sight before it has to come back. */
const SLICE = 30;
const STEP = 15;
const FRAMES = 1800;
/** In the middle of the first picture. */
const FIRST = 62;

const radians = (degrees) => (degrees * Math.PI) / 180;
const around = (degrees) => ((((degrees + 180) % 360) + 360) % 360) - 180;

/** Where a point stands that lies so far east of the middle; what is behind the edge waits at it. */
function place(east, north) {
  const seen = Math.min(90, Math.max(-90, east));
  const x = RADIUS * Math.cos(radians(north)) * Math.sin(radians(seen));
  return [Math.round(SIZE / 2 + x), Math.round(SIZE / 2 - RADIUS * Math.sin(radians(north)))];
}

/** What of a ring lies on one side of a meridian. */
function cut(ring, meridian, side) {
  const isIn = ([east]) => (east - meridian) * side >= 0;
  return ring.flatMap((point, index) => {
    const next = ring[(index + 1) % ring.length];
    if (isIn(point) === isIn(next)) return isIn(point) ? [point] : [];
    const share = (meridian - point[0]) / (next[0] - point[0]);
    const edge = [meridian, point[1] + share * (next[1] - point[1])];
    return isIn(point) ? [point, edge] : [edge];
  });
}

const slices = Array.from({ length: 360 / SLICE }, (_, index) => {
  const from = -180 + index * SLICE;
  // A little wider, so that no seam shows.
  const rings = land.map((ring) => cut(cut(ring, from - 0.3, 1), from + SLICE + 0.3, -1));
  return { middle: from + SLICE / 2, rings: rings.filter((ring) => ring.length > 2) };
});

const isSeen = (east) => Math.abs(east) < 90 + SLICE / 2 + 1;

/** The keyframes of what lies around a meridian, for a whole turn. */
function turning(middle, shapeAt) {
  const steps = 360 / STEP;
  const eastAt = (step) => around(middle - FIRST + step * STEP);
  const kept = Array.from({ length: steps + 1 }, (_, step) => step).filter(
    (step) => step % steps === 0 || [step - 1, step, step + 1].some((near) => isSeen(eastAt(near))),
  );
  return kept.map((step, index) => {
    const next = kept[index + 1];
    const isHidden = next !== undefined && !isSeen(eastAt(step)) && !isSeen(eastAt(next));
    const even = { i: { x: 0.8, y: 0.8 }, o: { x: 0.2, y: 0.2 } };
    return {
      t: (step * FRAMES) / steps,
      s: [shapeAt(eastAt(step)).ks.k],
      ...(next !== undefined && (isHidden ? { h: 1 } : even)),
    };
  });
}

const moving = (middle, shapeAt) => ({ ty: 'sh', ks: { a: 1, k: turning(middle, shapeAt) } });

const continents = slices.map(({ middle, rings }) =>
  layer([
    ...rings.map((ring) =>
      moving(middle, (east) =>
        path(
          ring.map(([longitude, latitude]) => place(east + longitude - middle, latitude)),
          true,
        ),
      ),
    ),
    fill('#6db3c4'),
  ]),
);

const parallel = (north) => path([place(-90, north), place(90, north)]);
const meridian = (middle) =>
  moving(middle, (east) => path([-80, -60, -40, -20, 0, 20, 40, 60, 80].map((north) => place(east, north))));
const grid = layer([
  ...[-60, -30, 0, 30, 60].map(parallel),
  ...slices.map(({ middle }) => meridian(middle)),
  stroke('#9fdcee', 3, 16),
]);

/** The first picture of the globe as one SVG path, for a page that shows it without the player. */
export const stillEarth = slices
  .flatMap(({ middle, rings }) =>
    isSeen(around(middle - FIRST))
      ? rings.map((ring) =>
          ring.map(([longitude, latitude]) => place(around(middle - FIRST) + longitude - middle, latitude)),
        )
      : [],
  )
  .map((points) => `M${points.map((point) => point.join(' ')).join('L')}z`)
  .join('');

// ---- the radar: a beam goes round, and what it meets lights up and fades

const RADAR = 200;
const SCAN = 120;
const echoes = [
  { at: [132, 62], turn: 40 },
  { at: [58, 118], turn: 238 },
  { at: [118, 150], turn: 160 },
];
const wedge = [0, 8, 16, 24, 32, 40, 48].map((degrees) => {
  const angle = radians(degrees - 138);
  return path([[0, 0], [88 * Math.cos(angle), 88 * Math.sin(angle)].map(Math.round)]);
});

const radar = [
  ...echoes.map(({ at, turn }) => {
    const met = Math.round((turn / 360) * SCAN);
    const fading = [
      [0, 10],
      [met, 10],
      [met + 3, 100],
      [SCAN, 10],
    ];
    return layer([ellipse(9), fill('#e9fbff')], { at, opacity: fading });
  }),
  {
    ...layer([...wedge.slice(-1), stroke('#bdf0ff', 2.5)], { at: [RADAR / 2, RADAR / 2] }),
    turns: true,
  },
  {
    ...layer([...wedge, stroke('#7fdcf5', 11, 13)], { at: [RADAR / 2, RADAR / 2] }),
    turns: true,
  },
  layer([ellipse(180), ellipse(120), ellipse(60), stroke('#7fdcf5', 1.6, 55)], {
    at: [RADAR / 2, RADAR / 2],
  }),
  layer(
    [
      path([
        [-90, 0],
        [90, 0],
      ]),
      path([
        [0, -90],
        [0, 90],
      ]),
      stroke('#7fdcf5', 1.2, 30),
    ],
    {
      at: [RADAR / 2, RADAR / 2],
    },
  ),
  layer([ellipse(180), glow('#2f8fae', 90, 38)], { at: [RADAR / 2, RADAR / 2] }),
].map(({ turns, ...one }) => {
  if (turns) {
    const even = { i: { x: [0.8], y: [0.8] }, o: { x: [0.2], y: [0.2] } };
    one.ks.r = {
      a: 1,
      k: [
        { t: 0, s: [0], ...even },
        { t: SCAN, s: [360] },
      ],
    };
  }
  return one;
});

// ---- the satellite

/** A wing of cells, folded out to the right. */
const wing = (cell, edge) => `
  <path d="M0 -4h16v8H0z" fill="${edge}"/>
  <g transform="translate(16)">
    <path d="M0 -34h132v68H0z" fill="url(#cells)" stroke="${edge}" stroke-width="3.500"/>
    <path d="M22 -34v68M44 -34v68M66 -34v68M88 -34v68M110 -34v68M0 0h132" stroke="${cell}" stroke-width="1.600"/>
    <path d="M4 -30h124L60 30H4z" fill="#fff" opacity=".1"/>
  </g>`;

const satellite = ({ body, dark, foil, cells, cell, edge }) => `
  <svg xmlns="http://www.w3.org/2000/svg" width="400" height="160" viewBox="-200 -80 400 160">
    <defs>
      <linearGradient id="body" x2="0" y2="1"><stop stop-color="#fff"/><stop offset=".45" stop-color="${body}"/><stop offset="1" stop-color="${dark}"/></linearGradient>
      <linearGradient id="foil" x2="1" y2="1"><stop stop-color="${foil[0]}"/><stop offset=".5" stop-color="${foil[1]}"/><stop offset="1" stop-color="${foil[0]}"/></linearGradient>
      <linearGradient id="cells" x2="1" y2="1"><stop stop-color="${cells[0]}"/><stop offset="1" stop-color="${cells[1]}"/></linearGradient>
      <linearGradient id="dish" x2="0" y2="1"><stop stop-color="${dark}"/><stop offset="1" stop-color="#fff"/></linearGradient>
    </defs>
    <g transform="translate(30)">${wing(cell, edge)}</g>
    <g transform="translate(-30) scale(-1 1)">${wing(cell, edge)}</g>
    <path d="M0 -42v-20" stroke="${edge}" stroke-width="3"/><circle cy="-64" r="4" fill="${foil[0]}"/>
    <path d="M-30 -42h60v72h-60z" fill="url(#body)" stroke="${dark}" stroke-width="2"/>
    <path d="M-30 -12h60v24h-60z" fill="url(#foil)"/>
    <path d="M-22 -34h18v14h-18z" fill="${cells[1]}"/><circle cx="14" cy="-27" r="7" fill="${cells[1]}" stroke="#fff" stroke-width="2"/>
    <path d="M-8 30h16v8H-8z" fill="${dark}"/>
    <path d="M-30 60Q0 22 30 60Q0 70 -30 60z" fill="url(#dish)" stroke="${dark}" stroke-width="2"/>
    <path d="M0 58v14" stroke="${edge}" stroke-width="3"/><circle cy="73" r="3.500" fill="#fff"/>
  </svg>`;

export const files = {
  'satellite.png': satellite({
    body: '#e6ebf2',
    dark: '#8996a8',
    foil: ['#ffe2a0', '#d99a3a'],
    cells: ['#5d86c9', '#1f3c72'],
    cell: '#a9c6f2',
    edge: '#d3dce8',
  }),
  'satellite-2.png': satellite({
    body: '#8fb9ea',
    dark: '#2f5689',
    foil: ['#7fb5f0', '#3b6fb0'],
    cells: ['#2d5794', '#122a52'],
    cell: '#5f90cf',
    edge: '#6f9fd8',
  }),
  'earth.json': animation({ width: SIZE, height: SIZE, frames: FRAMES, layers: [...continents, grid] }),
  'radar.json': animation({ width: RADAR, height: RADAR, frames: SCAN, layers: radar }),
};
