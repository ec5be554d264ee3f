/** What a person has pasted into the prompt is not all their own words: the output of a program names files, too. */
const pasted = new Set<string>();

const linesOf = (text: string) => text.split('\n').map((line) => line.trim());

/** A single line may well be a question of theirs. */
export function notePasted(text: string): void {
  const lines = linesOf(text).filter(Boolean);
  if (lines.length > 1) for (const line of lines) pasted.add(line);
}

export const withoutPasted = (prompt: string): string =>
  linesOf(prompt)
    .filter((line) => !pasted.has(line))
    .join('\n');
