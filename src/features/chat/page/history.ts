/** The finished exchanges of each folder, newest first. Kept in the browser's storage under the folder's key. */
import { effect, type ReadonlySignal, signal } from '@preact/signals';
import { recordOf } from '../../../json.ts';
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

type Change = (now: readonly AiHistoryEntry[]) => readonly AiHistoryEntry[];

/** Begins from what stands there now: another window may have the same folder open. */
export function changeAiHistory(change: Change, of = folder.peek()): void {
  const stored = loadAiHistory(of);
  // What found no room in the storage is in memory alone.
  const isBehind = of === folder.peek() && (stored[0]?.ts ?? 0) < (entries.peek()[0]?.ts ?? 0);
  const next = change(isBehind ? entries.peek() : stored).slice(0, MOST_ENTRIES);
  writeForFolder(PREFIX, next, of);
  if (of === folder.peek()) entries.value = next;
}

/** Records an exchange; a turn may end after another folder was opened, and belongs to its own. */
export function pushAiHistory(prompt: string, response: string, of = folder.peek()): void {
  const entry = { ts: Date.now(), prompt, response, title: '', archived: false, pinned: false };
  changeAiHistory((now) => [entry, ...now], of);
}

export function followHistory(): void {
  effect(() => {
    entries.value = loadAiHistory(folder.value);
  });
  addEventListener('storage', ({ key }) => {
    if (key?.startsWith(PREFIX)) entries.value = loadAiHistory(folder.peek());
  });
}

function loadAiHistory(of: string): readonly AiHistoryEntry[] {
  const stored = readForFolder(PREFIX, of);
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  return (Array.isArray(stored) ? stored : []).slice(0, MOST_ENTRIES).map((entry: unknown) => {
    const raw = recordOf(entry);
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
