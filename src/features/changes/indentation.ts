/** Indents new text as its file does. Models write blanks by habit, and many languages read no lines that begin with both. */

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

/** By what most lines do: some stand below the bracket that they go on behind. */
function sizeIn(text: string): number {
  const indents = [...text.matchAll(/^ *(?=\S)/gm)].map(([{ length }]) => length);
  const count = (size: number) =>
    indents.filter((indent, at) => Math.abs(indent - indents[at - 1]!) === size).length;
  return count(2) > count(4) ? 2 : 4;
}
