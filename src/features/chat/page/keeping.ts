/**
 * Keeps the chats of the open folder with the host while one works in them, and brings them back with the folder. Only
 * what has changed is sent, and a transcript comes when its chat is shown.
 */
import { batch, effect, type ReadonlySignal, signal, untracked } from '@preact/signals';
import { desktopIDE, hostIsThere } from '../../../bridge/page/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { holdWindow } from '../../../shell/page/window.ts';
import { foreignIn, knowForeign } from '../../composer/page/pasted.ts';
import { showStatus } from '../../status/page/status.ts';
import { beforeFolderChange, folder } from '../../workspace/page/folder.ts';
import type { ChatChange, ChatSessionRecord, ChatTabsChange, ChatTabsPayload } from '../kept-chats.ts';
import {
  activeChat,
  type Bubble,
  type Chat,
  chats,
  exchange,
  isAtWork,
  knowBlank,
  lookedUp,
  newChat,
  showTabs,
} from './chats.ts';
import { aiHistory, pushAiHistory } from './history.ts';
import {
  isNext,
  piecesOf,
  readEarlierTranscript,
  readNext,
  readTranscript,
  worksElsewhere,
  writeBubble,
  writeNext,
} from './kept-transcript.ts';
import { forgetAside, offerAgain, setAside } from './set-aside.ts';
import { followTurn } from './turn.ts';

/** What the host has of a chat. */
interface Kept {
  readonly id: string;
  readonly title: string;
  readonly draft: string;
  /** Another window has written that. */
  readonly isTheirs?: boolean | undefined;
  readonly savedAt: number;
  /** The text of each bubble, then of what is attached to the unsent prompt; null while the transcript has not come. */
  readonly pieces: readonly string[] | null;
}

const kept = new Map<Chat, Kept>();
/** Id of the chat that was on show at the last save. */
let keptActive = '';
/** The same for this window alone, also once its page loads anew. */
const OWN_ACTIVE = 'kuv_ide_chat';
/** The folder that the chats are kept for; empty without one, and while others are on their way. */
let home = '';

const loading = signal(false);
/** The folder's chats are on their way. */
export const isLoadingChats: ReadonlySignal<boolean> = loading;

export function installKeeping(): void {
  knowBlank(isBlank);
  effect(() => {
    activeChat.value;
    for (const chat of chats.value) {
      chat.title.value;
      unsentIn(chat);
      chat.images.value;
      chat.bubbles.value.forEach(follow);
    }
    saveIn(SOON);
  });
  beforeFolderChange(async ({ from }) => {
    // What is typed while a save is on its way belongs to this folder too.
    for (let saves = 0; saves < 3 && (await inTurn(send)); saves++);
    home = '';
    tabless = [];
    kept.clear();
    // What was begun without a folder goes on in the one that is opened next.
    if (from) showTabs([], newChat());
  });
  effect(() => {
    const opened = folder.value;
    loading.value = opened !== '';
    if (opened) void inTurn(() => bringBack(opened));
  });
  desktopIDE.onChatTabsChanged(({ folderPath }) => {
    if (folderPath === home) void inTurn(followOthers);
  });
  holdWindow({ end: () => inTurn(send) });
  addEventListener('pagehide', () => void send());
}

const steps = oneByOne();
/** What is known of the host's chats changes in one step after another. */
const inTurn = (step: () => Promise<unknown>): Promise<unknown> => steps(step).catch(() => {});

// ---- keeping

/** In ms: an unsent prompt is safe within a second. */
const SOON = 400;
/** What the agent does comes in many small steps, and what the host could not take is offered again. */
const LATER = 3000;

let timer: ReturnType<typeof setTimeout> | undefined;
let due = 0;
function saveIn(delay: number): void {
  const at = performance.now() + delay;
  if (timer && due <= at) return;
  clearTimeout(timer);
  timer = setTimeout(() => void inTurn(send), delay);
  due = at;
}

