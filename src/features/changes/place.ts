/** Finds where an edit belongs. Agents quote what they want to replace, though seldom letter for letter. */
import { escapePattern } from '../../text.ts';
import { indentOf, inStepsOf, stepOf } from '../editor/fit.ts';
import { mergeTexts } from '../editor/merge.ts';
import type { FileActionRange } from './actions.ts';

const AMBIGUOUS =
  'Ambiguous: that snippet appears more than once. Include more surrounding lines in original_code_block.';

interface Place {
  readonly start: number;
  readonly end: number;
  /** The new text as it would be, had the agent quoted what stands there. */
  readonly newText: (text: string) => string;
}

export function placeOfLines({ start_line: first, end_line: last }: FileActionRange, text: string): Place {
  const breaks = [...text.matchAll(/\r?\n/g)];
  const count = breaks.length + 1;
  if (last > count) {
    throw new Error(
      `Invalid line range ${first}-${last} (file has ${count} lines). Use exact original_snippet from read_file or write_full_file for small files.`,
    );
  }
  const before = breaks[first - 2];
  const start = before ? before.index + before[0].length : 0;
  const end = breaks[last - 1]?.index ?? text.length;
  // Agents end their lines with a break, which stands there already.
  const newText = (part: string) =>
    text.slice(start, end).endsWith('\n') ? part : part.replace(/\r?\n$/, '');
  return { start, end, newText };
}

/** Agents write line feeds alone, whatever breaks the file has. Indentation counts as a whole. */
export const quoted = (search: string): RegExp =>
  new RegExp(
    (/^[^\S\n]/.test(search) ? '(?<![^\\S\\n])' : '') + escapePattern(search).replace(/\r?\n/g, '\\r?\\n'),
    'g',
  );

/** The one place where the search text stands letter for letter; undefined where there is none. */
export function placeOf(search: string, text: string): Place | undefined {
  const place = onlyMatch(quoted(search), text);
  return place && { ...place, newText: (part) => part };
}

function onlyMatch(pattern: RegExp, text: string): { start: number; end: number } | undefined {
  const [place, other] = text.matchAll(pattern);
  if (other) throw new Error(AMBIGUOUS);
  return place && { start: place.index, end: place.index + place[0].length };
}

/** The one place where the same words stand with other blanks. */
export function placeLike(search: string, text: string): Place | undefined {
  const like = onlyMatch(patternOf(search), text);
  if (!like) return undefined;
  const start = text.lastIndexOf('\n', like.start - 1) + 1;
  const there = text.slice(start, like.end).replaceAll('\r', '');
  // Who quotes from within a line on leaves out what stands before it.
  const code = text.slice(start, like.start).trim() && text.slice(start, like.start);
  const step = stepOf(text);
  const asQuoted = (part: string) =>
    code + (step ? inStepsOf(step, part) : part).replace(/^\s*\n/, '').trimEnd();
  const indented = indentedAs(there, asQuoted(search));
  const newText = (part: string) =>
    mergeTexts(indented!(asQuoted(search)), there, indented!(asQuoted(part))).text;
  return indented && { start, end: like.end, newText };
}

/** The same lines, whatever blanks stand in them and blank lines between them. */
function patternOf(search: string): RegExp {
  const lines = search.trim().split(/\s*\n\s*/);
  const words = lines.map((line) => (line.match(/\w+|[^\w\s]/g) ?? []).map(escapePattern).join('[^\\S\\n]*'));
  return new RegExp(`(?<!\\w)${words.join('[^\\S\\n]*\\n\\s*')}(?!\\w)`, 'g');
}

/** Indents a text as the file does it, where the lines of `search` stand `there`; undefined where they tell no clear rule for that. */
function indentedAs(there: string, search: string): ((text: string) => string) | undefined {
  const indentsIn = (text: string) =>
    text
      .split('\n')
      .filter((line) => line.trim())
      .map(indentOf);
  const [[first = '', ...real], [given = '', ...others]] = [there, search].map(indentsIn) as [
    string[],
    string[],
  ];
  // Many texts begin behind the blanks of their first line.
  const known = new Map<number, string>(given || !first ? [[given.length, first]] : []);
  for (const [at, { length }] of others.entries()) {
    if ((known.get(length) ?? real[at]) !== real[at]) return undefined;
    known.set(length, real[at]!);
  }
  const rows = [...known].toSorted(([one], [other]) => one - other);
  const [[least, outer], [most, inner]] = [rows[0] ?? [given.length, first], rows.at(-1) ?? [0, '']];
  const scale = most > least ? (inner.length - outer.length) / (most - least) : 1;
  const depth = (indent: string) => {
    const deeper = (indent.length - least) * scale;
    return (
      known.get(indent.length) ??
      (deeper < 0 ? outer.slice(0, deeper) : outer + (indent || outer || ' ')[0]!.repeat(deeper))
    );
  };
  return (text) => {
    const [head = '', ...rest] = text.split('\n');
    const isLike = indentOf(head) === given;
    const lines = known.size
      ? rest.map((line) => line.trim() && depth(indentOf(line)) + line.trimStart())
      : rest;
    return [(isLike ? first : depth(indentOf(head))) + head.trimStart(), ...lines].join('\n');
  };
}
