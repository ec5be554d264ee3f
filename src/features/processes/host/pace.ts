/** Output at the pace of whoever takes it: put together while they are busy, and held back when they are far behind. */

export type Stream = 'stdout' | 'stderr';

/** Takes a piece; a promise resolves once it is done with, and only then counts as taken. */
export type TakeOutput = (text: string, stream: Stream) => unknown;

/** So much output on its way, in characters, lets a program wait. */
const MOST_UNCONFIRMED = 1024 * 1024;
/** The browser takes a message of more than 64 kB in parts, which costs the page far more. */
const PIECE = 46 * 1024;

export function paceOutput(take: TakeOutput, source: { pause(): void; resume(): void }) {
  let waiting: { text: string; readonly stream: Stream }[] = [];
  let length = 0;
  let unconfirmed = 0;

  function flush(): void {
    const pieces = waiting;
    waiting = [];
    length = 0;
    for (const { text, stream } of pieces) {
      const taken = take(text, stream);
      if (!(taken instanceof Promise)) continue;
      unconfirmed += text.length;
      const settle = () => {
        unconfirmed -= text.length;
        relay();
      };
      taken.then(settle, settle);
    }
  }

  function relay(): void {
    // The first piece goes at once; what follows closely is put together, which shows far sooner.
    const hasRoom = unconfirmed + length <= MOST_UNCONFIRMED;
    if (length > 0 && (unconfirmed === 0 || (hasRoom && length >= PIECE))) flush();
    if (length < PIECE) source.resume();
    else source.pause();
  }

  return {
    flush,
    push(text: string, stream: Stream): void {
      const last = waiting.at(-1);
      if (last?.stream === stream) last.text += text;
      else waiting.push({ text, stream });
      length += text.length;
      relay();
    },
  };
}
