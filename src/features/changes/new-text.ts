/**
 * What a file holds once an action is applied. The preview and the apply both ask here, so what the user
 * reviews is what is written.
 *
 * A search text must occur exactly once, character for character but for the blanks around its lines. New text takes the file's
 * breaks and its indentation. What redaction had hidden from the agent is put back.
 */
import { fitted, stepOf } from '../editor/fit.ts';
import { lineChanges } from '../editor/line-changes.ts';
import { type Merged, mergeTexts, withBreaksOf } from '../editor/merge.ts';
import { EMAIL_MARK, scrubText } from '../secrets/texts.ts';
import { type FileActionEdit, type FileActionRecord, writesWhole } from './actions.ts';
import { withLeftOut } from './gaps.ts';
import { placeLike, placeOf, placeOfLines } from './place.ts';
import { readOtherwise } from './quotes.ts';
import { holdsMark, restoreRedacted, withAddresses } from './restore-redacted.ts';

const NOT_FOUND = 'Could not find the specific code block to replace. Please provide more context.';

const NO_CHANGE =
  'AI edit produced no file changes (snippet/range did not match). Please regenerate or use explicit replacement.';

const TOO_LONG =
  'write_full_file is limited to 500 lines or fewer; use apply_edit with an exact snippet for larger files.';

const MOST_REWRITTEN_LINES = 500;

