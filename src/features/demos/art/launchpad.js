/** The rocket of the launch demo: alone, held at its tower, and on its way; and the air around its pad. */
import { animation, ellipse, glow, layer } from './lottie.js';

/**
 * Exported beside `files`, the same pair that orbitlink.js gives.
 */
export const slug = 'launch';

/** Nose at 60, engines at 560, whatever stands around it. */
const rocket = `
  <g>
    <path d="M171 552l10-34h28l9 34zM262 552l9-34h28l10 34z" fill="url(#bell)"/>
    <path d="M216 566l8-26h32l8 26z" fill="url(#bell)"/>
    <path d="M175 372c0-26 8-44 17-56 9 12 17 30 17 56v150h-34zM271 372c0-26 8-44 17-56 9 12 17 30 17 56v150h-34z" fill="url(#metal)"/>
    <path d="M175 390h34v10h-34zM271 390h34v10h-34z" fill="#5b5fd0"/>
    <path d="M175 500h34v22h-34zM271 500h34v22h-34z" fill="url(#dark)"/>
    <path d="M205 180c0-56 19-98 35-120 16 22 35 64 35 120v362h-70z" fill="url(#metal)"/>
    <path d="M205 180c0-56 19-98 35-120 16 22 35 64 35 120z" fill="url(#nose)" clip-path="url(#tip)"/>
    <path d="M205 232h70v16h-70z" fill="url(#dark)"/>
    <path d="M205 254h70v5h-70z" fill="#8f93ff"/>
    <path d="M205 516h70v26h-70z" fill="url(#dark)"/>
    <path d="M205 420h70" stroke="#3a3c66" stroke-opacity=".35" stroke-width="1.500"/>
    <path d="M205 330h70" stroke="#3a3c66" stroke-opacity=".35" stroke-width="1.500"/>
    <circle cx="240" cy="182" r="11" fill="#23244a" stroke="#fff" stroke-opacity=".75" stroke-width="3"/>
    <path d="M234 178a9 9 0 0 1 9-4" stroke="#aeb4ff" stroke-width="2" fill="none" stroke-linecap="round"/>
    <g fill="#4448b8" font-family="Liberation Sans, Arial, sans-serif" font-weight="700" font-size="25" text-anchor="middle">
      <text x="240" y="298">Q</text><text x="240" y="323">A</text><text x="240" y="348">V</text>
    </g>
    <path d="M192 322v-10M288 322v-10" stroke="#d9dcff" stroke-width="3" stroke-linecap="round"/>
  </g>`;

/**
 * The ids here are what the drawings name in `url(#…)`, so a renamed one must change in both
 * places. `fire` and `core` run downward through `y2="1"`; the other linear gradients run from
 * left to right, which makes flat shapes look round. `tip` cuts the nose colour off at y 132, so
 * only the part from 60 to 132 is tinted.
 */
const colours = `
  <linearGradient id="metal"><stop stop-color="#a9add0"/><stop offset=".28" stop-color="#fdfdff"/><stop offset=".62" stop-color="#dfe1f4"/><stop offset="1" stop-color="#70759f"/></linearGradient>
  <linearGradient id="nose"><stop stop-color="#4b4fc0"/><stop offset=".35" stop-color="#a3a7ff"/><stop offset="1" stop-color="#35378a"/></linearGradient>
  <linearGradient id="dark"><stop stop-color="#2a2c50"/><stop offset=".32" stop-color="#5a5d8c"/><stop offset="1" stop-color="#1b1c38"/></linearGradient>
  <linearGradient id="bell"><stop stop-color="#23243f"/><stop offset=".4" stop-color="#70749f"/><stop offset="1" stop-color="#191a30"/></linearGradient>
  <linearGradient id="fire" x2="0" y2="1"><stop stop-color="#fff"/><stop offset=".12" stop-color="#fff3c4"/><stop offset=".35" stop-color="#ffc165"/><stop offset=".68" stop-color="#ff7a4d" stop-opacity=".8"/><stop offset="1" stop-color="#ff4f7a" stop-opacity="0"/></linearGradient>
  <linearGradient id="core" x2="0" y2="1"><stop stop-color="#fff"/><stop offset=".6" stop-color="#fff6d8" stop-opacity=".9"/><stop offset="1" stop-color="#ffd992" stop-opacity="0"/></linearGradient>
  <radialGradient id="halo"><stop stop-color="#ffb46b" stop-opacity=".75"/><stop offset="1" stop-color="#ff7a4d" stop-opacity="0"/></radialGradient>
  <clipPath id="tip"><path d="M200 50h80v82h-80z"/></clipPath>
  <filter id="soft" x="-50%" y="-20%" width="200%" height="150%"><feGaussianBlur stdDeviation="5"/></filter>`;

