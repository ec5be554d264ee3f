/**
 * The host's end of the bridge. Features register what they answer with `handle` and `listen`, and tell
 * windows things with `push`; the types come from the channel's line in the feature's `channels.ts`.
 */
import { openCalls } from '../../calls.ts';
import { sanitizeUserFacingMessage } from '../../features/messages/messages.ts';
import { openNews } from '../../news.ts';
import type { Answer, PushChannel, PushNote, Question, RequestChannel, SendChannel } from '../channel.ts';
import type { Connection } from '../connection.ts';
import { read, type ToHost, type ToPage, written } from '../messages.ts';

/** One loaded workbench page. A reload ends it and opens another. */
export interface PageWindow {
  /** The desktop window that shows the page; absent for a page in an ordinary browser. */
  readonly desktopWindow: string | undefined;
  readonly isOpen: boolean;
  /** Runs when the page goes, at once when it has gone: what was started for it ends there. */
  onClosed(end: () => void): void;
}

/** A refusal that the user is meant to read as it stands, with fields that go beside it. */
export class Refusal extends Error {
  readonly fields: object;
  constructor(message: string, fields: object = {}) {
    super(message);
    this.fields = fields;
  }
}

/** `signal` fires when nobody waits for the answer any more: what it costs to find can end. */
type Handler<P, A> = (payload: P, from: PageWindow, signal: AbortSignal) => Promise<Given<A>> | Given<A>;
/** What a handler gives back: the answer's fields (`ok` is added), or a whole answer. */
type Given<A> = A | Answer<A>;

export interface Bridge {
  /**
   * Answers a request. A `Refusal` that the handler throws reaches the user as it stands; any other failure
   * becomes a sentence fit for the user, `failure` when it has none of its own.
   */
  handle<P, A extends object>(channel: RequestChannel<P, A>, handler: Handler<P, A>, failure?: string): void;
  /** Takes what the page sends without expecting an answer; a failure is reported and goes no further. */
  listen<P>(channel: SendChannel<P>, handler: (payload: P, from: PageWindow) => void): void;
  /** Tells one window; dropped when its page has gone. */
  push<P>(to: PageWindow | undefined, channel: PushChannel<P>, payload: P, note?: PushNote): void;
  /** Like `push`; resolves once the page's listeners are done with it, or the page has gone. */
  deliver<P>(to: PageWindow, channel: PushChannel<P>, payload: P): Promise<void>;
  pushToAll<P>(channel: PushChannel<P>, payload: P): void;
  /** Asks the person at a window, for example with a dialog; undefined when the page goes or has no answer. */
  ask<P, A>(window: PageWindow, about: Question<P, A>, payload: P): Promise<A | undefined>;
  /** Some features are still on their way: what is asked of them waits until then. */
  awaitMore(more: Promise<unknown>): void;
  /** Open windows, the newest last. */
  windows(): readonly PageWindow[];
  newest(): PageWindow | undefined;
  /** Runs for each window, also for those that are open already. */
  onOpened(run: (window: PageWindow) => void): void;
  /** Takes a page in; `desktopWindow` is the name of the window that shows it, if it has one. */
  connect(page: Connection, desktopWindow?: string): void;
}

