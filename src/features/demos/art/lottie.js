/**
 * What Lottie animations are written with. Times are frames of a loop, colours `#rrggbb`; a value that moves is a
 * list of [frame, value], eased between them.
 */

const EASE = { i: { x: [0.4], y: [1] }, o: { x: [0.6], y: [0] } };

function value(given) {
  if (!Array.isArray(given?.[0])) return { a: 0, k: given };
  const k = given.map(([t, s], index) => ({
    t,
    s: [s].flat(),
    ...(index < given.length - 1 && EASE),
  }));
  return { a: 1, k };
}

const colour = (hex) => [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16) / 255);

export const ellipse = (width, height = width) => ({ ty: 'el', p: value([0, 0]), s: value([width, height]) });
export const fill = (hex, opacity = 100) => ({
  ty: 'fl',
  c: { a: 0, k: [...colour(hex), 1] },
  o: value(opacity),
});
export const stroke = (hex, width, opacity = 100) => ({
  ty: 'st',
  c: { a: 0, k: [...colour(hex), 1] },
  o: value(opacity),
  w: value(width),
  lc: 2,
  lj: 2,
});

/** A fill that fades from its middle to nothing. */
export const glow = (hex, radius, opacity = 100) => ({
  ty: 'gf',
  t: 2,
  o: value(opacity),
  s: value([0, 0]),
  e: value([radius, 0]),
  g: { p: 2, k: { a: 0, k: [0, ...colour(hex), 1, ...colour(hex), 0, 1, 1, 0] } },
});

/** A straight line or, with `closed`, an area through the points. */
export const path = (points, closed = false) => {
  const still = points.map(() => [0, 0]);
  return { ty: 'sh', ks: { a: 0, k: { v: points, i: still, o: still, c: closed } } };
};

/** An outline with its fill and stroke. */
export const group = (shapes) => ({
  ty: 'gr',
  it: [
    ...shapes,
    { ty: 'tr', p: value([0, 0]), a: value([0, 0]), s: value([100, 100]), r: value(0), o: value(100) },
  ],
});

/** Shapes that move as one. With `parent`, the name of another layer, they move along with that. */
export const layer = (
  shapes,
  { name, parent, at = [0, 0], size = [100, 100], opacity = 100, turn = 0 } = {},
) => ({
  ty: 4,
  nm: name,
  parent,
  shapes: [group(shapes)],
  ks: { o: value(opacity), p: value(at), a: value([0, 0]), s: value(size), r: value(turn) },
});

/** The first layer stands in front. `scenes` are parts that play by their names: each with its first frame and length. */
export const animation = ({ width, height, frames, layers, scenes = {} }) => ({
  v: '5.12.2',
  fr: 30,
  ip: 0,
  op: frames,
  w: width,
  h: height,
  assets: [],
  markers: Object.entries(scenes).map(([name, [tm, dr]]) => ({ tm, dr, cm: JSON.stringify({ name }) })),
  layers: layers.map((one, index) => ({
    ...one,
    parent: one.parent && 1 + layers.findIndex(({ nm }) => nm === one.parent),
    ind: index + 1,
    ip: 0,
    op: frames,
    st: 0,
    sr: 1,
  })),
});
