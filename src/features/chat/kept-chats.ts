/**
 * The chats that are kept for a folder, and how several windows change them. Each window sends what it has changed and
 * what stood there before, as far as it knows. Where another window was faster nothing is taken, so neither loses a word.
 */
import { isJsonObject, textOf } from '../../json.ts';
import { type Foreign, readForeign } from '../composer/foreign.ts';

export interface ChatSessionRecord {
  readonly id: string;
  readonly title: string;
  /** The person has given the title. */
  readonly isNamed: boolean;
  /** The transcript, see `page/kept-transcript.ts`. */
  readonly outputHtml: string;
  /** When the transcript was changed, in ms since the epoch; a fraction tells two windows apart. */
  readonly savedAt: number;
  readonly promptDraft: string;
  /** Where that has what the person has not written. */
  readonly foreign?: Foreign | undefined;
  /** The last exchange, beside a transcript of an earlier version or in its place. */
  readonly lastUserMessage?: string;
  readonly latestAiResponse?: string;
}

export interface ChatTabsPayload {
  /** Id of the chat on show. */
  readonly active: string;
  /** Oldest first. */
  readonly sessions: readonly ChatSessionRecord[];
}

/** What is left out stays as it is. */
export interface ChatChange {
  readonly id: string;
  readonly title?: { readonly text: string; readonly isGiven: boolean };
  readonly draft?: { readonly before: string; readonly text: string; readonly foreign?: Foreign };
  readonly transcript?: {
    /** The `savedAt` that is known; null for a new chat. */
    readonly before: number | null;
    readonly savedAt: number;
    /** So many characters stay, then comes the rest. */
    readonly keep: number;
    readonly rest: string;
  };
}

export interface ChatTabsChange {
  readonly active: string;
  readonly changed: readonly ChatChange[];
  readonly closed: readonly ClosedChat[];
}

/** A chat that was closed, as its window knew it last. */
export type ClosedChat = Pick<ChatSessionRecord, 'id' | 'savedAt' | 'promptDraft'>;

export const NO_CHATS: ChatTabsPayload = { active: '', sessions: [] };

/** With the transcript of one chat alone, or of the one on show: the others are read when somebody comes to them. */
export function withOneText({ active: last, sessions }: ChatTabsPayload, id?: string): ChatTabsPayload {
  const active = (sessions.find((session) => session.id === last) ?? sessions.at(-1))?.id ?? '';
  const withText = id ?? active;
  return {
    active,
    sessions: sessions.map((row) => (row.id === withText ? row : { ...row, outputHtml: '' })),
  };
}

interface Changed {
  readonly payload: ChatTabsPayload;
  /** Ids of chats that another window has changed or closed meanwhile. */
  readonly refused: readonly string[];
}

/** Chats as a whole, as earlier versions gave them, are taken where there are none yet. */
export function changeChats(payload: ChatTabsPayload, change: ChatTabsChange | ChatTabsPayload): Changed {
  if ('sessions' in change) {
    const given = readChats(change) ?? payload;
    const isFree = payload.sessions.length === 0;
    return isFree
      ? { payload: given, refused: [] }
      : { payload, refused: given.sessions.map(({ id }) => id) };
  }
  const { sessions } = payload;
  const { active, changed, closed } = change;
  const all = new Map(sessions.map((session) => [session.id, session]));
  const refused: string[] = [];
  for (const change of changed) {
    const next = changeChat(all.get(change.id), change);
    if (next) all.set(change.id, next);
    else refused.push(change.id);
  }
  for (const { id, savedAt, promptDraft } of closed) {
    const there = all.get(id);
    if (there && (there.savedAt !== savedAt || isOtherDraft(there.promptDraft, promptDraft)))
      refused.push(id);
    else all.delete(id);
  }
  return { payload: { active, sessions: [...all.values()] }, refused };
}

const isOtherDraft = (there: string, known: string): boolean => there.trim() !== '' && there !== known;

function changeChat(
  session: ChatSessionRecord | undefined,
  { id, title, draft, transcript }: ChatChange,
): ChatSessionRecord | undefined {
  if (!session && transcript?.before !== null) return undefined;
  if (session && transcript && transcript.before !== session.savedAt) return undefined;
  const there = session?.promptDraft ?? '';
  if (draft && isOtherDraft(there, draft.before)) return undefined;
  return {
    // What an earlier version kept beside its transcript stays until there is a transcript of ours.
    ...(!transcript && session),
    id,
    title: title?.text ?? session?.title ?? '',
    isNamed: title?.isGiven ?? session?.isNamed ?? false,
    outputHtml: transcript
      ? (session?.outputHtml ?? '').slice(0, transcript.keep) + transcript.rest
      : session!.outputHtml,
    savedAt: transcript?.savedAt ?? session!.savedAt,
    promptDraft: draft?.text ?? there,
    foreign: draft ? draft.foreign : session?.foreign,
  };
}

/** What a file holds, without chats that say nothing; null where nothing was ever kept. */
export function readChats(stored: unknown): ChatTabsPayload | null {
  if (!isJsonObject(stored) || !Array.isArray(stored.sessions)) return null;
  const sessions = stored.sessions.filter(isJsonObject).map(
    (raw, at): ChatSessionRecord => ({
      id: textOf(raw.id) || `c0-${at}`,
      title: textOf(raw.title) || 'Chat',
      isNamed: raw.isNamed === true,
      outputHtml: textOf(raw.outputHtml),
      savedAt: Number(raw.savedAt) || 0,
      promptDraft: textOf(raw.promptDraft),
      foreign: readForeign(raw.foreign),
      ...(raw.savedAt
        ? {}
        : {
            lastUserMessage: textOf(raw.lastUserMessage) || textOf(raw.aiLastPromptText),
            latestAiResponse: textOf(raw.latestAiResponse),
          }),
    }),
  );
  return { active: textOf(stored.active), sessions: sessions.filter(hasContent) };
}

const hasContent = (session: ChatSessionRecord): boolean =>
  [session.outputHtml, session.promptDraft, session.lastUserMessage, session.latestAiResponse].some((text) =>
    text?.trim(),
  );
