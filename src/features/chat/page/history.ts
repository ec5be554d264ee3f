/**
 * The finished exchanges of each folder, newest first. Kept in the browser's storage under the folder's key, and with
 * the host: when the browser ends at once, as when somebody logs out, its storage has lost the last minutes.
 */
import { effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { recordOf, textOf } from '../../../json.ts';
import { readText } from '../../../ui/storage.ts';
import { type Foreign, readForeign } from '../../composer/foreign.ts';
import { foreignIn, knowForeign } from '../../composer/page/pasted.ts';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';

export interface AiHistoryEntry {
  /** When the exchange was recorded, in ms since the epoch; names the entry. */
  readonly ts: number;
  readonly prompt: string;
  /** Where that has what the person has not written. */
  readonly foreign: Foreign;
  readonly response: string;
  /** Given by the person, or by a button that has asked; empty for none. */
  readonly title: string;
  readonly archived: boolean;
  readonly pinned: boolean;
  /** A button has asked: the prompt is only what the chat shows of it, and cannot be sent again. */
  readonly byButton: boolean;
}

const PREFIX = 'kuv_ide_ai_history_';
/** When that was, in ms since the epoch. */
const SAVED_AT = 'kuv_ide_ai_history_saved_at_';
const MOST_ENTRIES = 30;

const entries = signal<readonly AiHistoryEntry[]>([]);
/** Those of the open folder. */
export const aiHistory: ReadonlySignal<readonly AiHistoryEntry[]> = entries;

type Change = (now: readonly AiHistoryEntry[]) => readonly AiHistoryEntry[];

/** The oldest go, but none that is pinned. */
function withinLimit(all: readonly AiHistoryEntry[]): readonly AiHistoryEntry[] {
  const others = all.filter(({ pinned }) => !pinned);
  const kept = new Set(others.slice(0, Math.max(1, MOST_ENTRIES - (all.length - others.length))));
  return all.filter((entry) => entry.pinned || kept.has(entry));
}

/** Begins from what stands there now: another window may have the same folder open. */
export function changeAiHistory(change: Change, of = folder.peek()): void {
  const stored = loadAiHistory(of);
  // What found no room in the storage is in memory alone.
  const isBehind = of === folder.peek() && (stored[0]?.ts ?? 0) < (entries.peek()[0]?.ts ?? 0);
  const next = withinLimit(change(isBehind ? entries.peek() : stored));
  const savedAt = Date.now();
  makeRoom();
  writeForFolder(PREFIX, next, of);
  writeForFolder(SAVED_AT, savedAt, of);
  if (of === folder.peek()) entries.value = next;
  if (of) desktopIDE.keepAiHistory({ folderPath: of, kept: { savedAt, entries: next } }).catch(() => {});
}

/** The storage is small, and holds what is typed while the host is gone. Of other folders the host gives the history back. */
const MOST_FOLDERS = 4;

function makeRoom(): void {
  try {
    const times = Object.keys(localStorage).filter((key) => key.startsWith(SAVED_AT));
    times.sort((a, b) => Number(readText(b)) - Number(readText(a)));
    for (const key of times.slice(MOST_FOLDERS)) {
      localStorage.removeItem(key);
      localStorage.removeItem(key.replace(SAVED_AT, PREFIX));
    }
  } catch {
    // One that is switched off holds nothing.
  }
}

/** Takes up what the host has, unless the browser's storage is ahead. */
async function recover(of: string): Promise<void> {
  const answer = await desktopIDE.readAiHistory({ folderPath: of });
  const kept = answer.ok && answer.kept;
  if (!kept || kept.savedAt < (Number(readForFolder(SAVED_AT, of)) || 0)) return;
  writeForFolder(PREFIX, kept.entries, of);
  writeForFolder(SAVED_AT, kept.savedAt, of);
  if (of === folder.peek()) entries.value = readEntries(kept.entries);
}

/**
 * Records an exchange; a turn may end after another folder was opened, and belongs to its own. Where a button has asked, it
 * comes with a title.
 */
export function pushAiHistory(prompt: string, response: string, of = folder.peek(), title = ''): void {
  const entry = {
    ts: Date.now(),
    prompt,
    foreign: foreignIn(prompt),
    response,
    title,
    archived: false,
    pinned: false,
    byButton: !!title,
  };
  // Of a prompt that is sent again only what came of it counts.
  const isDoneWith = (other: AiHistoryEntry) =>
    other.prompt === prompt && !other.response && !other.title && !other.pinned;
  changeAiHistory((now) => [entry, ...now.filter((other) => !isDoneWith(other))], of);
}

export function followHistory(): void {
  effect(() => {
    entries.value = loadAiHistory(folder.value);
    if (folder.value) recover(folder.value).catch(() => {});
  });
  addEventListener('storage', ({ key }) => {
    if (key?.startsWith(PREFIX)) entries.value = loadAiHistory(folder.peek());
  });
}

const loadAiHistory = (of: string): readonly AiHistoryEntry[] => readEntries(readForFolder(PREFIX, of));

function readEntries(stored: unknown): readonly AiHistoryEntry[] {
  return (Array.isArray(stored) ? stored : []).map((entry: unknown) => {
    const raw = recordOf(entry);
    const [prompt, foreign] = [textOf(raw.prompt), readForeign(raw.foreign)];
    knowForeign(prompt, foreign);
    return {
      ts: Number(raw.ts) || Date.now(),
      prompt,
      foreign,
      response: textOf(raw.response),
      title: textOf(raw.title),
      archived: raw.archived === true,
      pinned: raw.pinned === true,
      byButton: raw.byButton === true,
    };
  });
}
