/** What the local platform writes beside the work: a few edits of selected code, and a few shell commands. */

/** The code for a prompt; undefined when it asks for something else. */
export function writeSnippet(prompt: string): string | undefined {
  // The `m` flag lets `^` match at each line, and `.*` stops at the end of one, so just the first
  // line of the request is read.
  const [, request] = /^Return exactly one shell command.*[\s\S]*^Request: (.*)/m.exec(prompt) ?? [];
  if (request !== undefined) return writeCommand(request);
  const [, instruction] = /^QAV INLINE EDIT[\s\S]*?^User instruction: (.*)/m.exec(prompt) ?? [];
  if (instruction === undefined) return undefined;
  // The greedy group runs to the last such heading, so blank lines within the selection stay part
  // of it.
  const [, selected] =
    /^SELECTED CODE TO REPLACE:\n([\s\S]*)\n\nContext after selection:$/m.exec(prompt) ?? [];
  const [, language = ''] = /^Language: (.*)/m.exec(prompt) ?? [];
  return edit(selected ?? '', instruction, language);
}

const COMMENTS: Readonly<Record<string, readonly [string, string]>> = {
  html: ['<!-- ', ' -->'],
  markdown: ['<!-- ', ' -->'],
  css: ['/* ', ' */'],
  python: ['# ', ''],
  shell: ['# ', ''],
  yaml: ['# ', ''],
  plaintext: ['', ''],
};

/**
 * Tries the wishes in turn: replace, upper case, sort. What fits none of them, or names text that
 * isn't there, becomes a comment above the code.
 */
function edit(code: string, instruction: string, language: string): string {
  const [, old = '', wanted = ''] =
    /\b(?:rename|replace|change)\s+(\S+)\s+(?:to|with|into|by)\s+(\S+)/i.exec(instruction) ?? [];
  // Plain text is replaced, also inside longer words. The function keeps a `$` in the new text
  // from being read as a replacement pattern.
  if (old && code.includes(old)) return code.replaceAll(old, () => wanted);
  if (code && /\bupper ?case\b/i.test(instruction)) return code.toUpperCase();
  // The final line break goes first, or the empty line after it would be sorted to the top.
  if (code && /\bsort\b/i.test(instruction)) return code.trimEnd().split('\n').sort().join('\n');
  const [start, end] = COMMENTS[language] ?? ['// ', ''];
  const indent = /^\s*/.exec(code)![0];
  return `${indent}${start}${instruction}${end}${code && '\n'}${code}`;
}

/**
 * The first match wins, so narrow wishes come first: `find files named *.js` would also match
 * `files` in the last entry.
 */
const COMMANDS: readonly (readonly [wish: RegExp, command: string])[] = [
  [/\b(?:find|search).*\b(?:named|called)\s+(\S+)/i, "find . -name '$1'"],
  [/\b(?:disk|space)\b/i, 'df -h'],
  [/\b(?:process|port)/i, 'ps aux'],
  [/\b(?:branch|commit|git)\b/i, 'git status'],
  [/\b(?:large|big)/i, 'du -ah . | sort -rh | head -n 10'],
  [/\b(?:list|show|files)\b/i, 'ls -la'],
];

function writeCommand(request: string): string {
  for (const [wish, command] of COMMANDS) {
    const found = wish.exec(request);
    // The name ends up between single quotes, so its own are removed. Commands without `$1` never
    // call the function, which matters because their patterns capture nothing.
    if (found) return command.replace('$1', () => found[1]!.replaceAll("'", ''));
  }
  return `echo 'The local platform knows no command for that.'`;
}
