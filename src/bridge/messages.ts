/**
 * The few forms of message that the two ends of the bridge exchange, as JSON. A long text stands behind it, as it is:
 * files and a terminal's output come by the megabyte.
 */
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

const LONG_TEXT = 4096;
/** How deep in a message a long text may lie: an answer holds drafts, by path, with their text. */
const DEEPEST = 4;

type Fields = Readonly<Record<string, unknown>>;

export function written(message: ToHost | ToPage): string {
  const at = placeOfLongText(message as Fields, DEEPEST);
  if (!at) return JSON.stringify(message);
  const { rest, text } = takeOut(message as Fields, at);
  return `${JSON.stringify({ ...rest, at })}\n${text}`;
}

export function read<M extends ToHost | ToPage>(written: string): M {
  // JSON itself holds no line break.
  const end = written.indexOf('\n');
  if (end < 0) return JSON.parse(written);
  const { at, ...message } = JSON.parse(written.slice(0, end));
  const holder = at.slice(0, -1).reduce((fields: Fields, name: string) => fields[name], message);
  holder[at.at(-1)] = written.slice(end + 1);
  return message;
}

/** The names that lead to the first long text; it must survive the way without JSON's escapes. */
function placeOfLongText(fields: Fields, depth: number): string[] | undefined {
  for (const [name, value] of Object.entries(fields)) {
    if (typeof value === 'string' && value.length > LONG_TEXT && value.isWellFormed()) return [name];
    if (typeof value !== 'object' || !value || Array.isArray(value) || depth === 1) continue;
    const below = placeOfLongText(value as Fields, depth - 1);
    if (below) return [name, ...below];
  }
  return undefined;
}

function takeOut(fields: Fields, [name = '', ...below]: readonly string[]): { rest: Fields; text: string } {
  if (!below.length) return { rest: { ...fields, [name]: '' }, text: fields[name] as string };
  const { rest, text } = takeOut(fields[name] as Fields, below);
  return { rest: { ...fields, [name]: rest }, text };
}
