/**
 * The record in which every proposed file change travels, whoever proposes it, and the rules by which a
 * list of them is read from outside JSON and brought into one form.
 *
 * Models and services name the same thing in many ways, so a record has alias fields. Two rules pick among
 * them, and which of the two applies differs by field: `firstSet` stops at an empty text, `firstNonEmpty`
 * goes on past it.
 */
import { isJsonObject } from '../../json.ts';

/** What an action of each type does; any other type is passed along and has no effect on files. */
export type FileActionType =
  | 'create_file'
  | 'write_full_file'
  | 'apply_edit'
  | 'delete_file'
  /** Several new files; becomes `create_file` actions before anything else looks at it. */
  | 'create_multiple_files'
  /** Both become `apply_edit`. */
  | 'propose_edit'
  | 'edit_file'
  /** A sign that the run proposed changes; never applied. */
  | 'show_diff'
  /** Prose of the reply, in `text`. */
  | 'chat';

export interface FileActionRecord {
  /** A `FileActionType`, or one that this version does not know. */
  type: string;
  /** The target, relative to the workspace or absolute. */
  path?: string;
  /** The same; of an `apply_edit` it counts first. */
  file?: string;
  content?: string;
  files?: NewFileRow[];

  original_code_block?: string;
  original_snippet?: string;
  old_code_block?: string;
  old_text?: string;
  search?: string;
  before?: string;
  from?: string;

  new_code_block?: string;
  new_snippet?: string;
  new_text?: string;
  new_code?: string;
  replacement?: string;
  replace?: string;
  to?: string;

  edits?: FileActionEdit[];

  /** Either of these asks an `apply_edit` to replace the whole file. */
  full_file?: boolean;
  replacement_mode?: string;
  modified?: string;
  new_content?: string;
  after?: string;

  text?: string;
  snippet?: string;
  file_existed?: boolean;
  fileExisted?: boolean;
  meta?: FileActionMeta;
}

/** One row of a `create_multiple_files`. */
export interface NewFileRow {
  path?: string;
  file?: string;
  content?: string;
  meta?: FileActionMeta;
}

/** One partial edit of an `apply_edit`: a search text and its replacement, or a range of lines. */
export interface FileActionEdit {
  old_text?: string;
  original_snippet?: string;
  original_code_block?: string;
  search?: string;
  before?: string;
  from?: string;

  new_text?: string;
  replacement?: string;
  replace?: string;
  to?: string;
  /** Agents write these beside `original_snippet`, `original_code_block` and `before`. */
  new_snippet?: string;
  new_code_block?: string;
  after?: string;

  /** Used only without a search text. */
  range?: FileActionRange;
}

/** Lines counted from 1, the last one included, in the text as the edits before left it. */
export interface FileActionRange {
  start_line?: number | string | null;
  startLine?: number | string | null;
  end_line?: number | string | null;
  endLine?: number | string | null;
}

export interface FileActionMeta {
  /** The workbench made this action itself; no model sent it. */
  inferred?: boolean;
  /** The agent has not proposed it by itself. */
  spokenOf?: boolean;
  /** Where an inferred action comes from. */
  source?: string;
  reason?: string;
  /** Why nobody may take it unseen: it stands unticked in a review, with these words. */
  doubt?: string;
  /** The text that the agent made it from, where it is known: what a person has written since then stays. */
  base?: string | undefined;
  /** Lines with secrets that the same answer takes out of other files, for a file that may hold them. */
  moved?: string;
  /** The agent's tool that produced the action. */
  tool?: string;
  expanded_from_multiple?: boolean;
  scoped_from_multiple?: boolean;
  coerced_from_create?: boolean;
  file_existed?: boolean;
  fileExisted?: boolean;
  /** Counted from 1, when an `apply_edit` was split into one action an edit. */
  hunk_index?: number;
  hunk_total?: number;
  [key: string]: unknown;
}

