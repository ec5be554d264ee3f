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

/** "0 errors" is good news, and a word alone may stand in anybody's data. */
const FAILURE = [
  /(?<!\b(?:0|no) )(?<![\w/.-])(?:\w*(?:Error|Exception)\b(?![-.])|(?:error|err!|fatal|failure|panic|usage)(?=[\s:[\]!]|$)|errors\b|fail(?:ed|s)?\b)/im,
  /\b(?:panicked|traceback|aborted|segmentation fault|can(?:no|')t|could(?: not|n't)|unable to|refused|incorrect|not (?:found|permitted|recognized)|no (?:such|matches)|did not match|already in use|(?:permission|access) denied)\b|^killed$/im,
  /: (?:missing|unknown|invalid|unrecogni[sz]ed|undefined)\b|conflict \(|\[rejected\]|\*\*\*/i,
];

/** Whether a command seems to have failed, by what it has said behind its own line: shells keep to themselves how it ended. */
export const seemsFailed = (output: string): boolean =>
  FAILURE.some((signs) => signs.test(output.replace(/^.*\n/, '')));
