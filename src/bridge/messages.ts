/** The few forms of message that the two ends of the bridge exchange, as JSON. */
import type { PushNote } from './channel.ts';

export type ToHost =
  | { readonly kind: 'request'; readonly id: number; readonly channel: string; readonly payload?: unknown }
  /** Nobody waits for the answer to a request any more. */
  | { readonly kind: 'given up'; readonly id: number }
  | { readonly kind: 'send'; readonly channel: string; readonly payload?: unknown }
  /** The page has dealt with a push that the host waits for. */
  | { readonly kind: 'taken'; readonly id: number }
  /** What a question of the host's came to. */
  | { readonly kind: 'reply'; readonly id: number; readonly reply?: unknown };

export type ToPage =
  | { readonly kind: 'answer'; readonly id: number; readonly answer: unknown }
  /** No handler answered: the caller's promise fails. */
  | { readonly kind: 'unanswered'; readonly id: number; readonly message: string }
  | {
      readonly kind: 'push';
      readonly channel: string;
      readonly payload?: unknown;
      readonly note?: PushNote;
      /** Present when the host waits until the page's listeners are done. */
      readonly id?: number;
    }
  /** The host needs something of the person at this window: a file, a yes or no, leave to close. */
  | { readonly kind: 'question'; readonly id: number; readonly about: string; readonly payload?: unknown };
