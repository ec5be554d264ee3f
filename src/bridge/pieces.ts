/**
 * Long messages travel over a socket in pieces, so that short ones pass them on the way. The other end confirms each
 * piece: no more are under way than the socket swallows at once.
 *
 * The first character of a frame says what it is; a whole message is JSON and begins with a brace.
 */
import type { Connection } from './connection.ts';

const MORE = '+';
const LAST = '=';
const CONFIRMED = '-';

/** In characters. A message up to this length goes as it is. */
const PIECE = 256 * 1024;
const MOST_UNDER_WAY = 4;

interface Pieces extends Omit<Connection, 'onClosed'> {
  /** Takes a frame that the other end has sent. */
  hear(frame: string): void;
}

export function inPieces(sendFrame: (frame: string) => void): Pieces {
  let take = (_: string) => {};
  const waiting: { readonly message: string; readonly lane: string | undefined }[] = [];
  /** How much of the first one has gone. */
  let sent = 0;
  let underWay = 0;
  let arrived: string[] = [];

  const goOn = () => {
    for (let next = waiting[0]; next && underWay < MOST_UNDER_WAY; next = waiting[0]) {
      const { message } = next;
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

/** Never between the halves of one character: a socket would replace both. */
function pieceEnd(message: string, start: number): number {
  const end = start + PIECE;
  if (end >= message.length) return message.length;
  const code = message.charCodeAt(end - 1);
  return code >= 0xd800 && code <= 0xdbff ? end - 1 : end;
}
