/** What a program has printed, as text: without what only a screen understands. */

/** ESC and one more sign, and control sequences; a title that a program sets stays as text. */
const SEQUENCES = /\x1b\[[0-?]*[ -/]*[@-~]|\x1b[@-Z\\-_]/g;

export const stripAnsiSequences = (text: string): string => text.replace(SEQUENCES, '');

/** The lines as they stand on the screen, where a backspace or a return to the line's start took something back. */
export function linesOnScreen(output: string): string[] {
  const lines = output.replace(/\r+\n/g, '\n').split('\n');
  return lines.map((line) => {
    const shown: string[] = [];
    for (const sign of line) {
      if (sign === '\b') shown.pop();
      else if (sign === '\r') shown.length = 0;
      else if (sign === '\t' || !/\p{Cc}/u.test(sign)) shown.push(sign);
    }
    return shown.join('').trimEnd();
  });
}
