/**
 * Fits what a model writes into a file. Models write blanks by habit, forget the indentation of the first line or that of all, and
 * begin anew what stands there already. The agent's changes, inline edits and ghost text all come through here.
 */

/** Where a new text goes. */
export interface Spot {
  /** What stands before it in its line. */
  readonly before: string;
  /** What it takes the place of; empty where it comes in between. */
  readonly there: string;
  /** The rest of the file. */
  readonly after: string;
}

/** The text as it has to stand there. `step` is one step of the file's indentation, where that is known. */
export function fitted(text: string, { before, there, after }: Spot, step?: string): string {
  if (isBlank(text)) return text;
  const own = step ? inStepsOf(step, text) : text;
  // White space around what goes stays, unless the text brings its own.
  const below = isBlank(there) ? there.slice(-1).replace(/[^\n]/, '') : there.slice(there.trimEnd().length);
  const gone = there.slice(0, there.length - below.length);
  const above = BLANK_LINES.exec(own)![0] || BLANK_LINES.exec(gone)![0];
  const start = above ? '' : before;
  const old = start + gone.replace(BLANK_LINES, '');
  const isBehind = !isBlank(start);
  const body = own.replace(BLANK_LINES, '');
  const lead = isBehind && !/^\s/.test(body) ? indentOf(gone) : '';
  const put = atDepth(isBehind ? withoutRepeated(start, body) : body, start, old, after);
  return above + lead + put + (/\s$/.test(own) ? '' : below);
}

const BLANK_LINES = /^(?:[^\S\n]*\n)*/;

/** What goes on behind `line`: many models begin that anew, or the word in which it ends. */
function withoutRepeated(line: string, text: string): string {
  const begun = [...line.matchAll(/(?<!\w)\S/g)]
    .map(({ index }) => line.slice(index))
    .find((part) => (/\w{2}/.test(part) || /^\s*[)\]}]+$/.test(line)) && text.startsWith(part));
  return text.slice(begun?.length ?? 0);
}

/**
 * The text behind `start` with its lines as deep as they belong there, in the place of those that end the `old` ones. Its first one may
 * have lost its indentation, or all have: those that stand there already tell, else how the first ones follow one another.
 */
function atDepth(text: string, start: string, old: string, after: string): string {
  const [first = '', ...rest] = text.split('\n');
  const [line = '', ...others] = old.split('\n');
  const [given, indent] = [indentOf(first), indentOf(line)];
  // Who has not lost it may want the text less deep: a "return" that goes out of a loop.
  const endsBlock = ENDS_BLOCK.test(first) && !ENDS_BLOCK.test(line.trim());
  if (!indent || (!start && (given || endsBlock))) return text;

  const isBehind = !isBlank(start);
  const outer = shortest([indent, ...indentsIn(others)]);
  const margin = isBehind ? 0 : shortest([given, ...indentsIn(rest)]).length;
  const moved = (one: string) => (isBlank(one) ? one : outer + one.slice(margin));
  // Where the line begins with its indentation already, that would stand there twice.
  const head = isBehind ? start + first : indent + first.trimStart();
  const asSent = [start ? head : first, ...rest];
  const firstMoved = [head, ...rest];
  const allMoved = [start ? head : moved(first), ...rest.map(moved)];

  const likely =
    start && given === indent ? asSent : hasLostAll(head.trim(), rest, outer, after) ? allMoved : firstMoved;
  /** How many lines stand there already, less one where others leave the place without a blank line. */
  const known = ([top, ...below]: readonly string[]) => {
    const isNew = (one: string) => others.length > 0 && !others.includes(one);
    const leaves = below.some(
      (one, at) => isOutside(one, outer) && isNew(one) && !isBlank(below[at - 1] ?? one),
    );
    const same = below.filter((one) => /^\s+\S/.test(one) && others.includes(one));
    return Number(top === line) + same.length - Number(leaves);
  };
  return [asSent, firstMoved, allMoved]
    .reduce((best, other) => (known(other) > known(best) ? other : best), likely)
    .join('\n')
    .slice(start.length);
}

const isBlank = (line: string): boolean => !line.trim();
export const indentOf = (line: string): string => /^[^\S\n]*/.exec(line)![0];
const isOutside = (line: string, outer: string): boolean => !isBlank(line) && !line.startsWith(outer);
const indentsIn = (lines: readonly string[]) => lines.filter((line) => !isBlank(line)).map(indentOf);
const shortest = (indents: readonly string[]): string =>
  indents.reduce((one, other) => (other.length < one.length ? other : one));

/** Whether the lines below the first one have lost their indentation as well. */
function hasLostAll(first: string, rest: readonly string[], outer: string, after: string): boolean {
  const next = (lines: readonly string[]) => lines.find((line) => !isBlank(line)) ?? '';
  // Nothing stands deeper below these: it has the indentation that the first line alone has lost.
  if (ENDS.test(first) && next(rest).startsWith(outer)) return false;
  const out = rest.findIndex((line) => isOutside(line, outer));
  // In a text of several lines, blanks are a part of it.
  if (((first.match(/`|"""|'''/g)?.length ?? 0) & 1) === 1) return false;
  // They belong below the first one, and would stand level with it if that alone were indented.
  if (out < 0) return OPENS.test(`${first}\n${next(rest).slice(outer.length)}`);
  // What comes behind a blank line may be the next part of the file, where the one around it ends.
  return out === 0 || !isBlank(rest[out - 1]!) || next(after.split('\n').slice(1)).startsWith(outer);
}

/** These stand less deep than what they follow. */
const ENDS_BLOCK = /^(?:[)\]}]|(?:else|elif|except|finally)\b)/;
const ENDS = /;$|^(?:\/\/|#) /;
/** A line that leads to those below it, as "if a:" and the first key of a list's item do. */
const OPENS = /[:{([]\n[^\s)}\]]|^- [^\n]*: [^\n]*\n[^\s-]/;

/** `step` is that of the file: a tab or some blanks. */
export function inStepsOf(step: string, text: string): string {
  if (step !== '\t') return text.replace(/^\t+/gm, (tabs) => step.repeat(tabs.length));
  const size = sizeIn(text);
  return text.replace(/^ +/gm, ({ length }) => '\t'.repeat(length / size) + ' '.repeat(length % size));
}

/** The step of all lines of a text; undefined where they have none, or several. */
export function stepOf(text: string): string | undefined {
  const [hasTabs, hasBlanks] = [/^\t/m.test(text), /^ {2}/m.test(text)];
  if (hasTabs === hasBlanks) return undefined;
  return hasTabs ? '\t' : ' '.repeat(sizeIn(text));
}

/** By how most blocks begin: some lines stand below the bracket that they go on behind. */
function sizeIn(text: string): number {
  const indents = [...text.matchAll(/^ *(?=\S)/gm)].map(([{ length }]) => length);
  const count = (size: number) => indents.filter((indent, at) => indent - indents[at - 1]! === size).length;
  return count(2) > count(4) ? 2 : 4;
}