const followed = new WeakSet<Bubble>();
function follow(bubble: Bubble): void {
  if (bubble.kind !== 'agent' || followed.has(bubble)) return;
  followed.add(bubble);
  followTurn(bubble.turn, () => saveIn(bubble.turn.isLive.peek() ? LATER : SOON));
}

/** True when there was something to save and the host has it. */
async function send(): Promise<boolean> {
  clearTimeout(timer);
  timer = undefined;
  const folderPath = home;
  if (!folderPath) return false;
  const before = new Map(kept);
  const data = takeChanges();
  if (!data) {
    if (isBehind) await followOthers();
    return false;
  }
  const atWork = [...kept].flatMap(([chat, { id }]) => (isAtWork(chat) ? id : []));
  const answer = await desktopIDE.writeWorkspaceChatTabs({ folderPath, data, atWork }).catch(() => undefined);
  if (answer?.ok) {
    forgetAside(folderPath);
    if (answer.refused.length) await goOnAsNew(answer.refused, before);
    else if (isBehind) await followOthers();
    return true;
  }
  setAside(folderPath, data);
  kept.clear();
  for (const [chat, its] of before) kept.set(chat, its);
  if (hostIsThere.peek()) saveIn(LATER);
  return false;
}

/** What the host does not have yet; from now on it counts as kept. */
function takeChanges(): ChatTabsChange | undefined {
  const open = chats.peek().filter((chat) => !isBlank(chat));
  const changed = open.flatMap((chat) => {
    const { now, change } = look(chat);
    kept.set(chat, now);
    return change ?? [];
  });
  const gone = [...kept.keys()].filter((chat) => !open.includes(chat));
  const closed = gone.map((chat) => {
    const { id, savedAt, draft: promptDraft } = kept.get(chat)!;
    return { id, savedAt, promptDraft };
  });
  for (const chat of gone) {
    // The history has what was sent.
    if (unsent(chat).trim()) pushAiHistory(unsent(chat).trim(), '');
    if (hasWords(chat) || unsent(chat).trim())
      tabless = [chat, ...tabless.filter((other) => other !== chat)].slice(0, MOST_TABLESS);
    kept.delete(chat);
  }
  const active = kept.get(activeChat.peek())?.id ?? '';
  sessionStorage.setItem(OWN_ACTIVE, active);
  if (!changed.length && !closed.length && active === keptActive) return undefined;
  keptActive = active;
  return { active, changed, closed };
}

/** The prompts of a chat that the agent has not got yet, as one text. */
let unsentIn = ({ draft }: Chat): string => draft.value;
export const keepUnsent = (read: typeof unsentIn): void => void (unsentIn = read);
const unsent = (chat: Chat) => untracked(() => unsentIn(chat));

/** Prompts that were sent here wait for another run. */
export const hasWaiting = (chat: Chat): boolean => unsent(chat) !== chat.draft.peek();

const hasWords = ({ bubbles, images }: Chat): boolean => bubbles.peek().length + images.peek().length > 0;

/** There is nothing to keep of it. */
export const isBlank = (chat: Chat): boolean =>
  kept.get(chat)?.pieces !== null && !hasWords(chat) && !unsent(chat).trim();

/** The chat as it is now, and what the host does not have of that. */
function look(chat: Chat): { readonly now: Kept; readonly change?: ChatChange } {
  const before = kept.get(chat);
  const id = before?.id ?? `c${Date.now()}-${chat.id}`;
  const [title, draft] = [chat.title.peek(), unsent(chat)];
  const old = before?.pieces ?? [];
  const pieces = before?.pieces === null ? null : write(chat);
  const same = countSame(old, pieces ?? []);
  const isOther = !before || (pieces !== null && same < Math.max(old.length, pieces.length));
  const savedAt = isOther ? Date.now() + Math.random() : before.savedAt;
  const change: ChatChange = {
    id,
    ...(title !== before?.title && { title: { text: title, isGiven: chat.name.peek() !== '' } }),
    ...(draft !== (before?.draft ?? '') && {
      draft: { before: before?.draft ?? '', text: draft, foreign: foreignIn(draft) },
    }),
    ...(isOther && {
      transcript: {
        before: before?.savedAt ?? null,
        savedAt,
        keep: old.slice(0, same).join('').length,
        rest: (pieces ?? []).slice(same).join(''),
      },
    }),
  };
  const isTheirs = before?.isTheirs && draft === before.draft;
  const now = { id, title, draft, isTheirs, savedAt, pieces };
  return Object.keys(change).length > 1 ? { now, change } : { now };
}