export function openBridge(onFailure: (error: unknown, scope: string) => void): Bridge {
  const requests = new Map<string, { answer: Handler<unknown, object>; failure: string | undefined }>();
  const sends = new Map<string, (payload: unknown, from: PageWindow) => void>();
  const open = new Set<ConnectedPage>();
  const opened = openNews<[PageWindow]>();
  let more: Promise<unknown> | undefined;

  function take(page: ConnectedPage, message: ToHost): void {
    if (message.kind === 'request') void answer(page, message.id, message.channel, message.payload);
    else if (message.kind === 'taken') page.calls.answer(message.id, undefined);
    else if (message.kind === 'reply') page.calls.answer(message.id, message.reply);
    else if (message.kind === 'given up') page.asked.get(message.id)?.abort();
    else if (more && !sends.has(message.channel)) void more.then(() => hear(page, message));
    else hear(page, message);
  }

  function hear(page: ConnectedPage, { channel, payload }: Extract<ToHost, { kind: 'send' }>): void {
    try {
      sends.get(channel)?.(payload, page);
    } catch (error) {
      onFailure(error, channel);
    }
  }

  async function answer(page: ConnectedPage, id: number, channel: string, payload: unknown): Promise<void> {
    if (!requests.has(channel)) await more;
    const handler = requests.get(channel);
    if (!handler)
      return page.send({ kind: 'unanswered', id, message: `No handler registered for '${channel}'` });
    const asked = new AbortController();
    const { signal } = asked;
    const reply = (answer: object) => signal.aborted || page.send({ kind: 'answer', id, answer });
    page.asked.set(id, asked);
    try {
      reply({ ok: true, ...(await handler.answer(payload, page, signal)) });
    } catch (error) {
      if (!(error instanceof Refusal) && !signal.aborted) onFailure(error, channel);
      reply(refusal(error, handler.failure));
    }
    page.asked.delete(id);
  }

  return {
    handle: (channel, handler, failure) =>
      void requests.set(channel.name, { answer: handler as Handler<unknown, object>, failure }),
    listen: (channel, handler) =>
      void sends.set(channel.name, handler as (payload: unknown, from: PageWindow) => void),
    push(to, channel, payload, note) {
      const message = { kind: 'push', channel: channel.name, payload, ...(note && { note }) } as const;
      (to as ConnectedPage | undefined)?.send(message);
    },
    async deliver(to, channel, payload) {
      await (to as ConnectedPage).request((id) => ({ kind: 'push', channel: channel.name, payload, id }));
    },
    pushToAll(channel, payload) {
      for (const page of open) page.send({ kind: 'push', channel: channel.name, payload });
    },
    ask: async <A>(window: PageWindow, { name: about }: { name: string }, payload: unknown) =>
      (await (window as ConnectedPage).request((id) => ({ kind: 'question', id, about, payload }))) as A,
    awaitMore(promise) {
      const loaded = () => {
        more = undefined;
      };
      more = promise.then(loaded, (error) => {
        loaded();
        onFailure(error, 'start');
      });
    },
    windows: () => [...open],
    newest: () => [...open].at(-1),
    onOpened(run) {
      opened.on(run);
      for (const page of open) run(page);
    },
    connect(connection, desktopWindow) {
      const page = new ConnectedPage(desktopWindow, connection);
      open.add(page);
      connection.onText((text) => take(page, read(text)));
      connection.onClosed(() => {
        open.delete(page);
        page.end();
      });
      opened.tell(page);
    },
  };
}

function refusal(error: unknown, fallback: string | undefined): object {
  if (error instanceof Refusal) return { ...error.fields, ok: false, message: error.message };
  const text = error instanceof Error ? error.message : String(error ?? '');
  return { ok: false, message: sanitizeUserFacingMessage(text, fallback ? { fallback } : {}) };
}

class ConnectedPage implements PageWindow {
  readonly desktopWindow: string | undefined;
  /** What it waits to hear, by the number of the question. */
  readonly asked = new Map<number, AbortController>();
  /** What it is asked itself. */
  readonly calls = openCalls();
  readonly #connection: Connection;
  readonly #ends: (() => void)[] = [];
  isOpen = true;

  constructor(desktopWindow: string | undefined, connection: Connection) {
    this.desktopWindow = desktopWindow;
    this.#connection = connection;
  }

  send(message: ToPage): void {
    // An answer may pass another; what the page is told stays in order.
    const lane = message.kind === 'push' ? message.kind : undefined;
    if (this.isOpen) this.#connection.send(written(message), lane);
  }

  /** Sends a message that the page answers; undefined once it has gone. */
  async request(message: (id: number) => ToPage): Promise<unknown> {
    if (!this.isOpen) return undefined;
    return this.calls.ask((id) => this.send(message(id))).catch(() => undefined);
  }

  onClosed(end: () => void): void {
    if (this.isOpen) this.#ends.push(end);
    else end();
  }

  end(): void {
    this.isOpen = false;
    this.calls.failAll('The page has gone.');
    for (const asked of this.asked.values()) asked.abort();
    for (const end of this.#ends.splice(0)) end();
  }
}
