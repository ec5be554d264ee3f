/** What a program has printed, as text: without what only a screen understands. */

/** ESC and one more sign, and control sequences; a title that a program sets stays as text. */
const SEQUENCES = /\x1b\[[0-?]*[ -/]*[@-~]|\x1b[@-Z\\-_]/g;

export const stripAnsiSequences = (text: string): string => text.replace(SEQUENCES, '');

/** As `clear` and `console.clear()` do it. */
const CLEARED = /^[\s\S]*(?:\x1bc|\x1b\[[23]J|\x1b\[(?:1;1)?H\x1b\[0?J)/;
/** A program that fills the window, like an editor, draws on one of its own and takes that away again. */
const ON_ANOTHER = /\x1b\[\?(?:1049|1047|47)h[\s\S]*?\x1b\[\?(?:1049|1047|47)l/g;

/** Whoever clears the screen shows nobody what stood there. */
export const sinceCleared = (output: string): string => output.replace(ON_ANOTHER, '').replace(CLEARED, '');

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
