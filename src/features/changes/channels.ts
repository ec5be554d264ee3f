/** What the page asks of the host to change files in the agent's name, and to take it back. */
import { request } from '../../bridge/channel.ts';

export interface AgentChange {
  /** The batch that the change belongs to; empty for the first one, whose answer names it. */
  readonly batch: string;
  /** Id of the turn that the batch is for. */
  readonly turn?: string | undefined;
  /** Absolute. */
  readonly path: string;
  /** The hash of what the text was made from, empty where there was no file: nothing else is replaced. */
  readonly base?: string;
  /** The file's new text; without one it is deleted, whatever it holds. */
  readonly content?: string | undefined;
  /** The file whose place a new one takes: who may run that may run this one. */
  readonly like?: string | undefined;
}

export interface AgentChangeResult {
  readonly batch: string;
  /** Of what stands there now. */
  readonly hash: string;
  readonly mtimeMs: number;
  /** On a refusal: the file is no longer what the change was made from. */
  readonly changed?: boolean;
}

/** What was done to a file: without `before` none stood there, without `after` it was deleted. */
export type DoneToFile = Partial<BatchTexts> & { readonly path: string };

/** What a command of the agent's has done to files. */
export interface DoneByCommand {
  /** So many more have changed, and cannot be brought back. */
  readonly lost: number;
  /** Where texts stand now that stood elsewhere before, moved or copied. */
  readonly copies: readonly { readonly from: string; readonly to: string }[];
}

/** What became of an undo, by absolute path. */
export interface UndoResult {
  readonly restored: readonly string[];
  /** Changed since the batch, so they stay as they are now. */
  readonly kept: readonly string[];
  /** These could not be written; the next undo tries them again. */
  readonly refused: readonly { readonly path: string; readonly message: string }[];
  /** What stood in those that it was about: it can be taken again. */
  readonly undone?: readonly DoneToFile[];
  /** Nothing has happened yet: these hold no text, and nothing would bring them back. */
  readonly loses?: readonly string[];
}

export interface UndoRequest {
  readonly batch: string;
  /** Only what it has done there. */
  readonly path?: string;
  /** Files with text that nobody has saved: they count as changed since. */
  readonly unsaved: readonly string[];
  /** Somebody has agreed to what it loses. */
  readonly isSure?: boolean;
}

export interface UndoableBatch {
  readonly id: string;
  /** It was taken back, except for files that had been changed since: only by its own id is it tried again. */
  readonly isUndone?: boolean;
}

/** What a change of a path would really touch. */
export interface ChangeTarget {
  readonly isThere: boolean;
  /** Absolute: where a link leads, all files of a folder. */
  readonly files: readonly string[];
  /** Whose own data they are, or would be, that nobody but the person changes: "git", "the workbench" or nobody. */
  readonly owner: string;
  /** Who runs one of them unasked, or takes settings from it: "git", "your shell" or nobody, say. */
  readonly actor: string;
  /** A new file would start there at once, by what runs or is on show: it waits for a review like a change. */
  readonly isTakenUp?: boolean;
}

/** What a batch found in a file, and what it left there. */
export interface BatchTexts {
  readonly before: string;
  readonly after: string;
}

/** What was written for a turn, also by a command of the agent's or before the program was killed. */
export interface BatchOfTurn {
  readonly id: string;
  /** In ms since the epoch. */
  readonly at: number;
  readonly files: readonly DoneToFile[];
}

export const changesChannels = {
  /** One for each path, in their order. */
  getChangeTargets: request<readonly string[], { targets: ChangeTarget[] }>(
    'ide:get-change-targets',
    'as is',
  ),
  changeByAgent: request<AgentChange, AgentChangeResult>('ide:change-by-agent', 'as is'),
  undoBatch: request<UndoRequest, UndoResult>('ide:undo-batch', 'as is'),
  /** The oldest first, as far as they stand in the files. */
  getBatchesOfTurn: request<{ turn: string }, { batches: BatchOfTurn[] }>('ide:get-batches-of-turn', 'as is'),
  /** The batches of the open folder that can be taken back, the newest last. */
  getUndoableBatches: request<void, { batches: UndoableBatch[] }>('ide:get-undoable-batches'),
};
