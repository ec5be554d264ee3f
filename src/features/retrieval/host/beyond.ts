/**
 * What a large project has beyond its index: files that hold the words of a query are looked for when it is asked, and
 * the chunks that hold most of them are compared with it like those of the index.
 */
import { type Chunk, parseFileIntoChunks } from './chunks.ts';

/** How long, in ms, files are read: a prompt waits. */
const PATIENCE_MS = 700;
const MOST_FILES = 30;

/** Words without their endings: "prices" are spoken of where `roundPrice` stands. */
const wordsOf = (query: string): string[] => [
  ...new Set(Array.from(query.toLowerCase().match(/[\p{L}\d]{3,}/gu) ?? [], stemOf)),
];

const stemOf = (word: string): string => word.replace(/(?<=...)(?:ing|ed|es?|s)$/, '');

interface Files {
  readonly most: number;
  readonly read: (path: string) => string;
  /** Asked of those few alone whose text is used, once it is read. */
  readonly isHere: (path: string) => boolean;
}

/** At most `most` chunks, the likeliest first. */
export function likelyChunks(
  query: string,
  paths: readonly string[],
  { most, read, isHere }: Files,
): Chunk[] {
  const words = wordsOf(query);
  const held = words.map(() => 0);
  const found: { path: string; text: string; words: readonly number[] }[] = [];
  // In a small project "every page" may be any of its files.
  const isSmall = paths.length <= most;
  const end = performance.now() + PATIENCE_MS;
  for (const path of paths) {
    if (performance.now() > end) break;
    const text = read(path);
    const lower = text.toLowerCase();
    const own = held.flatMap((_, word) => (lower.includes(words[word]!) ? word : []));
    for (const word of own) held[word]! += 1;
    if (own.length || isSmall) found.push({ path, text, words: own });
  }
  /** A word that stands in few files says more than one that stands everywhere. */
  const weights = held.map((files) => Math.log(1 + paths.length / (files + 1)));
  const sum = (own: readonly number[]) => own.reduce((total, word) => total + weights[word]!, 0);
  const weigh = (text: string) => {
    const lower = text.toLowerCase();
    return sum(words.flatMap((word, at) => (lower.includes(word) ? at : [])));
  };
  const chunks = best(found, MOST_FILES, (file) => sum(file.words))
    .filter(({ path }) => isHere(path))
    .flatMap(({ path, text }) => parseFileIntoChunks(path, text));
  return best(chunks, most, ({ name, content }) => weigh(content) + 2 * weigh(name));
}

const best = <T>(all: readonly T[], most: number, weigh: (one: T) => number): T[] =>
  all
    .map((one) => ({ one, weight: weigh(one) }))
    .sort((a, b) => b.weight - a.weight)
    .slice(0, most)
    .map(({ one }) => one);
