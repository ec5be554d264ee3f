/**
 * The variables of a JavaScript scope that the program has yet to declare. The engine tells values for them all the same:
 * undefined, or what stood there in the last round of a loop.
 */

const TEXTS_AND_COMMENTS =
  /'(?:\\.|[^'\\\n])*'|"(?:\\.|[^"\\\n])*"|`(?:\\.|[^`\\])*`|\/\/.*|\/\*[\s\S]*?\*\//g;
/** Not those that take an object apart. */
const INNERMOST_BLOCK = /(?<!\b(?:let|const)\s*)\{[^{}]*\}/g;
const DECLARATION = /\b(?:let|const|class)\s+(\{[^}]*\}|\[[^\]]*\]|[\w$]+(?:\s*,\s*[\w$]+)*)/g;

/** `line` is the one that the program stands on, up to there; `rest` is what follows, to the end of the scope. */
export function declaredAhead(line: string, rest: string): ReadonlySet<string> {
  // What it works out now has no name yet.
  const begun = /\b(?:let|const|class)\b[^;]*$/.exec(line)?.[0] ?? '';
  let text = (begun + rest).replace(TEXTS_AND_COMMENTS, '""');
  for (let before = ''; before !== text; ) {
    before = text;
    text = text.replace(INNERMOST_BLOCK, ';');
  }
  return new Set([...text.matchAll(DECLARATION)].flatMap(([, names]) => names!.match(/[\w$]+/g) ?? []));
}
