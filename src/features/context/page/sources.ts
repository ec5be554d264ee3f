/**
 * What other features add to the context of a request. Each has its place in the order of assembly: of a file
 * that is found twice the first stays, and the last files fall off when there are too many.
 */
import { offerMention } from '../../composer/page/mentions.ts';
import type { ContextRun } from './draft.ts';

/** In that order. Those with an "@" are asked when the prompt mentions them. */
export type ContextPlace =
  | '@codebase'
  | '@git'
  | '@symbol'
  | '@memories'
  | 'memories'
  | 'tools'
  | 'serial monitor'
  | 'project index'
  | 'retrieval'
  | 'debug session'
  | 'failed run'
  | 'last command'
  | 'lint fixes';

export interface ContextAddition {
  /** Set in the context as they are; secrets are taken out of every text later. */
  readonly fields?: Readonly<Record<string, unknown>>;
  /** Parts of files; they come behind those that others have found. */
  readonly chunks?: readonly object[];
  /** Absolute paths of files that go along. */
  readonly files?: readonly string[];
}

export interface ContextQuestion {
  readonly prompt: string;
  /** The prompt as far as the person has said it. */
  readonly order: string;
  readonly run: ContextRun;
  /** Fires when nobody waits for the answer any more. */
  readonly signal: AbortSignal;
}

type ContextSource = (question: ContextQuestion) => Promise<ContextAddition | undefined>;

const sources = new Map<ContextPlace, { readonly source: ContextSource; readonly keepsTime: boolean }>();

/** One that `keepsTime` says itself how long the prompt waits for it, because it asks the person, for example. */
export function addContextSource(
  place: ContextPlace,
  source: ContextSource,
  { keepsTime = false } = {},
): void {
  sources.set(place, { source, keepsTime });
  if (place.startsWith('@')) offerMention(place.slice(1));
}

/** A source may ask a server that has stalled: the prompt goes without it. */
const PATIENCE_MS = 3_000;

/** What the source has to add; nothing when there is none, when it fails or when it takes too long. */
export async function askSource(
  place: ContextPlace,
  question: Omit<ContextQuestion, 'signal'>,
): Promise<ContextAddition> {
  const found = sources.get(place);
  const { signal } = question.run;
  if (!found || signal.aborted) return {};
  const { source, keepsTime } = found;
  const end = new AbortController();
  const nothing = new Promise<undefined>((resolve) => {
    end.signal.addEventListener('abort', () => resolve(undefined));
  });
  const leave = () => end.abort();
  signal.addEventListener('abort', leave);
  // One of both made by `AbortSignal.any` may be collected as garbage before it fires.
  if (!keepsTime) AbortSignal.timeout(PATIENCE_MS).addEventListener('abort', leave);
  const answer = source({ ...question, signal: end.signal }).catch(() => undefined);
  const addition = await Promise.race([answer, nothing]);
  signal.removeEventListener('abort', leave);
  return addition ?? {};
}
