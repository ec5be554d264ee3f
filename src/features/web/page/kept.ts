/** What the host would keep on disk, page storage keeps here: settings, unsaved texts and chats. */
import { recordOf } from '../../../json.ts';
import { readStored } from '../../../ui/storage.ts';
import type { KeptHistory } from '../../chat/channels.ts';
import {
  type ChatTabsChange,
  type ChatTabsPayload,
  changeChats,
  NO_CHATS,
  readChats,
  withOneText,
} from '../../chat/kept-chats.ts';
import { type DraftChange, type DraftSnapshot, type DraftSync, withChanges } from '../../editor/drafts.ts';

const SETTINGS = 'kuv.ide.web.settings.v1';
const DRAFTS = 'kuv.ide.web.drafts.v1';
export const CHATS = 'kuv.ide.web.chats.v1';
const HISTORY = 'kuv.ide.web.history.v1';

const keep = (key: string, value: unknown): void => {
  try {
    localStorage.setItem(key, JSON.stringify(value));
  } catch {
    throw new Error('This browser has no room for it.');
  }
};

export const readSettings = () => recordOf(readStored(SETTINGS));
export const saveSettings = (settings: object): void => keep(SETTINGS, { ...readSettings(), ...settings });

export const readHistory = () => (readStored(HISTORY) ?? null) as KeptHistory | null;
export const keepHistory = (history: KeptHistory): void => keep(HISTORY, history);

// ---- unsaved texts

const readDrafts = () => recordOf(readStored(DRAFTS)) as DraftSnapshot;

/** Blank text drops a draft. */
export function syncDrafts(sync: DraftSync): void {
  const drafts = { ...readDrafts() };
  for (const [path, { language = '', savedMs = Date.now(), ...draft }] of Object.entries(sync)) {
    if (draft.value.trim()) drafts[path] = { ...draft, lang: language, savedMs };
    else delete drafts[path];
  }
  keep(DRAFTS, drafts);
}

export function changeDraft({ path, changes, length }: DraftChange): boolean {
  const drafts = readDrafts();
  const draft = drafts[path];
  const value = draft && withChanges(draft.value, changes);
  if (value?.length !== length) return false;
  keep(DRAFTS, { ...drafts, [path]: { ...draft!, value, savedMs: Date.now() } });
  return true;
}

const lockOf = (window: string) => `quorvia ${window}`;

/** Those that no open tab holds. They belong to `window` from now on, for as long as this tab is there. */
export async function takeDrafts(window: string): Promise<DraftSnapshot> {
  // A page of a plain address has no locks: there the texts of other tabs come along.
  const { locks } = navigator as { readonly locks?: LockManager };
  const held = new Set((await locks?.query())?.held?.map(({ name }) => name));
  if (!held.has(lockOf(window))) void locks?.request(lockOf(window), () => new Promise(() => {}));
  const free = Object.entries(readDrafts()).filter(
    ([, draft]) => draft.window !== window && !held.has(lockOf(draft.window ?? '')),
  );
  return Object.fromEntries(free);
}

// ---- chats

const readKept = () => readChats(readStored(CHATS));

export function readKeptChats(id?: string): ChatTabsPayload | null {
  const payload = readKept();
  return payload && withOneText(payload, id);
}

export function changeKeptChats(change: ChatTabsChange | ChatTabsPayload): readonly string[] {
  const { payload, refused } = changeChats(readKept() ?? NO_CHATS, change);
  keep(CHATS, payload);
  return refused;
}
