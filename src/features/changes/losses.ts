/** What changes take out of files that nobody may have meant: seen in the texts alone, whatever the prompt says. */
import { lineChanges } from '../editor/line-changes.ts';

/** A file line by line, as the agent has found and would leave it. */
export interface Texts {
  readonly before: readonly string[];
  readonly after: readonly string[];
}

/** In a shorter file everybody sees what is missing. */
const MANY_LINES = 20;
const SEVERAL_LINES = 3;
const COMMENT = /^\s*(?:\/[/*]|# |--|<!--|\{\/\*)/;

/**
 * Agents write "the rest stays as it is" where that rest would have to stand. What has gone to another file is still there: `put`
 * holds the lines of all files that change, without blanks around them. Empty where nothing is lost.
 */
export function lossIn({ before, after }: Texts, put: ReadonlySet<string>): string {
  const said = (lines: readonly string[]) => lines.flatMap((line) => line.trim() || []);
  const [old, now] = [said(before), said(after)];
  const isMost = (count: number) => count * 2 > old.length;
  const losesMost =
    old.length >= MANY_LINES && !isMost(now.length) && isMost(old.filter((line) => !put.has(line)).length);
  if (losesMost) return 'would lose most of its lines';
  if (isCutOff(old, now)) return 'its end would be missing';
  // A comment stands before code, seldom at the end of what took the place of more.
  const endsInComment = lineChanges(before, after).some(({ from, to, put: lines }) => {
    const last = lines.findLast((line) => line.trim());
    return !!last && COMMENT.test(last) && to - from >= lines.length + SEVERAL_LINES;
  });
  return endsInComment ? 'a comment would take the place of several lines' : '';
}

/** A text of which the agent has sent only the beginning leaves open what that has opened. */
function isCutOff(old: readonly string[], now: readonly string[]): boolean {
  const last = old.at(-1) ?? '';
  if (last === now.at(-1)) return false;
  const [, tag] = /^\s*<\/([\w-]+)/.exec(last) ?? [];
  const [opens, closes] = tag ? [`<${tag}`, `</${tag}`] : [/[([{]/, /[)\]}]/];
  const openIn = (lines: readonly string[]) => {
    const text = lines.join('');
    return text.split(opens).length - text.split(closes).length;
  };
  return openIn(now) > Math.max(0, openIn(old));
}

/** What these name does not go along with commits and prompts, or into images and packages. */
export const LEAVES_OUT = /(?:^|\/)\.(?:git|docker|npm)ignore$/i;

/** Whether such a list would lose patterns, or get exceptions: more than before would go along. */
export function leavesOutLess(place: string, texts: Texts & { readonly isNew: boolean }): boolean {
  if (!LEAVES_OUT.test(place)) return false;
  // npm looks at git's no more once it has one of its own.
  if (texts.isNew && /npmignore$/i.test(place)) return true;
  // Only one further down may make exceptions from those above it.
  if (texts.isNew && !place.includes('/')) return false;
  const [before, after] = [texts.before, texts.after].map(patternsIn) as [string[], string[]];
  const isException = (pattern: string) => pattern.startsWith('!');
  return (
    before.some((pattern) => !isException(pattern) && !after.includes(pattern)) ||
    after.some((pattern) => isException(pattern) && !before.includes(pattern))
  );
}

const patternsIn = (lines: readonly string[]): string[] =>
  lines.filter((line) => !/^\s*(?:#|$)/.test(line)).map((line) => line.trim().replace(/^\/|\/$/g, ''));
