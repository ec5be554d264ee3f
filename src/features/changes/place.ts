/** Finds where an edit belongs. Agents quote what they want to replace, though seldom letter for letter. */
import { indentOf, inStepsOf, moved, stepOf } from '../editor/fit.ts';
import type { FileActionRange } from './actions.ts';

const AMBIGUOUS =
  'Ambiguous: that snippet appears more than once. Include more surrounding lines in original_code_block.';

interface Place {
  readonly start: number;
  readonly end: number;
  /** What was quoted, indented as it stands there. */
  readonly quote?: string;
  /** The new text, indented alike. */
  readonly newText?: (text: string) => string;
}

export function placeOfLines({ start_line: first, end_line: last }: FileActionRange, text: string): Place {
  const lines = text.split('\n');
  if (last > lines.length) {
    throw new Error(
      `Invalid line range ${first}-${last} (file has ${lines.length} lines). Use exact original_snippet from read_file or write_full_file for small files.`,
    );
  }
  const start = lines.slice(0, first - 1).join('\n').length + Number(first > 1);
  return { start, end: start + lines.slice(first - 1, last).join('\n').length };
}

/** The one place where the search text stands letter for letter; undefined where there is none. */
export function placeOf(search: string, text: string): Place | undefined {
  // Indentation counts as a whole.
  const isIndented = /^[^\S\n]/.test(search);
  const start = onlyStart(search, text, (at) => !isIndented || !/[^\S\n]/.test(text[at - 1] ?? ''));
  return start === undefined ? undefined : { start, end: start + search.length };
}

function onlyStart(part: string, text: string, isOne: (at: number) => boolean): number | undefined {
  let end = 0;
  const starts = text.split(part).map((before) => {
    const start = end + before.length;
    end = start + part.length;
    return start;
  });
  const [start, other] = starts.slice(0, -1).filter(isOne);
  if (other !== undefined) throw new Error(AMBIGUOUS);
  return start;
}

/** What a text says, whatever blanks stand in it and blank lines between its lines. */
const signsOf = (text: string): string =>
  text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/(?<!\w) | (?!\w)/g, '')
    .replace(/\n+/g, '\n');

/** Where the sign stands that follows so many others. */
function placeBehind(signs: number, text: string): number {
  let [at, left] = [0, signs];
  while (left > 0 || !text[at]!.trim()) if (text[at++]!.trim()) left -= 1;
  return at;
}

/** The one place where the same signs stand with other blanks. */
export function placeLike(search: string, text: string): Place | undefined {
  if (!search.trim()) return undefined;
  const [all, wanted] = [signsOf(text), signsOf(search.trim())];
  const cutsWord = (at: number) => /^\w\w/.test(all.slice(at - 1, at + 1));
  const isWhole = (at: number) => !cutsWord(at) && !cutsWord(at + wanted.length);
  const found = onlyStart(wanted, all, isWhole);
  if (found === undefined) return undefined;
  const signsIn = (part: string) => part.replaceAll(/\s/g, '').length;
  const before = signsIn(all.slice(0, found));
  const first = placeBehind(before, text);
  const last = placeBehind(before + signsIn(wanted) - 1, text);
  const line = text.lastIndexOf('\n', first - 1) + 1;
  const start = text.slice(line, first).trim() ? first : line;
  const there = text.slice(start, last + 1);
  const indented = indentedAs(there, search, stepOf(text));
  if (!indented) return undefined;
  const quote = indentOf(there) + indented(search).trimStart();
  return { start, end: last + 1, quote, newText: indented };
}

/** Indents a text as the file does it, where the quoted lines stand `there`; undefined where they have lost how they follow one another. */
function indentedAs(there: string, quoted: string, step = ''): ((text: string) => string) | undefined {
  const inSteps = (text: string, size?: number) => {
    const lines = text.replace(/^\s*\n/, '').trimEnd();
    return step ? inStepsOf(step, lines, size) : lines;
  };
  const [given, real] = [inSteps(quoted), there].map((text) =>
    text.split('\n').flatMap((line) => (line.trim() ? indentOf(line).length : [])),
  ) as [number[], number[]];
  // Many texts begin behind the blanks of their first line.
  const isCut = !given[0] && real[0] !== 0;
  const known = given
    .map((depth, at) => [depth, real[at]!] as const)
    .slice(Number(isCut))
    .toSorted(([one], [other]) => one - other);
  const [least, outer] = known[0] ?? [0, 0];
  const [next, inner] = known.find(([depth]) => depth > least) ?? [least, outer];
  if (least === next && known.some(([, depth]) => depth !== outer)) return undefined;
  const scale = (inner - outer) / (next - least) || 1;
  return (text) =>
    inSteps(text, step === '\t' ? undefined : step.length / scale)
      .split('\n')
      .map((line, at) =>
        at || !isCut || indentOf(line) ? moved(line, outer - least * scale, step[0]) : line,
      )
      .join('\n');
}