/** The lines of a text, as everything shown counts them: the break at its end begins no line of its own. */
export function linesOf(text = ''): string[] {
  const lines = text.split(/\r?\n/);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

/**
 * The new text of the file that an action names; the same text when the action changes nothing. Raises an
 * error that can be shown when the action does not fit the file. A new file has no current text.
 */
export function newTextOf(current: string, action: FileActionRecord): string {
  const given = newTextIn(withLineFeeds(current), action);
  if (!current.includes('\n')) return given;
  // Agents forget the last break, and one types behind it.
  const isCut = given && current.endsWith('\n') && !given.endsWith('\n');
  const text = isCut ? `${given}\n` : given;
  const lines = withLineFeeds(text);
  return current.includes('\r\n') ? withBreaksOf(current, lines.split('\n')) : lines;
}

/** Pages share a footer: marks for which a file has no address itself stand for those of others. */
function withTheirAddresses(action: FileActionRecord, current: string): FileActionRecord {
  const { content, edits, meta: { addresses } = {} } = action;
  if (!addresses || scrubText(current).includes(EMAIL_MARK)) return action;
  const put = (text: string) => withAddresses(text, addresses);
  return {
    ...action,
    ...(content !== undefined && { content: put(content) }),
    ...(edits && { edits: edits.map((edit) => ({ ...edit, new_text: put(edit.new_text) })) }),
  };
}

function newTextIn(current: string, sent: FileActionRecord): string {
  const action = withTheirAddresses(sent, current);
  const { type, content = '', edits = [], full_file, meta } = action;
  if (type === 'rename_file') throw new Error('The agent names no other place for it.');
  // In a new file there is nothing that an edit could fit.
  if (type === 'write_full_file' && current && linesOf(content).length > MOST_REWRITTEN_LINES)
    throw new Error(TOO_LONG);
  const isWhole = writesWhole(action) || full_file;
  if (!isWhole && type !== 'apply_edit') return current;
  const isScrubbed = holdsMark(JSON.stringify(isWhole ? content : edits));
  const seen = isScrubbed ? scrubText(current) : current;
  const text = isWhole ? withLeftOut(content, seen) : withEdits(seen, edits);
  return isScrubbed ? restoreRedacted(text, current, meta?.moved) : text;
}

/** Like `newTextOf`, but undefined when the action does not fit the file. */
export const newTextIfItFits = (current: string, action: FileActionRecord): string | undefined =>
  tried(() => newTextOf(current, action));

function tried(text: () => string): string | undefined {
  try {
    return text();
  } catch {
    return undefined;
  }
}

export const NO_FILE = 'There is no such file.';

/** Why a change is taken only by whoever has seen what it does. */
const TAKES_OUT = 'it would take out what was written since';
const SAME_PLACE = 'the same place has changed since';

/**
 * The new content of a file in which a person may have written since the agent saw it, and what speaks against it. Undefined where
 * there is none, or none any more: what the person has deleted since comes back whole.
 */
export function mergedTextOf(
  content: string | undefined,
  action: FileActionRecord,
): { text: string; doubt: string } {
  if (content === undefined) {
    if (!writesWhole(action)) throw new Error(NO_FILE);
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
  const both = mergeTexts(base, current, agents);
  // What an edit takes the place of may stand elsewhere by now.
  const isThere = ({ old_text }: FileActionEdit) =>
    old_text !== undefined && besideIn(base, old_text) === besideIn(current, old_text);
  const text = both.takesOut && edits?.every(isThere) ? newTextIfItFits(current, action) : undefined;
  return text === undefined ? both : { text, takesOut: false };
}

/** A text as agents take it: without the blanks around its lines. */
const bare = (text: string): string =>
  text
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .trim();

/** Whether a text has got since what an edit brings. Where the edit did not fit before, either, whole lines of it tell. */
export function isDone(edit: FileActionEdit, before: string, now: string): boolean {
  if (edit.range) return false;
  const after = newTextIfItFits(before, { type: 'apply_edit', path: '', edits: [edit] });
  if (after !== undefined) {
    const { text, takesOut } = mergeTexts(before, now, after);
    return text === now && !takesOut;
  }
  const [old, put] = [bare(edit.old_text), bare(edit.new_text)];
  const parts = `\n${bare(now)}\n`.split(`\n${put}\n`);
  if (!put || parts.length !== 2 || [bare(before), ...parts].some((text) => text.includes(old))) return false;
  // An edit that only takes lines away brings what stands there already: those have to be gone.
  const kept = new Set(put.split('\n'));
  const gone = old.split('\n').filter((line) => /[\p{L}\p{N}]/u.test(line) && !kept.has(line));
  return !parts.some((text) => text.split('\n').some((line) => gone.includes(line)));
}

/** What stands in the same lines as a text. */
function besideIn(text: string, part: string): string {
  const [above = '', below = ''] = bare(text).split(bare(part));
  return JSON.stringify([above.split('\n').at(-1), below.split('\n')[0]]);
}

/** Any edit that does not fit fails them all. */
function withEdits(original: string, edits: readonly FileActionEdit[]): string {
  return edits.reduce((text, edit) => {
    return isMadeFrom(original, text, edit)
      ? joined(original, text, withEdit(original, edit, original))
      : withEdit(text, edit, original);
  }, original);
}

/** Agents make all edits from the same text: one may quote what another has changed. Then it fits what was there before that. */
export function isMadeFrom(first: string, now: string, { old_text }: FileActionEdit): boolean {
  const isIn = (text: string) =>
    old_text !== undefined && withLineFeeds(text).includes(withLineFeeds(old_text));
  return isIn(first) && !isIn(now);
}

/** The text with the changes of both others. Where they meet, the second has to hold what the first one says. */
function joined(original: string, one: string, other: string): string {
  const { text, takesOut } = mergeTexts(original, one, other);
  if (!takesOut) return text;
  const [before, after, all] = [original, one, text].map((lines) => new Set(linesOf(lines))) as Set<string>[];
  const isLost = (line: string) =>
    before!.has(line) !== after!.has(line) && all!.has(line) !== after!.has(line);
  if ([...before!, ...after!].some(isLost)) throw new Error(NOT_FOUND);
  return text;
}

/** `original` is the file before any edit of the same action. */
function withEdit(text: string, edit: FileActionEdit, original: string): string {
  const search = edit.range ? '' : withLineFeeds(edit.old_text);
  const exact = edit.range ? placeOfLines(edit.range, text) : placeOf(search, text);
  // "8080: app" and "- alpha" are lines of files, too; those of a diff may stand there by chance.
  const quoted = exact ?? (/^\+/m.test(edit.new_text) ? undefined : placeLike(search, text));
  const others = quoted || !search.trim() ? [] : readOtherwise({ ...edit, old_text: search });
  if (others.length) return others.reduce((now, other) => withEdit(now, other, original), text);
  const place = quoted ?? placeLike(search, text);
  if (!place) throw new Error(NOT_FOUND);
  const [above, after] = [text.slice(0, place.start), text.slice(place.end)];
  const there = text.slice(place.start, place.end);
  const { quote = there, newText = (part: string) => part } = place;
  const before = above.slice(above.lastIndexOf('\n') + 1);
  const given = newText(withLineFeeds(edit.new_text));
  // Where it is there to change just the white space, it brings its own.
  const isSame = bare(given) === bare(there);
  const put = isSame ? given : fitted(given, { before, there: quote, after }, stepOf(original));
  // What was quoted with other blanks, and stays, keeps those of the file.
  const next = exact ? put : mergeTexts(quote, there, put).text;
  return above + withLeftOut(next, there) + after;
}

const withLineFeeds = (text: string): string => text.replaceAll('\r\n', '\n');

/** What the user reads when an apply failed. */
export function formatAiApplyError(failure: unknown): string {
  const message = failure ? (failure as Partial<Error>).message || String(failure) : '';
  if (failure instanceof RangeError || /maximum call stack size exceeded/i.test(message)) {
    return 'Could not finish opening every file in the editor. Check Explorer — files may already be on disk.';
  }
  return message || 'Failed to apply AI actions';
}
