/**
 * The page's end of the bridge: `desktopIDE`, one method for each channel of the table. Nothing else leads
 * from the page to the host.
 */
import { signal } from '@preact/signals';
import { openCalls } from '../../calls.ts';
import { type Channel, type PushNote, type Question, shaped } from '../channel.ts';
import { type DevLogEntry, devLogEntry } from '../channels.ts';
import type { Connection } from '../connection.ts';
import { read, type ToHost, type ToPage, written } from '../messages.ts';
import { type DesktopIDE, table } from '../table.ts';

type Listener = (payload: unknown, note: PushNote) => unknown;

const channels: Channel[] = Object.values(table);
const requests = new Map(channels.flatMap((c) => (c.kind === 'request' ? [[c.name, c] as const] : [])));
/** Failures of these are no news: they report failures themselves. */
const UNLOGGED = new Set(['ide:report-renderer-error', 'ide:test-sentry', 'ide:test-backend-sentry']);

const calls = openCalls();
const listeners = new Map<string, Set<Listener>>();
const questions = new Map<string, (payload: never) => unknown>();
let connection: Connection | undefined;

/**
 * False in the page that the platform's own web server serves: there is no host, and a twin answers in its place
 * (`features/web`).
 */
export const hasDesktop = document.documentElement.dataset.host !== 'none';

/** False once the host has gone: nothing that needs it works any more. */
export const hostIsThere = signal(true);

/** True while the host says nothing at all: most likely it waits for a drive that has gone from the network. */
export const hostIsSilent = signal(false);
/** How long, in ms, an answer may take before somebody looks whether the host still hears. */
const LATE = 3000;
let isLooking = false;

async function lookForHost(): Promise<void> {
  if (isLooking) return;
  isLooking = true;
  const silence = setTimeout(() => (hostIsSilent.value = true), LATE);
  await desktopIDE.getBuildInfo().catch(() => undefined);
  clearTimeout(silence);
  hostIsSilent.value = false;
  isLooking = false;
}

/** Called once, before the first question. */
export function connectHost(host: Connection): void {
  connection = host;
  host.onText((text) => take(read(text)));
  host.onClosed(() => {
    hostIsThere.value = false;
    calls.failAll(new Error('Quorvia has stopped.'));
  });
}

/** What belongs to one channel, or to channels of one lane, reaches the host in its order. */
const post = (message: ToHost, channel = ''): void =>
  connection?.send(written(message), requests.get(channel)?.lane ?? (channel || undefined));

function take(message: ToPage): void {
  if (message.kind === 'answer') calls.answer(message.id, message.answer);
  else if (message.kind === 'unanswered') calls.fail(message.id, new Error(message.message));
  else if (message.kind === 'question') void reply(message.id, message.about, message.payload);
  else void dispatch(message);
}

let more: Promise<void> | undefined;
/** Parts of the page are still on their way: what the host says and asks meanwhile reaches them too. */
export function awaitMore(promise: Promise<unknown>): void {
  const loaded = () => {
    more = undefined;
  };
  more = promise.then(loaded, loaded);
}

async function dispatch(message: ToPage & { kind: 'push' }): Promise<void> {
  const told = new Set<Listener>();
  const tell = () =>
    [...(listeners.get(message.channel) ?? [])].map((listener) => {
      if (told.has(listener)) return undefined;
      told.add(listener);
      try {
        return listener(message.payload, message.note ?? {});
      } catch (error) {
        reportError(error);
        return undefined;
      }
    });
  const results = tell();
  if (more) {
    await more;
    results.push(...tell());
  }
  if (message.id === undefined) return;
  await Promise.allSettled(results);
  post({ kind: 'taken', id: message.id });
}

async function reply(id: number, about: string, payload: unknown): Promise<void> {
  let answer: unknown;
  try {
    if (!questions.has(about)) await more;
    answer = await questions.get(about)?.(payload as never);
  } finally {
    post({ kind: 'reply', id, reply: answer });
  }
}

/** Answers what the host asks the person at this window, for example with a dialog. */
export function onQuestion<P, A>(
  { name }: Question<P, A>,
  answer: (payload: P) => A | undefined | Promise<A | undefined>,
): void {
  questions.set(name, answer as (payload: never) => unknown);
}

/** Writes a line into the developer log of this window. */
function writeToDevLog(entry: DevLogEntry): void {
  post({ kind: 'send', channel: devLogEntry.name, payload: { ts: Date.now(), ...entry } });
}

/** Asks the host. Failures also go to the developer log; a channel off the table never leaves the page. */
export async function invoke(channel: string, payload?: unknown, signal?: AbortSignal): Promise<unknown> {
  if (!requests.has(channel)) {
    const message = channel
      ? 'This request is not on the list of what the page may ask.'
      : 'Empty IPC channel.';
    writeToDevLog({ category: 'ipc_blocked', channel, message });
    return { ok: false, message: 'Blocked IPC invoke channel.' };
  }
  let giveUp = () => {};
  const late = setTimeout(lookForHost, LATE);
  try {
    if (!hostIsThere.peek()) throw new Error('Quorvia has stopped.');
    signal?.throwIfAborted();
    const answer = await calls.ask((id) => {
      post({ kind: 'request', id, channel, payload }, channel);
      giveUp = () => {
        post({ kind: 'given up', id }, channel);
        calls.fail(id, signal?.reason);
      };
      signal?.addEventListener('abort', giveUp);
    });
    if (isRefusal(answer) && !UNLOGGED.has(channel)) {
      writeToDevLog({ category: 'ipc_invoke_error', channel, message: refusalText(channel, answer) });
    }
    return answer;
  } catch (error) {
    if (signal?.aborted) throw error;
    const message = (error instanceof Error && error.message) || String(error) || 'ipc invoke rejected';
    writeToDevLog({ category: 'ipc_invoke_rejected', channel, message });
    throw error;
  } finally {
    clearTimeout(late);
    signal?.removeEventListener('abort', giveUp);
  }
}

function isRefusal(answer: unknown): answer is Record<string, unknown> {
  return typeof answer === 'object' && answer !== null && (answer as { ok?: unknown }).ok === false;
}

function refusalText(channel: string, answer: Record<string, unknown>): string {
  const text = String(answer.message ?? '').trim() || 'IPC returned ok:false';
  if (channel !== 'ide:check-for-updates') return text;
  const addresses = [answer.manifestUrl, answer.feedUrl].filter(Boolean).join(' | ');
  return addresses ? `${text}\n${addresses}` : text;
}

function listen(channel: string, shape: Channel['shape'], listener: unknown): () => void {
  if (typeof listener !== 'function') return () => {};
  const call: Listener = (payload, note) => (listener as Listener)(shaped(shape, payload), note);
  const all = listeners.get(channel) ?? new Set();
  listeners.set(channel, all.add(call));
  return () => void all.delete(call);
}

function methodOf(channel: Channel) {
  const { name, shape } = channel;
  if (channel.kind === 'request') {
    return (payload?: unknown, signal?: AbortSignal) => invoke(name, shaped(shape, payload), signal);
  }
  if (channel.kind === 'push') return (listener: unknown) => listen(name, shape, listener);
  return (payload?: unknown) => post({ kind: 'send', channel: name, payload: shaped(shape, payload) }, name);
}

/** What the page can ask of the host. */
export const desktopIDE = Object.freeze(
  Object.fromEntries(Object.entries(table).map(([method, channel]) => [method, methodOf(channel)])),
) as unknown as DesktopIDE;
