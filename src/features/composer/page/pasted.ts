/** Which words of a prompt are the person's own, and name what they want to be seen. */
import { readWish } from '../../prompt/wish.ts';

/** What they have pasted is not all theirs: the output of a program names files, too. */
const pasted = new Set<string>();
/** As a whole: people write on right before and behind it. */
const blocks = new Set<string>();

const linesOf = (text: string) => text.split('\n').map((line) => line.trim());

/** A single line may well be a question of theirs. */
export function notePasted(text: string): void {
  const lines = linesOf(text).filter(Boolean);
  if (lines.length < 2) return;
  blocks.add(text.replaceAll('\r\n', '\n').trim());
  for (const line of lines) pasted.add(line);
}

export const withoutPasted = (prompt: string): string =>
  linesOf([...blocks].reduce((text, block) => text.replaceAll(block, '\n'), prompt))
    .filter((line) => !pasted.has(line))
    .join('\n');

/** What names files for the agent: not "Do not read members.csv". A question with a "not" in it rules nothing out. */
export function wantedIn(prompt: string): string {
  const own = withoutPasted(prompt);
  const { isQuestion, parts } = readWish(own);
  const bans = parts.filter(({ rulesOut }) => rulesOut === 'this' && !isQuestion);
  return bans.reduce((text, ban) => text.replaceAll(ban.text, ' '), own);
}
