/** The end of what went over the serial line, in the pieces in which it came: the agent reads it. */
import { asksForSecret, SECRET_MARK } from '../../secrets/texts.ts';
import { DEFAULT_BAUD_RATE, type IotLogSnapshot } from '../channels.ts';

const IOT_LOG_BUFFER_MAX_LINES = 200;
const IOT_LOG_BUFFER_MAX_CHARS = 50_000;
/** So short an answer stands in many other words. */
const SHORTEST_SECRET = 4;

export function createLog() {
  let pieces: string[] = [];
  let length = 0;
  /** Of all pieces ever, those that have fallen off included. */
  let count = 0;
  const piecesSince = (mark: number) => pieces.slice(Math.max(0, pieces.length - (count - mark)));
  let about = { connected: false, path: '', baudRate: DEFAULT_BAUD_RATE, updatedAt: 0 };

  /** The end of the log when somebody answered last. */
  let answered = 0;
  /** Answers to a device that has asked for a password, for example. It may repeat them. */
  const secrets: string[] = [];
  const textOf = (some: readonly string[]) =>
    secrets.reduce((text, secret) => text.replaceAll(secret, SECRET_MARK), some.join(''));

  function append(text: string): void {
    if (!text) return;
    const piece = text.slice(-IOT_LOG_BUFFER_MAX_CHARS);
    about.updatedAt = Date.now();
    pieces.push(piece);
    length += piece.length;
    count++;
    while (pieces.length > IOT_LOG_BUFFER_MAX_LINES || length > IOT_LOG_BUFFER_MAX_CHARS) {
      length -= pieces.shift()!.length;
    }
  }

  return {
    append,
    /** Told before it goes over the line. */
    answer(text: string): void {
      const isSecret = asksForSecret(piecesSince(answered).join(''));
      if (isSecret && text.length >= SHORTEST_SECRET) secrets.push(text);
      answered = count;
    },
    begin(path: string, baudRate: number): void {
      pieces = [];
      length = 0;
      about = { connected: true, path, baudRate, updatedAt: Date.now() };
      append(`[connected] ${path} @ ${baudRate}\n`);
    },
    clear(): void {
      pieces = [];
      length = 0;
    },
    /** What was said stays; without a reason nothing is added. */
    end(reason: string): void {
      if (!about.connected) return;
      about.connected = false;
      if (reason) append(`\n[${reason}]\n`);
    },
    /** The present end; `since` gives what was added after it and is still there. */
    mark: (): number => count,
    since: (mark: number): string => textOf(piecesSince(mark)),
    snapshot: (): Omit<IotLogSnapshot, 'simulated'> => ({
      ...about,
      text: textOf(pieces),
      lineCount: pieces.length,
    }),
  };
}
