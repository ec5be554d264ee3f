/**
 * Which files a prompt is likely to be about when it names none and no search index has answered: each file gets points
 * for what its path has in common with the prompt's words.
 */
import { isBlockedPath } from '../secrets/files.ts';
import { anyOf } from './task-type.ts';

export interface ProjectFile {
  readonly path: string;
  /** As seen from the open folder, with forward slashes. */
  readonly place: string;
  /** The same in lower case. */
  readonly lower: string;
}

type Intent = ReturnType<typeof inferPromptWorkspaceIntent>;

/** What stands further down in a long prompt is mostly pasted. */
const MOST_READ = 4_000;
const MOST_WORDS = 60;
const MOST_RELATED = 8;
/** Enough: fewer are sent. */
const MOST_GATHERED = 32;

/** What a file has to be worth to be more likely than the one that the person looks at. */
const CLEAR = 6;

type Rule = readonly [prompt: RegExp, path: RegExp, points: number];
const rule = (words: string, path: RegExp, points: number): Rule => [anyOf(words), path, points];

const PAGE = /\.(?:html?|jsx?|tsx?|vue|svelte|blade\.php)$/i;

const RULES: readonly Rule[] = [
  rule(
    'home, landing, homepage, main page, dashboard, profile, settings, account, admin',
    /home|landing|index|dashboard|profile|settings|account|admin/i,
    24,
  ),
  rule('login, sign in, sign-in, signin, password, auth, authentication', /login|auth/i, 28),
  rule('checkout, cart, payment, order, coupon, discount', /checkout|cart|payment|order/i, 22),
  rule(
    'api, endpoint, route, controller, backend, server, middleware',
    /server\.js$|\/api\.|\/routes?\//i,
    20,
  ),
  rule(
    'style, theme, color, css, layout, navbar, header, footer, responsive',
    /\.css$|\/css\/|tailwind|style|theme/i,
    16,
  ),
  rule(
    'database, schema, seed, migration, model, db, table',
    /database\/|schema|seed|migration|models?\/|\/db\./i,
    18,
  ),

  rule('search, filter, find', /search|filter|list|table|grid|index|catalog|product|item/i, 18),
  rule('notification, toast, alert', /notification|toast|alert|layout|app/i, 18),
  rule('form, input, field, validation', /form|create|edit|new|login|register|settings/i, 16),
  rule('table, grid, list, pagination', /table|grid|list|index|dashboard/i, 16),
  rule('button, bar, form, screen, ui, modal, dialog, input, field', PAGE, 6),
  rule('component, ui, button, modal, page, screen, view', /\/(?:components?|pages?|views?|app)\//i, 9),
  rule('route, endpoint, api, controller', /\/(?:routes?|controllers?|api)\//i, 12),
  rule('state, store, redux, pinia, zustand', /\/(?:stores?|state|redux)\//i, 12),
  rule('test, spec, coverage', /\.(?:test|spec)\.[jt]sx?$|\/tests?\//i, 18),
];

const wordsIn = (text: string): string[] => text.toLowerCase().match(/[a-z0-9]{3,}/g) ?? [];
/** The last piece of a path with forward slashes. */
const nameOf = (place: string): string => place.slice(place.lastIndexOf('/') + 1);
const withoutExtension = (path: string): string => path.replace(/\.[^./]*$/, '');

/** `active` is the file that the person looks at; empty without one. */
export function inferPromptWorkspaceIntent(
  text: string,
  files: readonly ProjectFile[],
  active: ProjectFile | undefined,
) {
  const prompt = text.slice(0, MOST_READ);
  const open = files.filter(({ place }) => !isBlockedPath(place));
  const points = new Map<string, number>();
  const add = ({ path }: ProjectFile, more: number) => points.set(path, (points.get(path) ?? 0) + more);

  const said = wordsIn(prompt).slice(0, MOST_WORDS);
  for (const file of open) {
    const worth = pointsOfWords(said, file);
    if (worth) add(file, worth);
  }
  for (const [words, path, worth] of RULES) {
    if (words.test(prompt)) for (const file of open) if (path.test(file.place)) add(file, worth);
  }

  if (active) add(active, CLEAR);

  const ranked = [...points].sort(([, a], [, b]) => b - a);
  const primary = ((ranked[0]?.[1] ?? 0) > CLEAR && ranked[0]?.[0]) || active?.path || '';
  const placeOf = new Map([...open, ...(active ? [active] : [])].map(({ path, place }) => [path, place]));
  const named = ranked.slice(0, 3).map(([path, score]) => `${placeOf.get(path)} (score ${score})`);
  return {
    /** Empty when nothing tells. */
    primary,
    /** Further likely files, the likeliest first. */
    related: ranked
      .map(([path]) => path)
      .filter((path) => path !== primary)
      .slice(0, MOST_RELATED),
    /** In words, with the points; empty when no file has any. */
    summary: named.length ? `QAV inferred likely targets from plain English: ${named.join(', ')}` : '',
  };
}

/** Each word counts as often as it stands in the prompt. */
function pointsOfWords(words: readonly string[], { lower }: ProjectFile): number {
  const path = withoutExtension(lower);
  const whole = wordsIn(path);
  return words
    .filter((word) => lower.includes(word))
    .reduce(
      (sum, word) => sum + 2 + (nameOf(path).includes(word) ? 4 : 0) + (whole.includes(word) ? 5 : 0),
      0,
    );
}

const STAPLES = ['server.js', 'package.json'];

/** What belongs to a file: its script and style, the web files in its folder, the server and its like. */
export function gatherPageSiblingBundle(
  { lower }: ProjectFile,
  files: readonly ProjectFile[],
): ProjectFile[] {
  const stem = withoutExtension(nameOf(lower));
  const folder = lower.slice(0, lower.lastIndexOf('/') + 1);
  if (!stem) return [];
  const isSibling = (other: string) =>
    other.endsWith(`/${stem}.js`) ||
    other.endsWith(`/${stem}.css`) ||
    (folder !== '' && other.startsWith(folder) && /\.(?:m?js|css|html)$/.test(other));
  const staples = STAPLES.flatMap(
    (name) => files.find((other) => other.lower === name || other.lower.endsWith(`/${name}`)) ?? [],
  );
  return [...files.filter((other) => isSibling(other.lower)), ...staples];
}

/** The files to send along: the likely ones, then what belongs to them. A folder full of scripts pushes none out. */
export function gatherProactiveContextFilePaths(
  { primary, related }: Intent,
  files: readonly ProjectFile[],
): string[] {
  const byPath = new Map(files.map((file) => [file.path, file]));
  const inferred = [primary, ...related].flatMap((path) => byPath.get(path) ?? []);
  const gathered = new Set(inferred);
  for (const file of [...gathered]) {
    if (gathered.size >= MOST_GATHERED) break;
    for (const other of gatherPageSiblingBundle(file, files)) gathered.add(other);
  }
  return Array.from(gathered, ({ path }) => path);
}