const write = ({ bubbles, images }: Chat): string[] => [
  ...bubbles.peek().map(writeBubble),
  ...writeNext(images.peek()),
];

function countSame(some: readonly string[], others: readonly string[]): number {
  const at = some.findIndex((piece, index) => piece !== others[index]);
  return at < 0 ? some.length : at;
}

// ---- coming back

const readTabs = (folderPath: string, id?: string) =>
  desktopIDE.readWorkspaceChatTabs({ folderPath, ...(id !== undefined && { id }) });

/** This window has had no folder yet. */
let isNew = true;

async function bringBack(folderPath: string): Promise<void> {
  await offerAgain(folderPath).catch(() => {});
  const answer = await readTabs(folderPath).catch(() => undefined);
  if (folder.peek() !== folderPath) return;
  batch(() => {
    if (answer?.ok) {
      const isOwn = answer.payload?.active === sessionStorage.getItem(OWN_ACTIVE);
      showEarlier(answer, isNew && answer.isShared && !isOwn);
    }
    isNew = wantsOwn = loading.value = false;
  });
  home = folderPath;
  saveIn(SOON);
}

/** Somebody has asked for a new chat while the folder's were on their way. */
let wantsOwn = false;

export function beginChat(): void {
  wantsOwn = loading.peek();
  const unused = chats.peek().find((chat) => isBlank(chat) && !chat.name.peek());
  activeChat.value = unused ?? newChat();
}

interface Earlier {
  readonly payload: ChatTabsPayload | null;
  readonly atWork: readonly string[];
  readonly since: number;
}

/**
 * What was written while the chats were on their way stays, and what waits to be sent in another window is for that one. What is
 * older than the folder was said in another one that had its place: it would go along with the next prompt.
 */
function showEarlier({ payload, atWork, since }: Earlier, isBesideOthers: boolean): void {
  const begun = chats.peek().filter((chat) => !isBlank(chat));
  const earlier = payload ? payload.sessions.map(chatOf) : chatsOfHistory(since);
  const at = payload?.sessions.findIndex(({ id }) => id === payload.active) ?? -1;
  if (payload && at >= 0) fill(earlier[at]!, payload.sessions[at]!, atWork);
  const shown = earlier.at(at);
  if (!shown) return;
  const [typed] = begun;
  const hasUnsent = shown.draft.peek() !== '' || shown.images.peek().length > 0;
  const { savedAt = 0 } = payload?.sessions.at(at) ?? {};
  const isOfAnother = wantsOwn || (savedAt > 0 && savedAt < since) || (isBesideOthers && hasUnsent);
  if (begun.length === 1 && !typed!.bubbles.peek().length && !hasUnsent && !isOfAnother) {
    shown.draft.value = typed!.draft.peek();
    shown.images.value = typed!.images.peek();
    showTabs(earlier, shown);
  } else if (isOfAnother && !begun.length) {
    const own = newChat();
    showTabs([...earlier, own], own);
  } else showTabs([...earlier, ...begun], begun.find((chat) => chat === activeChat.peek()) ?? shown);
}

/** A chat whose transcript comes when it is shown. */
function chatOf({ id, title, isNamed, promptDraft: draft, foreign, savedAt }: ChatSessionRecord): Chat {
  const chat = newChat([], { title, draft, ...(isNamed && { name: title }) });
  knowForeign(draft, foreign);
  kept.set(chat, { id, title, draft, savedAt, pieces: null });
  return chat;
}

