/** The finished exchanges of each folder, newest first. Kept in the browser's storage under the folder's key. */
import { effect, type ReadonlySignal, signal } from '@preact/signals';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';

export interface AiHistoryEntry {
  /** When the exchange was recorded, in ms since the epoch; names the entry. */
  readonly ts: number;
  readonly prompt: string;
  readonly response: string;
  /** Given by the person; empty for none. */
  readonly title: string;
  readonly archived: boolean;
  readonly pinned: boolean;
}

const PREFIX = 'kuv_ide_ai_history_';
const MOST_ENTRIES = 30;

const entries = signal<readonly AiHistoryEntry[]>([]);
/** Those of the open folder. */
export const aiHistory: ReadonlySignal<readonly AiHistoryEntry[]> = entries;

/** Puts another list in its place, for the open folder. */
export function saveAiHistory(list: readonly AiHistoryEntry[], of = folder.peek()): void {
  const kept = list.slice(0, MOST_ENTRIES);
  writeForFolder(PREFIX, kept, of);
  if (of === folder.peek()) entries.value = kept;
}

/** Records an exchange; a turn may end after another folder was opened, and belongs to its own. */
export function pushAiHistory(prompt: string, response: string, of = folder.peek()): void {
  const entry = { ts: Date.now(), prompt, response, title: '', archived: false, pinned: false };
  const stored = loadAiHistory(of);
  // What found no room in the storage is in memory alone.
  const isBehind = of === folder.peek() && (stored[0]?.ts ?? 0) < (entries.peek()[0]?.ts ?? 0);
  const earlier = isBehind ? entries.peek() : stored;
  saveAiHistory([entry, ...earlier], of);
}

export const followHistory = (): unknown =>
  effect(() => {
    entries.value = loadAiHistory(folder.value);
  });

/** Read anew each time, because another window may have the same folder open. */
function loadAiHistory(of: string): readonly AiHistoryEntry[] {
  const stored = readForFolder(PREFIX, of);
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  return (Array.isArray(stored) ? stored : []).slice(0, MOST_ENTRIES).map((entry: unknown) => {
    const raw = (typeof entry === 'object' && entry !== null ? entry : {}) as Record<string, unknown>;
    return {
      ts: Number(raw.ts) || Date.now(),
      prompt: text(raw.prompt),
      response: text(raw.response),
      title: text(raw.title),
      archived: raw.archived === true,
      pinned: raw.pinned === true,
    };
  });
}