/** What became of one batch of actions. */
export interface AiApplyResult {
  /** False only when files may not be changed at the moment; `message` then says why. */
  ok: boolean;
  /** Names what was written, so that it can be taken back; empty when nothing was. */
  batch: string;
  /** How many distinct files changed. */
  applied: number;
  /** Absolute paths, each once, in the order of their first change. */
  changedPaths: string[];
  /** The same files with what the batch did to them. */
  changedFiles: ChangedFile[];
  /** Actions that could not be done, and why. */
  failed: FileNote[];
  /** Nothing of these was done: they would take out what the person has written since. */
  doubted: FileActionRecord[];
  /** Actions that were left out to protect what is on disk, and why. */
  kept: FileNote[];
  blocked?: true;
  message?: string;
}

/** How many lines of a file come and go. */
export interface ChangedFile {
  /** Absolute. */
  readonly path: string;
  readonly name: string;
  readonly plus: number;
  readonly minus: number;
  /** What else there is to know of it. */
  readonly note?: string;
}

/** What the user is told about one file. */
export interface FileNote {
  /** As the action or the undo entry names it. */
  path: string;
  message: string;
}

/** What a model answers when it plans files instead of writing them. At least one of the lists is there. */
export interface AgentJsonPlan {
  files_to_create?: unknown[];
  files_to_modify?: unknown[];
  env_updates?: unknown[];
  [key: string]: unknown;
}

const ACTION_TEXTS = [
  'path',
  'file',
  'content',
  'original_code_block',
  'original_snippet',
  'old_code_block',
  'old_text',
  'search',
  'before',
  'from',
  'new_code_block',
  'new_snippet',
  'new_text',
  'new_code',
  'replacement',
  'replace',
  'to',
  'replacement_mode',
  'modified',
  'new_content',
  'after',
  'text',
  'snippet',
] as const;

const ROW_TEXTS = ['path', 'file', 'content'] as const;

const EDIT_TEXTS = [
  'old_text',
  'original_snippet',
  'original_code_block',
  'search',
  'before',
  'from',
  'new_text',
  'replacement',
  'replace',
  'to',
  'new_snippet',
  'new_code_block',
  'after',
] as const;

type Json = Record<string, unknown>;

/**
 * Reads actions as the service has sent them, and brings them into one form: nobody else meets several new files in one
 * action, or an edit by another name. Never fails: what is no object is dropped, a field of the wrong kind counts as
 * absent, and fields unknown here are kept.
 */
export function readActions(json: unknown): FileActionRecord[] {
  const actions = objectsIn(json).map((raw): FileActionRecord => {
    const action = withTexts(raw, ACTION_TEXTS);
    readMeta(action);
    keepIf(action, 'full_file', (value) => typeof value === 'boolean');
    if (action.files !== undefined) {
      action.files = objectsIn(action.files).map((row) => readMeta(withTexts(row, ROW_TEXTS)));
    }
    if (action.edits !== undefined) {
      const edits = objectsIn(action.edits).map((edit) =>
        keepIf(withTexts(edit, EDIT_TEXTS), 'range', isJsonObject),
      );
      action.edits = withoutRepeats(edits, (edit) => searchOf(edit) !== '');
    }
    return { ...action, type: typeof raw.type === 'string' ? raw.type.trim() : '' };
  });
  return normalizeActions(
    withoutRepeats(actions, ({ type, edits = [] }) => EDITS.test(type) && edits.every(searchOf)),
  );
}

const EDITS = /^(?:apply_edit|propose_edit|edit_file)$/;

/**
 * Agents may send an edit twice: what it adds would stand there twice, or it would seem to fail. One of a range means
 * other lines the second time.
 */
function withoutRepeats<T>(list: readonly T[], hasPlace: (one: T) => boolean): T[] {
  const seen = new Set<string>();
  return list.filter((one) => {
    const text = JSON.stringify(one);
    const isRepeated = hasPlace(one) && seen.has(text);
    seen.add(text);
    return !isRepeated;
  });
}

/** The text that an edit replaces. */
export const searchOf = (edit: FileActionEdit): string =>
  firstNonEmpty(edit, ['old_text', 'original_snippet', 'original_code_block', 'search', 'before', 'from']);

const objectsIn = (value: unknown): Json[] => (Array.isArray(value) ? value.filter(isJsonObject) : []);

