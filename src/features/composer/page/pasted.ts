/** Which words of a prompt are the person's own, and name what they want to be seen. */
import { HIDING } from '../../../unseen.ts';
import { readWish } from '../../prompt/wish.ts';
import type { Foreign } from '../foreign.ts';

/** What they have pasted is not all theirs: the output of a program names files, too. */
const pasted = new Set<string>();
/** As a whole: people write on right before and behind it. */
const blocks = new Set<string>();

const isLong = (text: string) => text.trim().includes('\n') || HIDING.test(text);
const linesOf = (text: string) => text.split('\n').map((line) => line.trim());

/** A single line that shows as a whole is read at a glance, and may well be a question of theirs or the name of a file. */
export function notePasted(text: string): void {
  if (isLong(text)) noteForeign(text);
}

/** Somebody else has written it. */
export function noteForeign(text: string): void {
  blocks.add(text.replaceAll('\r\n', '\n').trim());
  for (const line of linesOf(text)) if (line) pasted.add(line);
}

/** After a restart, say. */
export function knowForeign(prompt: string, foreign: Foreign = []): void {
  for (const place of foreign) noteForeign(prompt.slice(...place));
}

export const foreignIn = (prompt: string): Foreign =>
  [...blocks].flatMap((block) => {
    const at = prompt.indexOf(block);
    return at < 0 ? [] : [[at, at + block.length] as const];
  });

export const withoutPasted = (prompt: string): string =>
  linesOf([...blocks].filter(isLong).reduce((text, block) => text.replaceAll(block, '\n'), prompt))
    .filter((line) => !pasted.has(line))
    .join('\n');

/** What names files for the agent: not "Do not read members.csv", though "Do not change members.csv". */
export function wantedIn(prompt: string): string {
  const own = withoutPasted(prompt);
  const hidden = readWish(own).parts.filter(({ isHidden }) => isHidden);
  return hidden.reduce((text, part) => text.replaceAll(part.text, ' '), own);
}
