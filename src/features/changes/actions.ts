/**
 * The record in which every proposed file change travels, whoever proposes it, and how such changes are read. Models and
 * services name the same thing in many ways: nobody but this file meets more than one.
 */
import { isJsonObject } from '../../json.ts';
import { basename } from '../workspace/paths.ts';
import { linesInFence } from './fenced.ts';
import { editsIn } from './quotes.ts';
import type { Addresses } from './restore-redacted.ts';

/** What an action of each type does; any other type is passed along and has no effect on files. */
export type FileActionType =
  | 'create_file'
  | 'write_full_file'
  | 'apply_edit'
  | 'delete_file'
  /** Becomes a new file at `to`, and the deletion of the old one, once the text of that is known. */
  | 'rename_file'
  /** A sign that the run proposed changes; never applied. */
  | 'show_diff'
  /** Prose of the reply, in `text`. */
  | 'chat';

export interface FileActionRecord {
  /** A `FileActionType`, or one that this version does not know. */
  readonly type: string;
  /** The target, relative to the workspace or absolute; empty when it names none. */
  readonly path: string;
  /** All that the file is to hold. */
  readonly content?: string;
  /** Of an `apply_edit`, one after another. */
  readonly edits?: readonly FileActionEdit[];
  /** An `apply_edit` that puts `content` in the place of all that the file holds. */
  readonly full_file?: true;
  /** Of a `rename_file`; empty when it names none. */
  readonly to?: string;
  readonly text?: string;
  readonly meta?: FileActionMeta;
}

/** Puts a text in the place of another one, which has to stand in the file once, or of some lines. */
export type FileActionEdit = { readonly new_text: string } & (
  | { readonly old_text: string; readonly range?: undefined }
  | { readonly range: FileActionRange; readonly old_text?: undefined }
);

/** Lines counted from 1, the last one included, in the text as the edits before left it. */
export interface FileActionRange {
  readonly start_line: number;
  readonly end_line: number;
}

export interface FileActionMeta {
  /** The workbench made this action itself; no model sent it. */
  readonly inferred?: boolean;
  /** The agent has not proposed it by itself. */
  readonly onlySaid?: boolean;
  /** Why nobody may take it unseen: it stands unticked in a review, with these words. */
  readonly doubt?: string;
  /** What the person should know of it before they take it. */
  readonly note?: string;
  /** How many files the person had renamed when the agent was asked: by those after that it goes along. */
  readonly renamedBefore?: number;
  /** The text that the agent made it from, where it is known: what a person has written since then stays. */
  readonly base?: string | undefined;
  /** There was no such file yet. */
  readonly isNew?: boolean;
  /** A new file in a folder of the open one's own name, where this one stands without it: the agent may mean that. */
  readonly twin?: string;
  /** Id of the turn that it belongs to, where it stands among those of others. */
  readonly turn?: string | undefined;
  /** It would take lines away that the agent has not seen. */
  readonly isBlind?: boolean;
  /** Stands at the new file and at the deletion of the old one: neither goes without the other. */
  readonly renaming?: { readonly from: string; readonly to: string };
  /** Lines with secrets that the same answer takes out of other files, for a file that may hold them. */
  readonly moved?: string;
  /** What its marks stand for that other files have instead of this one. */
  readonly addresses?: Addresses;
  /** Counted from 1, when an `apply_edit` was split into one action an edit. */
  readonly hunk_index?: number;
  readonly hunk_total?: number;
  readonly [key: string]: unknown;
}

/** What became of one batch of actions. */
export interface AiApplyResult {
  /** Names what was written, so that it can be taken back; empty when nothing was. */
  readonly batch: string;
  /** How many distinct files changed. */
  readonly applied: number;
  /** In the order of their first change. */
  readonly changedFiles: readonly ChangedFile[];
  readonly notDone: readonly NotDone[];
}

