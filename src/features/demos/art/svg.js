/**
 * Takes what a project's page draws over into its animations: `<g id="…">` with plain shapes in it. Paths have absolute
 * M, L, Q and Z.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fill, group, stroke } from './lottie.js';

const PROJECTS = join(import.meta.dirname, '..', 'projects');

/** The shapes of each of these groups, by its id. */
export function drawingsOf(slug, ids) {
  const page = readFileSync(join(PROJECTS, slug, 'public', 'dashboard.html'), 'utf8');
  return Object.fromEntries(
    ids.map((id) => [id, shapesOf(page.split(`<g id="${id}">`)[1].split('</g>')[0])]),
  );
}

const still = (k) => ({ a: 0, k });

/** What is drawn last stands in front, and so comes first. */
function shapesOf(markup) {
  const elements = [...markup.matchAll(/<(path|rect|circle) ([^>]*?)\/>/g)];
  return elements.reverse().map(([, name, text]) => {
    const attributes = Object.fromEntries(
      [...text.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, key, value]) => [key, value]),
    );
    const { fill: colour = 'none', stroke: line, 'stroke-width': width = '1' } = attributes;
    return group([
      ...OUTLINES[name](attributes),
      ...(colour === 'none' ? [] : [fill(colour)]),
      ...(line ? [stroke(line, Number(width))] : []),
    ]);
  });
}

const OUTLINES = {
  path: ({ d }) => d.split(/(?=M)/).map(outline),
  rect({ x, y, width, height, rx = '0' }) {
    const [left, top, w, h] = [x, y, width, height].map(Number);
    return [{ ty: 'rc', p: still([left + w / 2, top + h / 2]), s: still([w, h]), r: still(Number(rx)) }];
  },
  circle: ({ cx = '0', cy = '0', r }) => [
    { ty: 'el', p: still([Number(cx), Number(cy)]), s: still([2 * Number(r), 2 * Number(r)]) },
  ],
};

/** One stroke of the pen. Lottie has the handles of a curve relative to its ends. */
function outline(d) {
  const [v, i, o] = [[], [], []];
  const put = (point, handle = [0, 0]) => {
    v.push(point);
    i.push(handle);
    o.push([0, 0]);
  };
  for (const [, command, text] of d.matchAll(/([MLQ])([^MLQZ]*)/g)) {
    const numbers = text
      .trim()
      .split(/[\s,]+|(?=-)/)
      .map(Number);
    const end = numbers.slice(-2);
    if (command !== 'Q') {
      put(end);
      continue;
    }
    const toward = (from) => [0, 1].map((axis) => ((numbers[axis] - from[axis]) * 2) / 3);
    o[o.length - 1] = toward(v.at(-1));
    put(end, toward(end));
  }
  return { ty: 'sh', ks: still({ v, i, o, c: d.includes('Z') }) };
}
