/**
 * What a large project has beyond its index: files that hold the words of a query are looked for when it is asked, and
 * the chunks that hold most of them are compared with it like those of the index.
 */
import { type Chunk, mayHaveSymbols, parseFileIntoChunks } from './chunks.ts';

/** How long, in ms, files are read: a prompt waits. */
const PATIENCE_MS = 700;
const MOST_FILES = 30;
/** So many chunks stand for what a project is: "What is this?" has no word of it, and "Start it" has many that mean nothing. */
const LEAST_OF_TOP = 5;

/** Words without their endings: "prices" are spoken of where `roundPrice` stands. */
const wordsOf = (query: string): string[] => [
  ...new Set(Array.from(query.toLowerCase().match(/[\p{L}\d]{3,}/gu) ?? [], stemOf)),
];

const stemOf = (word: string): string => word.replace(/(?<=...)(?:ing|ed|es?|s)$/, '');

interface Files {
  readonly most: number;
  /** These are all files of a project, and not only those beyond its index. */
  readonly isWhole: boolean;
  readonly read: (path: string) => string;
  /** Asked of those few alone whose text is used, once it is read. */
  readonly isHere: (path: string) => boolean;
}

/** At most `most` chunks, the likeliest first, then those that say most of a whole project. */
export function likelyChunks(
  query: string,
  paths: readonly string[],
  { most, isWhole, read, isHere }: Files,
): Chunk[] {
  const words = wordsOf(query);
  const held = words.map(() => 0);
  const found: { path: string; text: string; words: readonly number[] }[] = [];
  const end = performance.now() + PATIENCE_MS;
  for (const path of paths) {
    if (performance.now() > end) break;
    const text = read(path);
    const lower = text.toLowerCase();
    const own = held.flatMap((_, word) => (lower.includes(words[word]!) ? word : []));
    for (const word of own) held[word]! += 1;
    if (own.length) found.push({ path, text, words: own });
  }
  /** A word that stands in few files says more than one that stands everywhere. */
  const weights = held.map((files) => Math.log(1 + paths.length / (files + 1)));
  const sum = (own: readonly number[]) => own.reduce((total, word) => total + weights[word]!, 0);
  const weigh = (text: string) => {
    const lower = text.toLowerCase();
    return sum(words.flatMap((word, at) => (lower.includes(word) ? at : [])));
  };
  const likely = best(found, MOST_FILES, (file) => sum(file.words))
    .filter(({ path }) => isHere(path))
    .flatMap(({ path, text }) => parseFileIntoChunks(path, text))
    .filter(({ content }) => weigh(content) > 0);
  const room = isWhole ? most - LEAST_OF_TOP : most;
  const chunks = best(likely, room, ({ name, content }) => weigh(content) + 2 * weigh(name));
  for (const path of isWhole ? best(paths, 2 * most, (path) => -farFromTop(path)) : []) {
    if (chunks.length === most) break;
    const isNew = !chunks.some((chunk) => chunk.path === path) && isHere(path);
    if (isNew) chunks.push(...parseFileIntoChunks(path, read(path)).slice(0, 1));
  }
  return chunks;
}

/** A project begins at its top, with what is written of it and how it is built. */
const farFromTop = (path: string): number => path.split('/').length + (mayHaveSymbols(path) ? 0.5 : 0);

const best = <T>(all: readonly T[], most: number, weigh: (one: T) => number): T[] =>
  all
    .map((one) => ({ one, weight: weigh(one) }))
    .sort((a, b) => b.weight - a.weight)
    .slice(0, most)
    .map(({ one }) => one);