export interface NotDone {
  readonly action: FileActionRecord;
  readonly why: string;
  /**
   * `failed`: it could not be done. `doubted`: it would take out what the person has written since. `needless`: it would
   * begin a file that is there.
   */
  readonly how: 'failed' | 'doubted' | 'needless';
}

/** How many lines of a file come and go. */
export interface ChangedFile {
  /** Absolute. */
  readonly path: string;
  readonly name: string;
  readonly plus: number;
  readonly minus: number;
  /** Where the first of them was, 1-based. Chats of earlier versions do not tell. */
  readonly line?: number;
  /** What else there is to know of it. */
  readonly note?: string;
}

/** Its note where it still waits for its text. */
export const EMPTY = 'empty';

/** What a model answers when it plans files instead of writing them. At least one of the lists is there. */
export interface AgentJsonPlan {
  files_to_create?: unknown[];
  files_to_modify?: unknown[];
  env_updates?: unknown[];
  [key: string]: unknown;
}

const MUTATIONS: ReadonlySet<string> = new Set<FileActionType>([
  'create_file',
  'apply_edit',
  'write_full_file',
  'delete_file',
  'rename_file',
]);

/** Whether applying the action would change something on disk. */
export const isAiFileMutationAction = ({ type }: FileActionRecord): boolean => MUTATIONS.has(type);

/** Whether the action makes a file and leaves it empty. That never replaces what is there. */
export const isEmptyFile = ({ type, content = '' }: FileActionRecord): boolean =>
  type === 'create_file' && !content.trim();

/** Whether these are the two halves of one renaming. */
export const isSameRenaming = (a: FileActionRecord, b: FileActionRecord): boolean =>
  a !== b && !!a.meta?.renaming && JSON.stringify(a.meta.renaming) === JSON.stringify(b.meta?.renaming);

/** Whether it takes a file away, and not only its old name. */
export const isDeletion = ({ type, meta }: FileActionRecord): boolean =>
  type === 'delete_file' && !meta?.renaming;

const MEANT_EMPTY = /(?:^|[\\/])(?:__init__\.pyi?|py\.typed|\.(?:git)?keep|\.nojekyll)$/;

/** Whether a file that is empty still waits for its text. */
export const waitsForText = (path: string): boolean => !MEANT_EMPTY.test(path);

/** Whether it only makes such a file. */
export const isBegun = (action: FileActionRecord): boolean =>
  isEmptyFile(action) && !action.meta?.renaming && waitsForText(action.path);

// ---- as others write them

type Json = Readonly<Record<string, unknown>>;
type Texts = Readonly<Record<string, string>>;

const EDITS = 'apply_edit|propose_edit|edit_file|replace_in_file|str_replace|search_replace';
const WRITINGS = 'write_full_file|write_file|write_to_file|overwrite_file';
const FOLDERS = 'create_folder|create_directory|create_dir';
const RENAMINGS = 'rename_file|move_file';
const OTHERS = 'create_file|delete_file|create_multiple_files|show_diff|chat';
/** Between strokes. Words such as "move" alone stand in all kinds of JSON. */
export const ACTION_TYPES = [EDITS, WRITINGS, FOLDERS, RENAMINGS, OTHERS].join('|');
const isOneOf = (types: string, type: string): boolean => types.split('|').includes(type);

/** Whether JSON with this type is an action. */
export const isActionType = (type: unknown): boolean =>
  typeof type === 'string' && isOneOf(ACTION_TYPES, type);

/** Actions as the service has sent them. */
export const readActions = (json: unknown): FileActionRecord[] =>
  withoutNeedless(readKeptActions(json)).map((sent) => {
    const action = withoutFence(sent);
    if (!action.meta) return action;
    // The workbench alone says these of a change: an agent's own would spare it the review.
    const { inferred, doubt, base, renaming, moved, addresses, turn, note, ...meta } = action.meta;
    return { ...action, meta };
  });

/** These may consist of a block between backticks. */
const MARKDOWN = /(?:\.(?:md[cx]?|markdown|[qr]md|adoc|txt)|\breadme)$/i;

