/** The bridge's other end in a browser tab: it answers in the page itself what a host would answer. */
import type { Channel, PushChannel, PushNote } from '../../../bridge/channel.ts';
import { read, type ToHost, type ToPage, written } from '../../../bridge/messages.ts';
import { table } from '../../../bridge/table.ts';
import { chatChannels } from '../../chat/channels.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';
import { folder } from '../../workspace/page/folder.ts';
import { createLines } from './agent.ts';
import { CHATS } from './kept.ts';
import { NOT_AVAILABLE, wordsWith } from './words.ts';

type AnyWord = (payload: unknown, signal: AbortSignal) => object | Promise<object> | undefined;

/** Gives back what takes the page's messages. */
export function createTwin(send: (text: string) => void): (text: string) => void {
  const post = (message: ToPage) => send(written(message));
  const tell = <P>({ name }: PushChannel<P>, payload: P, note?: PushNote) =>
    post({ kind: 'push', channel: name, payload, ...(note && { note }) });

  // The words go by method name, but messages carry the channel's name; the table translates one
  // into the other. A word without an entry in the table would throw here.
  const words = new Map<string, AnyWord>(
    Object.entries(wordsWith(createLines(tell))).map(([method, word]) => [
      (table as Record<string, Channel>)[method]!.name,
      word as AnyWord,
    ]),
  );
  const asked = new Map<number, AbortController>();

  async function answer({ id, channel, payload }: ToHost & { kind: 'request' }): Promise<void> {
    const word = words.get(channel);
    const control = new AbortController();
    // Entered before the word runs, so that a 'given up' that comes during the wait finds its
    // request.
    asked.set(id, control);
    let answer: object;
    try {
      // The word's own fields come last: one that returns `ok: false` turns the answer into a
      // refusal, and one that returns nothing is answered with a bare `ok: true`.
      answer = word
        ? { ok: true, ...(await word(payload, control.signal)) }
        : { ok: false, message: NOT_AVAILABLE };
    } catch (error) {
      answer = { ok: false, message: sanitizeUserFacingMessage((error as Error).message) };
    }
    asked.delete(id);
    // A page that gave up gets no answer, even if the word ignored its signal and ran to the end.
    if (!control.signal.aborted) post({ kind: 'answer', id, answer });
  }

  // Browsers fire this only in the other tabs of the same origin, so a tab does not hear of its
  // own writing.
  addEventListener('storage', ({ key }) => {
    if (key === CHATS) tell(chatChannels.onChatTabsChanged, { folderPath: folder.peek() });
  });

  return (text) => {
    const message = read<ToHost>(text);
    if (message.kind === 'request') void answer(message);
    else if (message.kind === 'given up') asked.get(message.id)?.abort();
    else if (message.kind === 'send') {
      // Nobody waits for a send: a channel without a word is dropped silently, and the signal here
      // never fires.
      void words.get(message.channel)?.(message.payload, new AbortController().signal);
    }
  };
}
