/** Brings two texts together that were made from the same one. */
import { type LineChange, lineChanges } from './line-changes.ts';

export interface Merged {
  readonly text: string;
  /** Both have changed the same lines. There `theirs` stand, and what `mine` had is gone. */
  readonly takesOut: boolean;
}

export function mergeTexts(base: string, mine: string, theirs: string): Merged {
  const { parts, takesOut } = mergeParts(linesOf(base), linesOf(mine), linesOf(theirs));
  return { text: withBreaksOf(mine, parts), takesOut };
}

/** Of lines, or of the sentences in one. */
function mergeParts(from: readonly string[], mine: readonly string[], theirs: readonly string[]) {
  const [all, others] = [mine, theirs].map((text) => lineChanges(from, text)) as [Changes, Changes];
  // What both have written stands there once, also where one has gone on behind it.
  const own = withoutThoseIn(others, all);
  const other = withoutThoseIn(own, others);

  const mineOnly = new Set(own);
  const parts: string[] = [];
  let takesOut = false;
  let at = 0;
  for (const { first, last, changes } of placesOf([...own, ...other])) {
    const before = from.slice(first, last);
    const [ofOwn, ofOther] = [true, false].map((is) =>
      changes.filter((change) => mineOnly.has(change) === is),
    );
    const [here, there] = [ofOwn!, ofOther!].map((some) => changed(from, first, last, some));
    // Editors take the blanks out of an empty line that one leaves: nobody has written there.
    const [isMine, areTheirs] = [here!, there!].map((now) => !isSameWriting(before, now));
    const isOfBoth = isMine! && areTheirs! && here!.join('\n') !== there!.join('\n');
    const both = isOfBoth
      ? (linesOfBoth(before, here!, there!) ?? paragraphOfBoth(before, here!, there!))
      : undefined;
    takesOut ||= isOfBoth && !both;
    parts.push(...from.slice(at, first), ...(both ?? (areTheirs || !ofOwn!.length ? there! : here!)));
    at = last;
  }
  parts.push(...from.slice(at));
  return { parts, takesOut };
}

/** Some lines one has changed alone, and others both in the same way. */
function linesOfBoth(from: readonly string[], mine: readonly string[], theirs: readonly string[]) {
  if (mine.length !== from.length || theirs.length !== from.length) return undefined;
  const lines = from.map((line, at) => (mine[at] === line ? theirs[at]! : mine[at]!));
  return theirs.every((line, at) => line === lines[at] || line === from[at]) ? lines : undefined;
}

/** Who writes prose has a whole paragraph in one line: there each may have changed other sentences. */
function paragraphOfBoth(...texts: readonly (readonly string[])[]): string[] | undefined {
  if (texts.some(({ length }) => length !== 1)) return undefined;
  const [from, mine, theirs] = texts.map(([line]) => line!.split(SENTENCE_ENDS)) as [
    string[],
    string[],
    string[],
  ];
  if (from.length === 1) return undefined;
  const { parts, takesOut } = mergeParts(from, mine, theirs);
  return takesOut ? undefined : [parts.join('')];
}

/**
 * The blank belongs to the sentence that it leads to, which begins with a capital letter, where its script has any: a program's
 * line goes on behind such marks, as in `a ? b : c` and `list.empty? || done`.
 */
const SENTENCE_ENDS = /(?<=\S[.!?])(?=\s+[^\s\p{L}]?[\p{Lu}\p{Lo}])/u;

const isSameWriting = (...texts: readonly (readonly string[])[]): boolean => {
  const [one, other] = texts.map((lines) => lines.filter((line) => line.trim()).join('\n'));
  return one === other;
};

const linesOf = (text: string): string[] => text.split(/\r?\n/);

/** Lines as a text with the breaks of another one; where those are of both kinds, each line keeps its own. */
export function withBreaksOf(text: string, lines: readonly string[]): string {
  const breaks = text.match(/\r?\n/g) ?? [];
  const usual = breaks.at(-1) ?? '\n';
  if (breaks.every((one) => one === usual)) return lines.join(usual);
  for (const { from, to, put } of lineChanges(linesOf(text), lines).toReversed()) {
    const gone = breaks.slice(from, to);
    breaks.splice(from, to - from, ...put.map((_, at) => gone.at(at - put.length) ?? usual));
  }
  return lines.map((line, at) => (at < lines.length - 1 ? line + (breaks[at] ?? usual) : line)).join('');
}

type Changes = LineChange[];

/** Without those that the others have as well, or go on from. */
function withoutThoseIn(others: Changes, changes: Changes): Changes {
  const known = new Map(others.map((change) => [change.from, change]));
  return changes.filter(({ from, to, put }) => {
    const { to: last, put: both } = known.get(from) ?? { to: -1, put: [] };
    const isSame = to === last && put.length === both.length;
    return !(isSame || to === from) || !put.every((line, at) => line === both[at]);
  });
}

/** The changes in their order, those together that reach into one another. */
function placesOf(all: Changes): { first: number; last: number; changes: Changes }[] {
  const places: ReturnType<typeof placesOf> = [];
  for (const change of all.toSorted((one, next) => one.from - next.from || one.to - next.to)) {
    const place = places.at(-1);
    if (place && change.from < place.last) {
      place.changes.push(change);
      place.last = Math.max(place.last, change.to);
    } else places.push({ first: change.from, last: change.to, changes: [change] });
  }
  return places;
}

/** The lines `first` to before `last` with changes that lie among them. */
function changed(lines: readonly string[], first: number, last: number, changes: Changes): string[] {
  let at = first;
  const parts = changes.flatMap(({ from, to, put }) => {
    const before = lines.slice(at, from);
    at = to;
    return [...before, ...put];
  });
  return [...parts, ...lines.slice(at, last)];
}
