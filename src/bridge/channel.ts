/**
 * How a feature says what the page may ask of the host and what the host may tell the page.
 *
 * Each feature lists its channels in its `channels.ts`, one line a channel, under the name of the page's
 * method; `table.ts` joins the lists. The types of both ends follow from the line, so a payload that does
 * not fit does not compile.
 */

/** The answer of every request: `ok`, else a `message` for the user. */
export type Answer<A> =
  ({ ok: true; message?: string } & A) | ({ ok: false; message: string; error?: string } & Partial<A>);

/**
 * What the page's end does to an argument: drop it, pass it unchanged, or pass an empty object in place of
 * a missing one.
 */
export type Shape = 'nothing' | 'as is' | 'or empty';

declare const payload: unique symbol;
declare const answer: unique symbol;

/** The page asks, the host answers. */
export interface RequestChannel<P, A> {
  readonly kind: 'request';
  readonly name: string;
  readonly shape: Shape;
  /** Requests of one lane reach the host in the order in which they were made; else each channel has its own. */
  readonly lane?: string | undefined;
  readonly [payload]?: P;
  readonly [answer]?: A;
}

/** The page tells the host something and expects no answer. */
export interface SendChannel<P> {
  readonly kind: 'send';
  readonly name: string;
  readonly shape: Shape;
  readonly [payload]?: P;
}

/** The host tells a window something. */
export interface PushChannel<P> {
  readonly kind: 'push';
  readonly name: string;
  readonly shape: Shape;
  readonly [payload]?: P;
}

/** The host asks the page of a window, mostly for the person's word. Its features name these themselves. */
export interface Question<P, A> {
  readonly name: string;
  readonly [payload]?: P;
  readonly [answer]?: A;
}

// biome-ignore lint/suspicious/noExplicitAny: a table holds channels of every payload
export type Channel = RequestChannel<any, any> | SendChannel<any> | PushChannel<any>;

export const request = <P = void, A = object>(
  name: string,
  shape: Shape = 'nothing',
  { lane }: { readonly lane?: string } = {},
): RequestChannel<P, A> => ({
  kind: 'request',
  name,
  shape,
  lane,
});

export const send = <P = void>(name: string, shape: Shape = 'nothing'): SendChannel<P> => ({
  kind: 'send',
  name,
  shape,
});

export const push = <P = void>(name: string, shape: Shape = 'nothing'): PushChannel<P> => ({
  kind: 'push',
  name,
  shape,
});

export const question = <P = void, A = void>(name: string): Question<P, A> => ({ name });

/**
 * The page's method for a channel. A listener may return a promise: the host can wait for it. A request that
 * `signal` calls off fails with its reason, and the host hears that nobody waits.
 */
export type Method<C> =
  C extends RequestChannel<infer P, infer A>
    ? (payload: P, signal?: AbortSignal) => Promise<Answer<A>>
    : C extends SendChannel<infer P>
      ? (payload: P) => void
      : C extends PushChannel<infer P>
        ? (listener: (payload: P, note: PushNote) => unknown) => () => void
        : never;

/** What travels beside a push and is no part of its payload. */
export interface PushNote {
  /** Number of the agent run that the push belongs to. */
  readonly run?: number;
}

/** Puts an argument into the form that the channel's host side expects. */
export function shaped(shape: Shape, value: unknown): unknown {
  if (shape === 'nothing') return undefined;
  return shape === 'or empty' ? value || {} : value;
}
