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

const sizeIn = (text: string): number => (/^(?: {4})* {2}\S/m.test(text) ? 2 : 4);