function fill(chat: Chat, session: ChatSessionRecord, atWork: readonly string[]): void {
  const { outputHtml, savedAt, lastUserMessage = '', latestAiResponse = '' } = session;
  const before = kept.get(chat)!;
  const pieces = piecesOf(outputHtml);
  const said = pieces.filter((piece) => !isNext(piece));
  // What the agent works on elsewhere reads otherwise once that has ended.
  const known = worksElsewhere(chat) ? said.slice(0, -1) : said;
  const same = countSame(known, before.pieces ?? []);
  const rest = readTranscript(said.slice(same).join(''), atWork.includes(session.id));
  const isOurs = pieces.length > 0 && rest.length === said.length - same;
  const earlier = isOurs ? [] : readEarlierTranscript(outputHtml, latestAiResponse);
  chat.images.value = pieces.filter(isNext).flatMap(readNext);
  chat.bubbles.value = isOurs
    ? [...chat.bubbles.peek().slice(0, same), ...rest]
    : earlier.length
      ? earlier
      : exchange(lastUserMessage, latestAiResponse);
  kept.set(chat, { ...before, savedAt, pieces: isOurs ? pieces : [] });
}

const MOST_FROM_HISTORY = 8;

/** For a folder whose chats were never kept. */
const chatsOfHistory = (since: number): Chat[] =>
  aiHistory
    .peek()
    .filter(
      ({ ts, archived, prompt, response }) => ts >= since && !archived && (prompt.trim() || response.trim()),
    )
    .slice(0, MOST_FROM_HISTORY)
    .toReversed()
    .map(({ prompt, response, title: name }) => newChat(exchange(prompt, response), { name }));

// ---- among tabs

let wanted: Chat | undefined;

/** Brings a chat to the front, with its transcript. */
export async function showChat(chat: Chat): Promise<void> {
  wanted = chat;
  if (!(await isAwake(chat))) showStatus(UNREAD);
  else if (wanted === chat && chats.peek().includes(chat)) activeChat.value = chat;
}

const UNREAD = 'This chat could not be read. Try again in a moment.';
const isAsleep = (chat: Chat): boolean => kept.get(chat)?.pieces === null;

/** Whether its transcript is here; fetches it. */
export async function isAwake(chat: Chat): Promise<boolean> {
  if (isAsleep(chat)) await inTurn(() => readInto(chat));
  return !isAsleep(chat);
}

async function readInto(chat: Chat): Promise<void> {
  const id = kept.get(chat)?.id;
  const before = [chat.bubbles.peek(), chat.images.peek()];
  const answer = id ? await readTabs(home, id) : undefined;
  if (!answer?.ok) return;
  const session = answer.payload?.sessions.find((session) => session.id === id);
  // What was said here meanwhile stays.
  if (session && chat.bubbles.peek() === before[0] && chat.images.peek() === before[1])
    fill(chat, session, answer.atWork);
}

export async function closeChat(chat: Chat): Promise<void> {
  await inTurn(send);
  const next = nextTo(chat);
  if (await isAwake(next)) showTabs(without(chat), next);
  else showStatus(UNREAD);
}

/** Chats of this folder that have lost their tab, the last one first. */
let tabless: readonly Chat[] = [];
const MOST_TABLESS = 20;

/** Opens the closed chat that an exchange, or an unsent prompt, belongs to, as it was; false when there is none. */
export function reopenChat(prompt: string, answer: string): boolean {
  const chat = tabless.find(({ bubbles, draft }) => {
    lookedUp.value = bubbles.peek().find((bubble, at, all) => {
      const next = all[at + 1];
      const isAnswered = next?.kind === 'agent' && next.turn.reply.peek() === answer;
      return isAnswered && bubble.kind === 'user' && bubble.text === prompt;
    });
    return lookedUp.peek() || (!answer && draft.peek().trim() === prompt);
  });
  return putBack(chat);
}