/** Agents may put the text of a file, or of an edit, between backticks, as if it stood in a reply. */
function withoutFence(action: FileActionRecord): FileActionRecord {
  if (MARKDOWN.test(action.path)) return action;
  const { content = '', edits } = action;
  return {
    ...action,
    ...(action.content !== undefined && { content: linesInFence(content) ?? content }),
    ...(edits && { edits: edits.map(editWithoutFence) }),
  };
}

function editWithoutFence(edit: FileActionEdit): FileActionEdit {
  // The break before the backticks that close it is theirs.
  const bare = (text: string) => linesInFence(text)?.replace(/\r?\n$/, '');
  const new_text = bare(edit.new_text);
  if (new_text === undefined) return edit;
  return edit.range ? { ...edit, new_text } : { old_text: bare(edit.old_text) ?? edit.old_text, new_text };
}

/**
 * Actions as a workbench has kept them, also an earlier version. Never fails: what is no object is dropped, and a field of
 * the wrong kind counts as absent.
 */
export const readKeptActions = (json: unknown): FileActionRecord[] => objectsIn(json).flatMap(readAction);

const objectsIn = (value: unknown): Json[] => (Array.isArray(value) ? value.filter(isJsonObject) : []);

/** Numbers count as their text. */
const textsIn = (raw: Json): Texts =>
  Object.fromEntries(
    Object.entries(raw).flatMap(([name, value]) =>
      /^(?:string|number)$/.test(typeof value) ? [[name, String(value)]] : [],
    ),
  );

/** What stands under these names: agents may send all that they know, and leave some empty. Undefined where none is there. */
function textOf(texts: Texts, names: readonly string[]): string | undefined {
  const given = names.flatMap((name) => texts[name] ?? []);
  return given.find(Boolean) ?? given[0];
}

const PATH = ['path', 'file', 'file_path', 'filepath', 'filename'];
const OLD_TEXT = [
  ...['original_code_block', 'original_snippet', 'old_code_block', 'old_text', 'old_string', 'old_str'],
  ...['search', 'before', 'from'],
];
const NEW_TEXT = [
  ...['new_code_block', 'new_text', 'new_string', 'new_str', 'new_snippet', 'new_code'],
  ...['replacement', 'replace', 'after', 'to', 'content'],
];
/** All that a file is to hold. */
const WHOLE_TEXT = ['content', 'new_content', 'contents', 'file_text', 'code', 'modified', ...NEW_TEXT];
const DIFF = ['diff', 'patch'];
const HOLDS_DIFFS = /\.(?:diff|patch|md[cx]?|markdown|[qr]md|adoc|txt)$/i;

const pathIn = (texts: Texts, names = PATH): string => (textOf(texts, names) ?? '').trim();

