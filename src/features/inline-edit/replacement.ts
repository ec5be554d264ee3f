/** What an answer puts in the place of the selected text: the bare code, with the white space that belongs there. */

export interface Replaced {
  readonly fileName: string;
  readonly language: string;
  /** Empty when new code goes in at the cursor. */
  readonly selected: string;
}

const FENCE = '```';
const GREETING = /^(?:Here's|Here is|Sure)\b/;
const BLOCK = /```([\w./\\+-]*)[^\S\n]*\n([\s\S]*?)```/g;
const COMMON_LABEL = /^(?:js|javascript|ts|typescript|php|py|python|css|html|json)$/;
/** A block that names the file, or holds the start of what it replaces, is the one that was asked for. */
const LEAST_SCORE = 4;

/** The replacement in an answer; empty for one that holds a project instead, or nothing. */
export function extractInlineReplacement(answer: string, replaced: Replaced): string {
  const text = answer.replaceAll('\r\n', '\n').trim();
  // There fences are a part of the text.
  if (replaced.language === 'markdown' || replaced.selected.includes(FENCE)) {
    const found = unwrapped(text, replaced.selected);
    return drawsProject(found) ? '' : found;
  }
  const blocks = [...text.matchAll(BLOCK)].map(([, label = '', body = '']) => ({
    label: label.toLowerCase(),
    body: body.trimEnd(),
  }));
  if (blocks.length) return bestBlock(blocks, replaced);
  // The selected text may begin so itself.
  const isGreeted = GREETING.test(text) && !GREETING.test(replaced.selected.trimStart());
  const bare = (isGreeted ? text.replace(/^.*\n/, '') : text)
    .replace(/^```.*\n/, '')
    .replace(/\n```$/, '')
    .trim();
  return looksLikeProjectScaffold(bare) ? '' : bare;
}

interface Block {
  readonly label: string;
  readonly body: string;
}

function bestBlock(blocks: readonly Block[], { fileName, selected }: Replaced): string {
  const name = fileName.toLowerCase();
  const lastPart = name.split(/[\\/]/).at(-1)!;
  const start = selected.slice(0, 80);
  const scoreOf = ({ label, body }: Block) =>
    (label.includes(name) ? 5 : 0) +
    (label.endsWith(lastPart) ? 4 : 0) +
    (start && body.includes(start) ? 6 : 0) +
    (COMMON_LABEL.test(label) ? 1 : 0);
  const [best] = blocks.toSorted((a, b) => scoreOf(b) - scoreOf(a));
  const isSure = scoreOf(best!) >= LEAST_SCORE && best!.body !== '';
  return isSure || blocks.length === 1 ? best!.body : '';
}

/** Without the fence around the whole answer, where the selection had none. */
function unwrapped(text: string, selected: string): string {
  if (selected.trimStart().startsWith(FENCE)) return text;
  const [, whole] = /^```(?:md|markdown)\n([\s\S]*)\n```$/i.exec(text) ?? [];
  const [, single] = /^```.*\n((?:(?!```)[\s\S])*)```$/.exec(text) ?? [];
  return (whole ?? single ?? text).trimEnd();
}

/** Whether an answer describes files and folders instead of a piece of one file. */
const looksLikeProjectScaffold = (text: string): boolean =>
  text.split(FENCE).length > 2 || drawsProject(text);

const drawsProject = (text: string): boolean =>
  /[├└]──/.test(text) ||
  (/\b(?:server\.js|app\.test\.js|package\.json|README\.md)\b/i.test(text) &&
    /\b(?:tests|public|src)\/\w/i.test(text));

/**
 * What goes before new code at the end of a line: behind a finished statement it begins a line of its own. `step` is one
 * step of indentation.
 */
export function newLineAfter(line: string, step: string): string {
  const [, indent = '', end = ''] = /^(\s*).*([;{}])\s*$/.exec(line) ?? [];
  return end && `\n${indent}${end === '{' ? step : ''}`;
}
