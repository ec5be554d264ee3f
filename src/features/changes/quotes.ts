/** How agents quote a file: with the numbers of its lines, the signs of a diff, or dots for what they leave out. */
import { LEFT_OUT } from './gaps.ts';

export interface TextPair {
  readonly old_text: string;
  readonly new_text: string;
}

/** "12: ", "12| " and the like; what follows may begin with a blank of its own. */
const NUMBERS = [/^[^\S\n]*\d+(?:\t|→|[^\S\n]*[:|] ?)/gm, /^[^\S\n]*\d+[^\S\n]*[:|]/gm];
const DOTS = new RegExp(`\n?${LEFT_OUT.source}\n?`, 'm');

/**
 * The edits that are meant by one whose old text does not stand there letter for letter; empty where it tells of none. What
 * `isLike` finds there with other blanks is no quotation: "8080: app" and "- alpha" are lines of files, too.
 */
export function readOtherwise(
  { old_text, new_text }: TextPair,
  text: string,
  isLike: () => boolean,
): readonly TextPair[] {
  if (!/^\+/m.test(new_text) && isLike()) return [];
  if (old_text.match(NUMBERS[0]!)?.length === old_text.match(/^.*\S/gm)?.length) {
    const lines = `\n${text.replaceAll('\r\n', '\n')}`;
    const number = NUMBERS.find((one) => lines.includes(`\n${old_text.replace(one, '')}`)) ?? NUMBERS[0]!;
    return [{ old_text: old_text.replace(number, ''), new_text: new_text.replace(number, '') }];
  }
  const [before, after] = [sideOf(old_text, '-'), sideOf(new_text, '+')];
  if (before && after && before.same === after.same && before.text !== after.text)
    return [{ old_text: before.text, new_text: after.text }];
  const [old, now] = [old_text.split(DOTS), new_text.split(DOTS)];
  if (old.length < 2 || old.length !== now.length) return [];
  return old.flatMap((part, at) => (part === now[at] ? [] : { old_text: part, new_text: now[at]! }));
}

/** Lines of which each begins with a blank or its sign, without these; undefined for others. */
function sideOf(text: string, sign: string): { text: string; same: string } | undefined {
  const lines = text.split('\n');
  if (!lines.every((line) => !line || line[0] === ' ' || line[0] === sign)) return undefined;
  const same = lines.filter((line) => line[0] !== sign).join('\n');
  return { text: lines.map((line) => line.slice(1)).join('\n'), same };
}

const BLOCK = /^(<{5,}).*\n([\s\S]*?^={5,}\n[\s\S]*?)^>{5,}.*(?:\n|$)/gm;
const FILE_NAMES = /^(?:(?:diff|index|new|old|---|\+\+\+) .*\n)*$/;

/**
 * The edits of a text that is a diff, or blocks to search for and to replace; empty for any other. The line numbers of a diff do
 * not count: agents miscount.
 */
export function editsIn(text: string): readonly TextPair[] {
  const lines = text.replaceAll('\r\n', '\n');
  const blocks = [...lines.matchAll(BLOCK)];
  if (blocks.length && lines.replace(BLOCK, '').trim()) return [];
  if (blocks.length) return blocks.map(([, sign = '', sides = '']) => sidesOfBlock(sign.length, sides));
  const [head = '', ...hunks] = lines
    .replace(/^\*\*\* Update File.*$/gm, '@@')
    .replace(/^(?:\*\*\* |\\).*\n?/gm, '')
    .split(/^@@.*\n/m);
  if (!FILE_NAMES.test(head)) return [];
  const edits = hunks
    .filter((hunk) => hunk.trim())
    .map((hunk) => sidesOf(hunk.replace(/\n+$/, '').split('\n')));
  return edits.every((edit) => edit !== undefined) ? edits : [];
}

/** Headings may be underlined like the border between the sides: then both have them, or the old text, which has to be there. */
function sidesOfBlock(width: number, text: string): TextPair {
  const [borders = []] = [`={${width}}`, '={5,}']
    .map((border) => [...text.matchAll(new RegExp(`^${border}\\n`, 'gm'))])
    .filter(({ length }) => length);
  const { index, 0: line } = borders[borders.length >> 1]!;
  return { old_text: text.slice(0, index), new_text: text.slice(index + line.length) };
}

function sidesOf(lines: readonly string[]): TextPair | undefined {
  if (!lines.every((line) => /^(?:[-+ ]|$)/.test(line))) return undefined;
  const without = (sign: string) =>
    lines.flatMap((line) => (line[0] === sign ? [] : line.slice(1))).join('\n');
  return { old_text: without('+'), new_text: without('-') };
}