/** The chat that was closed last; false when there is none. */
export async function reopenLast(): Promise<boolean> {
  await inTurn(send);
  return putBack(tabless[0]);
}

function putBack(chat: Chat | undefined): boolean {
  if (!chat) return false;
  tabless = tabless.filter((other) => other !== chat);
  // A prompt that waited may have brought it back already.
  showTabs([...without(chat).filter((other) => !isBlank(other)), chat], chat);
  return true;
}

/** Which chat is on show once this one is closed: its right neighbour takes its place, or its left one. */
function nextTo(chat: Chat): Chat {
  if (chat !== activeChat.peek()) return activeChat.peek();
  const at = chats.peek().indexOf(chat);
  return chats.peek()[at + 1] ?? chats.peek()[at - 1] ?? newChat();
}

const without = (chat: Chat): Chat[] => chats.peek().filter((other) => other !== chat);

// ---- with other windows

/** Others have changed chats that have changes of their own here: once those are kept, it is time to look again. */
let isBehind = false;

/** Takes up what others have changed, where nobody has written here since. */
async function followOthers(): Promise<void> {
  const folderPath = home;
  const answer = await readTabs(folderPath, '');
  if (!answer.ok || home !== folderPath) return;
  isBehind = false;
  const rows = new Map(answer.payload?.sessions.map((row) => [row.id, row]));
  for (const chat of [...kept.keys()]) {
    // An earlier step may have read it.
    const before = kept.get(chat);
    if (!before) continue;
    const row = rows.get(before.id);
    rows.delete(before.id);
    // One that was closed here goes as it was known then.
    if (!chats.peek().includes(chat)) continue;
    if (isAtWork(chat) || look(chat).change) {
      isBehind = true;
      continue;
    }
    if (row) {
      await takeUp(chat, before, row);
      // The window where the agent worked on it may have gone.
      if (worksElsewhere(chat) && !answer.atWork.includes(row.id)) await readInto(chat);
    } else {
      const next = nextTo(chat);
      if (isAsleep(next)) await readInto(next);
      // Somebody may have gone on here meanwhile.
      if (look(chat).change) continue;
      showTabs(without(chat), next);
      kept.delete(chat);
    }
  }
  if (rows.size) showTabs([...chats.peek(), ...[...rows.values()].map(chatOf)]);
}

async function takeUp(chat: Chat, before: Kept, row: ChatSessionRecord): Promise<void> {
  const { title, isNamed, promptDraft: draft, savedAt } = row;
  if (isNamed) chat.name.value = title;
  if (draft !== before.draft) {
    chat.draft.value = draft;
    knowForeign(draft, row.foreign);
  }
  const isTheirs = before.isTheirs || draft !== before.draft;
  kept.set(chat, { ...before, title, draft, isTheirs, ...(!before.pieces && { savedAt }) });
  if (savedAt !== before.savedAt && (before.pieces || title !== before.title)) await readInto(chat);
}

/**
 * Others have gone on with these chats, or closed them: what stands here goes on as chats of their own. Each takes along the prompt
 * that was written there, as far as it had been kept.
 */
async function goOnAsNew(ids: readonly string[], before: ReadonlyMap<Chat, Kept>): Promise<void> {
  const changed: ChatChange[] = [];
  for (const [chat, { id }] of [...kept]) {
    if (!ids.includes(id)) continue;
    kept.delete(chat);
    const { draft = '', isTheirs } = before.get(chat) ?? {};
    if (!isTheirs) changed.push({ id, draft: { before: draft, text: '' } });
    else if (chat.draft.peek() === draft) chat.draft.value = '';
  }
  const data = { active: keptActive, changed, closed: [] };
  await desktopIDE.writeWorkspaceChatTabs({ folderPath: home, data }).catch(() => {});
  await followOthers();
  await send();
}
