/** What the hand-off cell's dashboard draws, set in motion: its camera looks a tote over, its robot fetches it. */
import { animation, ellipse, fill, glow, layer, path, stroke } from './lottie.js';
import { drawingsOf } from './svg.js';

export const slug = 'dadazere-zi2-vla';

const { crate, tote, pedestal, upperArm, foreArm, hand } = drawingsOf(slug, [
  'crate',
  'tote',
  'pedestal',
  'upperArm',
  'foreArm',
  'hand',
]);

/** The page's views are 320 × 220 and often wider or higher: what moves there may leave them on all sides. */
const view = ({ layers, ...rest }) =>
  animation({
    width: 960,
    height: 440,
    layers: [
      ...layers.map((one) => ({ ...one, parent: one.parent ?? 'view' })),
      layer([], { name: 'view', at: [320, 110] }),
    ],
    ...rest,
  });

// ---- the camera: a line of light passes, and the points that it finds stay lit for a while

const LOOK = 105;
const [TOP, BOTTOM] = [-50, 270];
const passes = (y) => Math.round((LOOK * (y - TOP)) / (BOTTOM - TOP));

/** Corners of the tote, and which of them a line joins. */
const POINTS = [
  [112, 84],
  [208, 84],
  [97, 101],
  [223, 101],
  [140, 119],
  [180, 119],
  [126, 130],
  [194, 130],
  [126, 168],
  [194, 168],
  [110, 181],
  [210, 181],
];
const LINES = [
  [0, 1],
  [0, 2],
  [1, 3],
  [2, 6],
  [3, 7],
  [4, 6],
  [5, 7],
  [6, 8],
  [7, 9],
  [8, 10],
  [9, 11],
  [2, 10],
  [3, 11],
  [10, 11],
];

/** Dark, lit as the light passes, and dark again before the next look. */
function lit(y, bright) {
  const found = passes(y);
  const gone = Math.min(LOOK - 1, found + 46);
  return [
    [0, 0],
    [found, 0],
    [found + 3, bright],
    [gone, 0],
    [LOOK, 0],
  ];
}

const passing = [
  [0, [160, TOP]],
  [LOOK, [160, BOTTOM]],
];
const light = [
  layer(
    [
      path([
        [-600, 0],
        [600, 0],
      ]),
      stroke('#6fd6d0', 2),
    ],
    { at: passing },
  ),
  layer([ellipse(1000), glow('#6fd6d0', 500, 50)], { at: passing, size: [100, 6] }),
];

const vision = view({
  frames: LOOK,
  layers: [
    ...light,
    ...POINTS.map((at) => layer([ellipse(5), fill('#d5fffb')], { at, opacity: lit(at[1], 100) })),
    ...LINES.map(([from, to]) => {
      const ends = [POINTS[from], POINTS[to]];
      return layer([path(ends), stroke('#6fd6d0', 1.5)], {
        opacity: lit(Math.max(...ends.map(([, y]) => y)), 75),
      });
    }),
    layer(crate),
  ],
});

// ---- the robot: three scenes. The second is a little longer than the robot works, and then already rests

const SCENES = { rest: [0, 120], fetch: [120, 240], done: [360, 120] };

const SHOULDER = [92, 146];
const [UPPER, FORE] = [88, 92];
const GRIP = 22;

/** How far shoulder, elbow and wrist turn so that the hand hangs at this point. */
function joints([x, y]) {
  const [dx, dy] = [x - SHOULDER[0], y - SHOULDER[1]];
  const reach = Math.hypot(dx, dy);
  const degrees = (cosine) => (Math.acos(cosine) * 180) / Math.PI;
  const shoulder =
    (Math.atan2(dy, dx) * 180) / Math.PI -
    degrees((UPPER ** 2 + reach ** 2 - FORE ** 2) / (2 * UPPER * reach));
  const elbow = 180 - degrees((UPPER ** 2 + FORE ** 2 - reach ** 2) / (2 * UPPER * FORE));
  return [shoulder, elbow, -shoulder - elbow].map((angle) => Math.round(angle * 10) / 10);
}

const [BAY, STAGING] = [168, 244];
const [LOW, HIGH] = [134 - GRIP, 84];
const [taken, brought] = [SCENES.fetch[0] + 38, SCENES.fetch[0] + 150];

/** Where the hand is, frame by frame. */
const way = [
  [0, [BAY, HIGH]],
  [60, [BAY, HIGH + 4]],
  [SCENES.fetch[0], [BAY, HIGH]],
  [taken - 8, [BAY, LOW]],
  [taken + 4, [BAY, LOW]],
  [taken + 32, [BAY, HIGH]],
  [brought - 34, [STAGING, HIGH]],
  [brought - 8, [STAGING, LOW]],
  [brought + 4, [STAGING, LOW]],
  [brought + 28, [STAGING, HIGH]],
  [SCENES.fetch[0] + 222, [BAY, HIGH]],
  [SCENES.done[0], [BAY, HIGH]],
  [SCENES.done[0] + 60, [BAY, HIGH + 4]],
  [SCENES.done[0] + 120, [BAY, HIGH]],
];
const turnOf = (joint) => way.map(([frame, point]) => [frame, joints(point)[joint]]);

const from = (frame) => [
  [frame - 1, 0],
  [frame, 100],
];
const until = (frame) => [
  [frame - 1, 100],
  [frame, 0],
];

const robot = view({
  frames: SCENES.done[0] + SCENES.done[1],
  scenes: SCENES,
  layers: [
    layer(foreArm, { name: 'foreArm', parent: 'upperArm', at: [UPPER, 0], turn: turnOf(1) }),
    layer(hand, { name: 'hand', parent: 'foreArm', at: [FORE, 0], turn: turnOf(2) }),
    layer(tote, { parent: 'hand', at: [0, GRIP], opacity: [...from(taken), ...until(brought)] }),
    layer(upperArm, { name: 'upperArm', at: SHOULDER, turn: turnOf(0) }),
    layer(pedestal),
    layer(tote, { at: [STAGING, 134], opacity: from(brought) }),
    layer(tote, { at: [BAY, 134], opacity: until(taken) }),
  ],
});

export const files = { 'er2-vision.json': vision, 'partner-robot.json': robot };
