/** The finished exchanges of each folder, newest first. The host keeps them, and each window shows those of the open folder. */
import { effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { foreignIn, knowForeign } from '../../composer/page/pasted.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { AiHistoryEntry } from '../kept-chats.ts';

const MOST_ENTRIES = 30;

const entries = signal<readonly AiHistoryEntry[]>([]);
export const aiHistory: ReadonlySignal<readonly AiHistoryEntry[]> = entries;

type Change = (now: readonly AiHistoryEntry[]) => readonly AiHistoryEntry[];

/** The oldest go, but none that is pinned. */
function withinLimit(all: readonly AiHistoryEntry[]): readonly AiHistoryEntry[] {
  const others = all.filter(({ pinned }) => !pinned);
  const kept = new Set(others.slice(0, Math.max(1, MOST_ENTRIES - (all.length - others.length))));
  return all.filter((entry) => entry.pinned || kept.has(entry));
}

const inTurn = oneByOne();

/** Begins from what the host has: another window may have the same folder open. Fails where it cannot be kept. */
export const changeAiHistory = (change: Change, of = folder.peek()): Promise<void> =>
  inTurn(async () => {
    const next = withinLimit(change(await read(of)));
    const answer = await desktopIDE.keepAiHistory({ folderPath: of, entries: next });
    if (!answer.ok) throw new Error(answer.message);
    if (of === folder.peek()) entries.value = next;
  });

async function read(of: string): Promise<readonly AiHistoryEntry[]> {
  const answer = await desktopIDE.readAiHistory({ folderPath: of });
  if (!answer.ok) throw new Error(answer.message);
  for (const { prompt, foreign } of answer.entries) knowForeign(prompt, foreign);
  return answer.entries;
}

/**
 * Records an exchange; a turn may end after another folder was opened, and belongs to its own. Where a button has asked, it
 * comes with a title.
 */
export function pushAiHistory(
  prompt: string,
  response: string,
  of = folder.peek(),
  title = '',
): Promise<void> {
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
  return changeAiHistory((now) => [entry, ...now.filter((other) => !isDoneWith(other))], of).catch(() => {});
}

export function followHistory(): void {
  const show = (of: string) =>
    inTurn(async () => {
      const all = await read(of);
      if (of === folder.peek()) entries.value = all;
    }).catch(() => {});
  effect(() => {
    entries.value = [];
    if (folder.value) void show(folder.value);
  });
  desktopIDE.onAiHistoryChanged(({ folderPath }) => {
    if (folderPath === folder.peek()) void show(folderPath);
  });
}
