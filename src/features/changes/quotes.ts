/** How agents quote a file: with the numbers of its lines, the signs of a diff, or dots for what they leave out. */
import { LEFT_OUT } from './gaps.ts';

export interface TextPair {
  readonly old_text: string;
  readonly new_text: string;
}

/** "12: ", "12| " and the like, or "12:" and "12|". */
const NUMBERS = [/^[^\S\n]*\d+(?:\t|→|[^\S\n]*[:|](?: |$))/gm, /^[^\S\n]*\d+[^\S\n]*[:|]/gm];
const DOTS = new RegExp(`\n?${LEFT_OUT.source}\n?`, 'm');

const SIGNS: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  '#39': "'",
};
/** Some write code as a page has it: "a &lt; b". */
const withSigns = (text: string): string =>
  text.replace(/&(amp|lt|gt|quot|apos|#39);/g, (_, name: string) => SIGNS[name]!);

/** The edits that are meant by one whose old text does not stand there; empty where it tells of none. */
export function readOtherwise({ old_text, new_text }: TextPair): readonly TextPair[] {
  const signs = withSigns(old_text);
  if (signs !== old_text) return [{ old_text: signs, new_text: withSigns(new_text) }];
  const count = old_text.match(/^.*\S/gm)?.length;
  const number = NUMBERS.find((one) => old_text.match(one)?.length === count);
  if (number) return [{ old_text: old_text.replace(number, ''), new_text: new_text.replace(number, '') }];
  const sides = withoutSigns(old_text.split('\n'), new_text.split('\n'));
  if (sides) return [sides];
  const [old, now] = [old_text.split(DOTS), new_text.split(DOTS)];
  if (old.length < 2 || old.length !== now.length) return [];
  return old.flatMap((part, at) => (part === now[at] ? [] : { old_text: part, new_text: now[at]! }));
}

/** Both sides of a diff, whose lines begin with a blank or a sign; undefined for any others. */
function withoutSigns(old: readonly string[], now: readonly string[]): TextPair | undefined {
  const isSide = (lines: readonly string[], sign: string) =>
    lines.every((line) => ` ${sign}`.includes(line.charAt(0)));
  const [before, after] = [old, now].map((lines) => lines.filter((line) => !/^[-+]/.test(line)).join('\n'));
  if (!isSide(old, '-') || !isSide(now, '+') || before !== after || old.join('\n') === now.join('\n'))
    return undefined;
  const bare = (lines: readonly string[]) => lines.map((line) => line.slice(1)).join('\n');
  return { old_text: bare(old), new_text: bare(now) };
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
    .filter((hunk) => /^[-+]/m.test(hunk))
    .map((hunk) => {
      const lines = hunk.replace(/\n+$/, '').split('\n');
      const without = (sign: string) => lines.filter((line) => line[0] !== sign);
      return withoutSigns(without('+'), without('-'));
    });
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