/**
 * The viewBox equals the size in pixels, so one unit of a path is one pixel and a taller picture
 * only adds room below. The same definitions go into each drawing, whether it uses them or not.
 */
const draw = (height, content) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="${height}" viewBox="0 0 480 ${height}"><defs>${colours}</defs>${content}</svg>`;

/** A lattice mast with its cross bars. */
function mast(left, right, top, foot, step) {
  const bars = [];
  // `step` must be above zero or the loop does not end. From 116 to 566 by 45 it makes ten fields,
  // the last from 521 to 566; the foot itself gets no bar.
  for (let y = top; y < foot; y += step) {
    // Keeps the last cross inside the mast when the height is no multiple of the step.
    const next = Math.min(y + step, foot);
    bars.push(`M${left} ${y}H${right}M${left} ${y}L${right} ${next}M${right} ${y}L${left} ${next}`);
  }
  return `<path d="M${left} ${top}V${foot}M${right} ${top}V${foot}" stroke="#8488bd" stroke-width="5"/>
    <path d="${bars.join('')}" stroke="#6569a0" stroke-width="2"/>`;
}

/** An arm from the tower to the rocket, with its hose. */
const arm = (y, to) => `
  <path d="M124 ${y}H${to}M124 ${y + 12}H${to}M130 ${y}l12 12 12-12 12 12 12-12" stroke="#8f93c8" stroke-width="3" fill="none"/>
  <path d="M120 ${y + 18}q42 26 ${to - 122} -2" stroke="#4c4f86" stroke-width="3" fill="none"/>`;

/**
 * The arms end one unit inside the rocket: at 206 where the body begins at 205, and at 176 where
 * the booster begins at 175. The lamps sit on every second bar of the mast, 161 being 116 + 45, so
 * they must move with its top and step.
 */
const tower = `
  ${mast(76, 124, 116, 566, 45)}
  <path d="M100 116V58" stroke="#8488bd" stroke-width="3"/>
  <circle cx="100" cy="56" r="14" fill="#ff6b6b" opacity=".28"/><circle cx="100" cy="56" r="4.500" fill="#ff9a8f"/>
  ${arm(196, 206)}${arm(296, 206)}${arm(420, 176)}
  <path d="M68 566h64v-9H68z" fill="#5a5e95"/>
  ${[161, 251, 341, 431, 521].map((y) => `<circle cx="100" cy="${y}" r="3.500" fill="#ffdf9a"/>`).join('')}`;

/**
 * Two teardrops hang from y 556: a blurred outer one of the full length and a sharp core of 62% of
 * it. With x 240, width 54 and length 330 the top spans 213 to 267 and the tip lies at 886, just
 * inside the 900 high picture.
 */
const flame = (x, width, length) => `
  <path d="M${x - width / 2} 556C${x - width} ${556 + length * 0.4} ${x - width * 0.35} ${556 + length * 0.8} ${x} ${556 + length}
    C${x + width * 0.35} ${556 + length * 0.8} ${x + width} ${556 + length * 0.4} ${x + width / 2} 556z" fill="url(#fire)" filter="url(#soft)"/>
  <path d="M${x - width * 0.28} 556C${x - width * 0.4} ${556 + length * 0.25} ${x - width * 0.12} ${556 + length * 0.5} ${x} ${556 + length * 0.62}
    C${x + width * 0.12} ${556 + length * 0.5} ${x + width * 0.4} ${556 + length * 0.25} ${x + width * 0.28} 556z" fill="url(#core)"/>`;

// ---- the air: stars that twinkle, vapour that drifts off the tanks, light that breathes

const WIDTH = 800;
const HEIGHT = 360;
/**
 * At the 30 frames a second that `animation` sets, a loop of eight seconds.
 */
const FRAMES = 240;

/**
 * Everything about a star is worked out from its index, so each build gives the same sky. Star 4
 * stands at x 19, since 4 * 197 + 31 = 819 wraps at 800.
 */
const stars = Array.from({ length: 34 }, (_, index) => {
  const at = [(index * 197 + 31) % WIDTH, 12 + ((index * 83) % 190)];
  // At most 119, so the twinkle, 100 frames long, is over by frame 219 and the star is dim again
  // when the loop closes.
  const turn = (index * 37) % 120;
  // Percent: the brightest stars reach 55, 70, 85 or 100.
  const [dim, bright] = [18, 55 + (index % 4) * 15];
  const opacity = [
    [0, dim],
    [turn, dim],
    [turn + 45, bright],
    [turn + 100, dim],
    [FRAMES, dim],
  ];
  return layer([ellipse(6), glow('#dfe2ff', 3)], {
    at,
    opacity,
    size: [60 + (index % 3) * 25, 60 + (index % 3) * 25],
  });
});

/** A puff leaves the rocket, grows and is gone before the loop begins again. */
const puffs = Array.from({ length: 12 }, (_, index) => {
  // The last puff starts at 154 and ends at 226, within the 240 frames. More puffs or a longer
  // drift must keep that sum below `FRAMES`, or the loop would cut them off.
  const start = index * 14;
  const side = index % 2 ? 1 : -1;
  const from = [WIDTH / 2 + side * 14, 270 + (index % 3) * 14];
  // Puff 3 goes right from [414, 270] to [576, 260]: 90 + 3 * 24 outward, and 26 - 36, so slightly
  // up. The first three of every four sink instead.
  const to = [from[0] + side * (90 + (index % 5) * 24), from[1] + 26 - (index % 4) * 12];
  // Before its first keyframe and after its last a value holds still, so the opacity of 0 at both
  // ends hides a puff outside its own 72 frames.
  return layer([ellipse(90, 60), glow('#c6caff', 45, 60)], {
    at: [
      [start, from],
      [start + 72, to],
    ],
    size: [
      [start, [20, 20]],
      [start + 72, [150, 130]],
    ],
    opacity: [
      [start, 0],
      [start + 14, 42],
      [start + 72, 0],
    ],
  });
});

/**
 * Begins and ends at 45 so that the loop has no jump. The ellipse reaches down to y 430, and the
 * scene cuts it at 360.
 */
const breath = layer([ellipse(620, 260), glow('#7d7bff', 310, 55)], {
  at: [WIDTH / 2, 300],
  opacity: [
    [0, 45],
    [FRAMES / 2, 85],
    [FRAMES, 45],
  ],
});

/**
 * What comes later in an SVG lies on top, so the rocket follows the tower and the flames and
 * covers where they meet it. In the scene the order is reversed: the first layer is in front, so
 * vapour passes before the stars and the glow stays behind both.
 */
export const files = {
  'rocket.png': draw(640, rocket),
  'rocket-pad.png': draw(640, tower + rocket),
  'rocket-fire.png': draw(
    900,
    `<ellipse cx="240" cy="600" rx="150" ry="120" fill="url(#halo)"/>${flame(192, 30, 190)}${flame(288, 30, 190)}${flame(240, 54, 330)}${rocket}`,
  ),
  'liftoff-scene.json': animation({
    width: WIDTH,
    height: HEIGHT,
    frames: FRAMES,
    layers: [...puffs, ...stars, breath],
  }),
};
