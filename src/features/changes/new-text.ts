/**
 * What a file holds once an action is applied. The preview and the apply both ask here, so what the user
 * reviews is what is written.
 *
 * A search text must occur exactly once, character for character but for the blanks around its lines. New text takes the file's
 * breaks and its indentation. What redaction had hidden from the agent is put back.
 */
import { escapePattern } from '../../text.ts';
import { lineChanges } from '../editor/line-changes.ts';
import { type Merged, mergeTexts } from '../editor/merge.ts';
import { type FileActionEdit, type FileActionRange, type FileActionRecord, writesWhole } from './actions.ts';
import { inStepsOf, stepOf } from './indentation.ts';
import { type Around, restoreRedacted } from './restore-redacted.ts';

const NOT_FOUND = 'Could not find the specific code block to replace. Please provide more context.';
const AMBIGUOUS =
  'Ambiguous: that snippet appears more than once. Include more surrounding lines in original_code_block.';

const NO_CHANGE =
  'AI edit produced no file changes (snippet/range did not match). Please regenerate or use explicit replacement.';

const TOO_LONG =
  'write_full_file is limited to 500 lines or fewer; use apply_edit with an exact snippet for larger files.';

const MOST_REWRITTEN_LINES = 500;

/** The lines of a text, as everything shown counts them: the break at its end begins no line of its own. */
export function linesOf(text: string): string[] {
  const lines = text.split(/\r?\n/);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

/**
 * The new text of the file that an action names; the same text when the action changes nothing. Raises an
 * error that can be shown when the action does not fit the file. A new file has no current text.
 */
export function newTextOf(current: string, action: FileActionRecord): string {
  switch (action.type) {
    case 'write_full_file':
      // In a new file there is nothing that an edit could fit.
      if (current && linesOf(action.content ?? '').length > MOST_REWRITTEN_LINES) throw new Error(TOO_LONG);
      return newTextFor(current, action.content ?? '', action.meta?.moved);
    case 'create_file':
      return newTextFor(current, action.content ?? '', action.meta?.moved);
    case 'apply_edit':
      return editedText(current, action);
    case 'rename_file':
      throw new Error('The agent names no other place for it.');
    default:
      return current;
  }
}

/** Like `newTextOf`, but undefined when the action does not fit the file. */
export function newTextIfItFits(current: string, action: FileActionRecord): string | undefined {
  try {
    return newTextOf(current, action);
  } catch {
    return undefined;
  }
}

/** Why a change is taken only by whoever has seen what it does. */
const TAKES_OUT = 'it would take out what was written since';
const SAME_PLACE = 'the same place has changed since';
export const isOfSince = (why: string): boolean => why === TAKES_OUT || why === SAME_PLACE;

/**
 * The new content of a file in which a person may have written since the agent saw it, and what speaks against it. Undefined where
 * there is none, or none any more: what the person has deleted since comes back whole.
 */
export function mergedTextOf(
  content: string | undefined,
  action: FileActionRecord,
): { text: string; doubt: string } {
  if (content === undefined) {
    if (!writesWhole(action)) throw new Error('There is no such file.');
    return { text: newTextOf('', action), doubt: '' };
  }
  const mark = content.startsWith(MARK) ? MARK : '';
  const { text, takesOut } = merged(content.slice(mark.length), action);
  const goes = () => lineChanges(content.split('\n'), text.split('\n')).some(({ from, to }) => to > from);
  const doubt = takesOut ? (goes() ? TAKES_OUT : SAME_PLACE) : '';
  return { text: text && !text.startsWith(MARK) ? mark + text : text, doubt };
}

/** Of byte order. It stays. */
const MARK = '\uFEFF';

/** The text is empty where the file is deleted. */
function merged(current: string, action: FileActionRecord): Merged {
  const { type, edits } = action;
  const { base: given = current, isNew } = action.meta ?? {};
  const base = given.startsWith(MARK) ? given.slice(1) : given;
  if (type === 'delete_file') return { text: '', takesOut: base !== current };
  const agents = newTextOf(base, action);
  if (type === 'apply_edit' && edits?.length !== 0 && agents === base) throw new Error(NO_CHANGE);
  if (base === current) {
    // What has come to a place that was free stays, whoever wrote it.
    return { text: agents, takesOut: isNew === true && current.trim() !== '' && agents !== current };
  }
  // What an edit takes the place of may still stand there, whatever is written above and below.
  const left = edits?.filter((edit) => !isDone(edit, base, current));
  const isThere = ({ old_text: old }: FileActionEdit) =>
    old !== undefined && besideIn(base, old) === besideIn(current, old);
  const edited = left?.every(isThere) && newTextIfItFits(current, { ...action, edits: left });
  if (typeof edited === 'string') return { text: edited, takesOut: false };
  // Agents forget the last break, and one types behind it.
  const isCut = agents && base.endsWith('\n') && !agents.endsWith('\n');
  return mergeTexts(base, current, isCut ? `${agents}\n` : agents);
}

/** A text as agents take it: without the blanks around its lines. */
const bare = (text: string): string =>
  text
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .trim();

/** What comes and goes from one text to another, line by line. */
function countChanged(...texts: readonly [string, string]): { come: number; all: number } {
  const [one, other] = texts.map((text) => bare(text).split('\n')) as [string[], string[]];
  const changes = lineChanges(one, other);
  const come = changes.reduce((sum, { put }) => sum + put.length, 0);
  return { come, all: changes.reduce((sum, { from, to }) => sum + to - from, come) };
}

/**
 * Whether a text has got since what an edit brings: then the way to it leads over the text with that edit. Where the edit did not
 * fit before, either, whole lines of it tell.
 */
export function isDone(edit: FileActionEdit, before: string, now: string): boolean {
  const put = bare(edit.new_text);
  if (edit.range || !put) return false;
  const after = newTextIfItFits(before, { type: 'apply_edit', path: '', edits: [edit] });
  if (after !== undefined) {
    const { come, all } = countChanged(before, after);
    return come > 0 && countChanged(before, now).all === all + countChanged(after, now).all;
  }
  const old = bare(edit.old_text);
  const parts = `\n${bare(now)}\n`.split(`\n${put}\n`);
  return parts.length === 2 && ![bare(before), ...parts].some((text) => text.includes(old));
}

/** What stands in the same lines as a text. */
function besideIn(text: string, part: string): string {
  const [above = '', below = ''] = bare(text).split(bare(part));
  return JSON.stringify([above.split('\n').at(-1), below.split('\n')[0]]);
}

/** Any edit that does not fit fails them all. */
function editedText(original: string, { edits = [], full_file, content = '' }: FileActionRecord): string {
  if (full_file) return newTextFor(original, content);
  return edits.reduce(
    (text, { old_text, range, new_text }) =>
      range
        ? replaceLines(text, range, (lines, around) => newPartFor(original, new_text, lines, around))
        : replaceOnce(text, old_text, new_text, original),
    original,
  );
}

function replaceLines(
  text: string,
  { start_line: start, end_line: end }: FileActionRange,
  replacementFor: (lines: string, around: Around) => string,
): string {
  const breaks = [...text.matchAll(/\r?\n/g)];
  const count = breaks.length + 1;
  if (end > count) {
    throw new Error(
      `Invalid line range ${start}-${end} (file has ${count} lines). Use exact original_snippet from read_file or write_full_file for small files.`,
    );
  }
  const before = breaks[start - 2];
  const from = before ? before.index + before[0].length : 0;
  const to = breaks[end - 1]?.index ?? text.length;
  const around: Around = (lines) => text.slice(0, from) + lines + text.slice(to);
  return around(replacementFor(text.slice(from, to), around));
}

/** `original` is the file before any edit of the same action: what was hidden is looked up there. */
function replaceOnce(text: string, search: string, replacement: string, original: string): string {
  const wanted = restoreRedacted(search, original);
  const { start, found, put = replacement } = placeOf(wanted, text, replacement);
  const around: Around = (part) => text.slice(0, start) + part + text.slice(start + found.length);
  return around(newPartFor(original, put, wanted, around));
}

interface Place {
  readonly start: number;
  readonly found: string;
  /** The new text, where it has to stand there with another indentation. */
  readonly put?: string | undefined;
}

/** The one place where the search text stands; else it says why there is none. */
function placeOf(search: string, text: string, replacement: string): Place {
  // Agents write line feeds alone, whatever breaks the file has.
  const asSent = escapePattern(search).replace(/\r?\n/g, '\\r?\\n');
  const [place, other] = text.matchAll(new RegExp(asSent, 'g'));
  if (other) throw new Error(AMBIGUOUS);
  if (place) return { start: place.index, found: place[0] };
  const [like, another] = text.matchAll(new RegExp(patternOfLines(search), 'g'));
  if (another) throw new Error(AMBIGUOUS);
  if (!like) throw new Error(NOT_FOUND);
  const [found] = like;
  const lines = text.slice(text.lastIndexOf('\n', like.index - 1) + 1, like.index + found.length);
  const step = stepOf(text);
  const inSteps = (part: string) => (step ? inStepsOf(step, part) : part);
  const put = indentedAs(lines, inSteps(search), inSteps(replacement));
  if (put === undefined) throw new Error(NOT_FOUND);
  return { start: like.index, found, put };
}

/** The same lines with whatever blanks around them. */
function patternOfLines(search: string): string {
  const lines = search.split('\n').map((line, at) => {
    const words = escapePattern(line.trim());
    const isIndented = words && (at > 0 || /^\s/.test(line));
    return (isIndented ? `(?<![^\\n])[^\\S\\n]*` : '') + words;
  });
  return lines.join('(?<![^\\S\\n])[^\\S\\n]*\\n');
}

const indentOf = (line: string): string => /^[^\S\n]*/.exec(line)![0];

/** New text for lines that stand in the file with another indentation; undefined where they tell no clear rule for that. */
function indentedAs(there: string, search: string, replacement: string): string | undefined {
  const lines = there.split('\n');
  const pairs = search.split('\n').flatMap((line, at) => {
    const isWhole = line.trim() && line.trim() === lines[at]!.trim();
    return isWhole ? { at, given: indentOf(line), real: indentOf(lines[at]!) } : [];
  });
  // Many texts begin behind the blanks of their first line.
  const isWithin = !indentOf(search);
  const other = pairs.find(({ at, given, real }) => given !== real && !(isWithin && at === 0));
  if (!other) return replacement;
  const { given, real } = other;
  const moved = (indent: string) =>
    real.slice(0, Math.max(0, real.length + indent.length - given.length)) + indent.slice(given.length);
  const levels = Math.min(given.length, real.length);
  const scaled = (indent: string) =>
    indent.replaceAll(given.slice(0, given.length / levels), real.slice(0, real.length / levels));
  const ways = given.includes(real) || real.includes(given) ? [moved, scaled] : [scaled];
  const way = ways.find((turn) => pairs.every((pair) => turn(pair.given) === pair.real));
  return way && replacement.replace(isWithin ? /(?<=\n)[^\S\n]*(?=\S)/g : /^[^\S\n]*(?=\S)/gm, way);
}

/** The same for a part of a file, which is indented as that is, unless it is there to change just that. */
function newPartFor(file: string, text: string, replaced: string, around: Around): string {
  const step = bare(text) === bare(replaced) ? undefined : stepOf(file);
  return newTextFor(file, step ? inStepsOf(step, text) : text, replaced, around);
}

/** New text as it goes into a file: with what was hidden from the agent, and with the file's line breaks. */
function newTextFor(file: string, text: string, replaced = '', around: Around = (part) => part): string {
  const restored = restoreRedacted(text, file, replaced, around);
  return file.includes('\n') ? restored.replace(/\r?\n/g, hasOnlyCrlf(file) ? '\r\n' : '\n') : restored;
}

const hasOnlyCrlf = (text: string): boolean => text.includes('\n') && !/(?<!\r)\n/.test(text);

/** What the user reads when an apply failed. */
export function formatAiApplyError(failure: unknown): string {
  const message = failure ? (failure as Partial<Error>).message || String(failure) : '';
  if (failure instanceof RangeError || /maximum call stack size exceeded/i.test(message)) {
    return 'Could not finish opening every file in the editor. Check Explorer — files may already be on disk.';
  }
  return message || 'Failed to apply AI actions';
}