function readAction(raw: Json): FileActionRecord | FileActionRecord[] {
  const texts = textsIn(raw);
  const { text } = texts;
  const sent = (texts.type ?? '').trim().toLowerCase();
  if (sent === 'create_multiple_files') return newFilesIn(raw);
  const isEdit = isOneOf(EDITS, sent);
  const type = isEdit ? 'apply_edit' : isOneOf(WRITINGS, sent) ? 'write_full_file' : sent;
  const whole = textOf(texts, WHOLE_TEXT);
  const content = writesWhole({ type }) ? whole : texts.content;
  const action = {
    type,
    path: pathIn(texts, isEdit ? ['file', ...PATH] : PATH),
    ...(content !== undefined && { content }),
    ...(text !== undefined && { text }),
    ...(isJsonObject(raw.meta) && { meta: raw.meta }),
  };
  const isFolder = writesWhole(action) && !content?.trim() && /[\\/]$/.test(action.path);
  if (isFolder || isOneOf(FOLDERS, type)) {
    const path = action.path.replace(/[\\/]*$/, KEEPS_FOLDER);
    return { ...action, type: 'create_file', path, content: '' };
  }
  if (isOneOf(RENAMINGS, type)) return { ...action, type: 'rename_file', ...renamingIn(texts) };
  const pairs = editsIn(textOf(texts, isEdit ? [...DIFF, ...WHOLE_TEXT] : WHOLE_TEXT) ?? '');
  if (!isEdit) {
    const isChanged = pairs.length > 0 && writesWhole(action) && !HOLDS_DIFFS.test(action.path);
    return isChanged ? readAction({ ...raw, type: 'apply_edit', edits: pairs, content: '' }) : action;
  }
  const listed = objectsIn(raw.edits).flatMap(readEdit);
  const edits = [listed, [readEdit(raw)].flat(), pairs].find((some) => some.length) ?? [];
  if (edits.length) return { ...action, edits };
  // A fragment must not replace a whole file unless that was asked for; where there is none it may begin one.
  const isWhole = raw.full_file === true || texts.replacement_mode?.toLowerCase() === 'full_file';
  return {
    ...action,
    ...(whole !== undefined && { content: whole }),
    ...(isWhole && whole && { full_file: true }),
  };
}

/** A folder comes with a file in it: this one is there for nothing else. */
const KEEPS_FOLDER = '/.gitkeep';

/** Where the folder gets files of its own, it needs no other. */
const withoutNeedless = (actions: readonly FileActionRecord[]): FileActionRecord[] =>
  actions.filter(({ path }) => {
    const inside = path.endsWith(KEEPS_FOLDER) ? path.slice(0, 1 - KEEPS_FOLDER.length) : '';
    return !inside || !actions.some((other) => other.path !== path && other.path.startsWith(inside));
  });

function renamingIn(texts: Texts): { path: string; to: string } {
  const path = pathIn(texts, ['old_path', 'old_name', 'from', 'source', 'source_path', ...PATH]);
  const places = ['new_path', 'to', 'destination', 'destination_path', 'target', 'new_name', 'path'];
  const to = pathIn(texts, places);
  const isBeside = to === pathIn(texts, ['new_name']) && !/[\\/]/.test(to);
  if (isBeside) return { path, to: path.replace(/[^\\/]*$/, () => to) };
  return { path, to: /[\\/]$/.test(to) ? to + basename(path) : to };
}

function newFilesIn({ files, meta }: Json): FileActionRecord[] {
  const shared = isJsonObject(meta) ? meta : {};
  const rows = isJsonObject(files)
    ? Object.entries(files).map(([path, content]) => ({ path, content }))
    : objectsIn(files);
  return rows.flatMap((row: Json) => {
    const texts = textsIn(row);
    const path = pathIn(texts);
    if (!path) return [];
    const own = isJsonObject(row.meta) ? row.meta : {};
    const tool = shared.tool || 'create_multiple_files';
    const all = { ...shared, ...own, expanded_from_multiple: true, tool };
    return { type: 'create_file', path, content: textOf(texts, WHOLE_TEXT) ?? '', meta: all };
  });
}

/** None where it names no place. */
function readEdit(raw: Json): FileActionEdit | [] {
  const texts = textsIn(raw);
  const old_text = textOf(texts, OLD_TEXT);
  // An empty one takes the old text out.
  const new_text = texts[NEW_TEXT.find((name) => name in texts) ?? ''] ?? '';
  if (old_text) return { old_text, new_text };
  const range = isJsonObject(raw.range) ? raw.range : raw;
  const start = Number(range.start_line ?? range.startLine);
  const end = Number(range.end_line ?? range.endLine);
  if (!Number.isFinite(start) || !Number.isFinite(end) || start < 1 || end < 1) return [];
  return { range: { start_line: Math.trunc(start), end_line: Math.trunc(Math.max(start, end)) }, new_text };
}

export const writesWhole = ({ type }: Pick<FileActionRecord, 'type'>): boolean =>
  /^(?:create_file|write_full_file)$/.test(type);
