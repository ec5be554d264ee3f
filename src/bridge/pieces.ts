/**
 * Long messages travel over a socket in pieces, so that short ones pass them on the way. The other end confirms each
 * piece: no more are under way than the socket swallows at once. Of very long ones the host only says where they are: a page
 * fetches them several times as fast as its engine takes as much from a socket.
 *
 * The first character of a frame says what it is; a whole message is JSON and begins with a brace.
 */
import type { Connection } from './connection.ts';

const MORE = '+';
const LAST = '=';
const CONFIRMED = '-';
/** The path of a message follows; alone it says that the other end has that. */
const OFFERED = '@';

/** In characters. A message up to this length goes as it is. */
const PIECE = 256 * 1024;
const MOST_UNDER_WAY = 4;
const VERY_LONG = 16 * PIECE;

interface Pieces extends Omit<Connection, 'onClosed'> {
  /** Takes a frame that the other end has sent. */
  hear(frame: string): void;
}

interface Ways {
  /** Gives back the path at which the other end gets this message; the one before is gone. */
  readonly offer?: (message: string) => string;
  readonly fetchFrom?: (path: string) => Promise<string>;
}

export function inPieces(sendFrame: (frame: string) => void, { offer, fetchFrom }: Ways = {}): Pieces {
  let take = (_: string) => {};
  const waiting: { readonly message: string; readonly lane: string | undefined }[] = [];
  /** How much of the first one has gone. */
  let sent = 0;
  let underWay = 0;
  /** The first one waits until it was fetched, and with it those that must not pass it. */
  let isOffered = false;
  let arrived: string[] = [];

  const goOn = () => {
    for (let next = waiting[0]; next && !isOffered && underWay < MOST_UNDER_WAY; next = waiting[0]) {
      const { message } = next;
      if (offer && message.length > VERY_LONG) {
        isOffered = true;
        return sendFrame(OFFERED + offer(message));
      }
      const end = pieceEnd(message, sent);
      const isLast = end === message.length;
      if (sent === 0 && isLast) sendFrame(message);
      else {
        sendFrame((isLast ? LAST : MORE) + message.slice(sent, end));
        underWay++;
      }
      sent = isLast ? 0 : end;
      if (isLast) waiting.shift();
    }
  };

  return {
    send(message, lane) {
      const mustWait = message.length > PIECE || (lane && waiting.some((before) => before.lane === lane));
      if (!mustWait) return sendFrame(message);
      waiting.push({ message, lane });
      goOn();
    },
    onText(run) {
      take = run;
    },
    hear(frame) {
      const kind = frame[0];
      if (kind === CONFIRMED) {
        underWay--;
        return goOn();
      }
      if (frame === OFFERED) {
        isOffered = false;
        offer!('');
        waiting.shift();
        return goOn();
      }
      if (kind === OFFERED && fetchFrom) {
        const taken = () => sendFrame(OFFERED);
        return void fetchFrom(frame.slice(1)).then(take).finally(taken);
      }
      if (kind !== MORE && kind !== LAST) return take(frame);
      sendFrame(CONFIRMED);
      arrived.push(frame.slice(1));
      if (kind === MORE) return;
      const message = arrived.join('');
      arrived = [];
      take(message);
    },
  };
}

/** Each can be sent by itself. */
export function* piecesOf(message: string): Generator<string> {
  for (let start = 0, end = 0; start < message.length; start = end) {
    end = pieceEnd(message, start);
    yield message.slice(start, end);
  }
}

/** Never between the halves of one character: a socket would replace both. */
function pieceEnd(message: string, start: number): number {
  const end = start + PIECE;
  if (end >= message.length) return message.length;
  const code = message.charCodeAt(end - 1);
  return code >= 0xd800 && code <= 0xdbff ? end - 1 : end;
}