function withTexts(raw: Json, fields: readonly string[]): Json {
  const read = { ...raw };
  for (const field of fields) {
    const value = raw[field];
    if (typeof value === 'number' || typeof value === 'boolean') read[field] = String(value);
    else if (typeof value !== 'string') delete read[field];
  }
  return read;
}

/** The workbench alone says these of a change: an agent's own would spare it the review. */
const OURS: ReadonlySet<string> = new Set(['inferred', 'doubt', 'base', 'moved']);

function readMeta(record: Json): Json {
  const { meta } = keepIf(record, 'meta', isJsonObject);
  if (meta) record.meta = Object.fromEntries(Object.entries(meta).filter(([name]) => !OURS.has(name)));
  return record;
}

function keepIf(record: Json, field: string, fits: (value: unknown) => boolean): Json {
  if (!fits(record[field])) delete record[field];
  return record;
}

/** The first of the fields that is there, even when it holds an empty text; else the empty text. */
export function firstSet<F extends string>(record: { [K in F]?: string }, fields: readonly F[]): string {
  for (const field of fields) {
    const text = record[field];
    if (text !== undefined && text !== null) return text;
  }
  return '';
}

/** The first of the fields that holds at least one character; else the empty text. */
export function firstNonEmpty<F extends string>(record: { [K in F]?: string }, fields: readonly F[]): string {
  for (const field of fields) {
    const text = record[field];
    if (text) return text;
  }
  return '';
}

const MUTATIONS: ReadonlySet<string> = new Set<FileActionType>([
  'create_file',
  'apply_edit',
  'write_full_file',
  'delete_file',
  'create_multiple_files',
  'propose_edit',
  'edit_file',
]);

/** Whether applying the action would change something on disk. */
export const isAiFileMutationAction = (action: FileActionRecord): boolean => MUTATIONS.has(action.type);

/** The path that an action names as its target, as written; the empty text when it names none. */
export const actionTarget = (action: FileActionRecord): string =>
  firstNonEmpty(action, action.type === 'apply_edit' ? ['file', 'path'] : ['path', 'file']);

/** Whether the action makes a file and leaves it empty. That never replaces what is there. */
export const isEmptyFile = ({ type, content = '' }: FileActionRecord): boolean =>
  type === 'create_file' && !content.trim();

const MEANT_EMPTY = /(?:^|[\\/])(?:__init__\.pyi?|py\.typed|\.(?:git)?keep|\.nojekyll)$/;

/** Whether the file still waits for its text. Making it so never counts as a change. */
export const isBegun = (action: FileActionRecord): boolean =>
  isEmptyFile(action) && !MEANT_EMPTY.test(actionTarget(action).trim());

/**
 * An edit that is coerced always gets a `new_snippet`, and one that is set hides the last three; they must
 * be looked at here, or a replacement would become a deletion.
 */
const REPLACEMENTS_OF_COERCED = [
  'new_snippet',
  'new_code',
  'new_text',
  'content',
  'replacement',
  'replace',
  'to',
] as const;

/** Turns a `create_multiple_files` into its files and the other names of an edit into `apply_edit`: for what comes from outside. */
export function normalizeActions(actions: readonly FileActionRecord[]): FileActionRecord[] {
  return actions.flatMap((action) => {
    switch (action.type) {
      case 'create_multiple_files':
        return newFilesOf(action);
      case 'propose_edit':
      case 'edit_file':
        return {
          ...action,
          type: 'apply_edit',
          file: firstNonEmpty(action, ['file', 'path']).trim(),
          original_snippet: firstSet(action, ['original_snippet', 'original_code_block', 'old_text']),
          new_snippet: firstSet(action, REPLACEMENTS_OF_COERCED),
        };
      default:
        return action;
    }
  });
}

function newFilesOf(parent: FileActionRecord): FileActionRecord[] {
  return (parent.files ?? []).flatMap((row) => {
    const path = firstNonEmpty(row, ['path', 'file']).trim();
    const content = row.content ?? '';
    if (!path) return [];
    const tool = parent.meta?.tool || 'create_multiple_files';
    const meta = { ...parent.meta, ...row.meta, expanded_from_multiple: true, tool };
    return { type: 'create_file', path, content, meta };
  });
}
