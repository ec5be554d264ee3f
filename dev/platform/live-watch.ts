/**
 * Stands in for the live service that watches a camera: set `KUV_IDE_LIVE_WATCH_URL` to its `url`. Without a script it
 * calls each scene compliant, every third frame.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';

interface Frame {
  readonly realtimeInput?: { readonly mediaChunks: readonly { mimeType: string; data: string }[] };
  readonly setup?: { readonly model: string; readonly systemInstruction: object };
}

type Answerer = (message: Frame, say: (message: object) => void, socket: WebSocket) => void;

export interface LiveWatch {
  readonly url: string;
  /** Each connection so far: the key that it came with, and what it has sent. */
  readonly sessions: readonly { readonly key: string | null; readonly messages: Frame[]; isOpen: boolean }[];
  /** Takes the place of what it does by itself, for connections to come; undefined gives that back. */
  onMessage(answer: Answerer | undefined): void;
  close(): Promise<void>;
}

export async function startLiveWatch(): Promise<LiveWatch> {
  const sessions: LiveWatch['sessions'][number][] = [];
  let answer: Answerer | undefined;
  const server = createServer();
  const sockets = new WebSocketServer({ server });
  sockets.on('connection', (socket, request) => {
    const key = new URL(request.url ?? '/', 'http://localhost').searchParams.get('key');
    const session = { key, messages: [] as Frame[], isOpen: true };
    sessions.push(session);
    const say = (message: object) => socket.send(JSON.stringify(message));
    const own = answer ?? answerByItself();
    socket.on('close', () => (session.isOpen = false));
    socket.on('message', (data) => {
      const message = JSON.parse(String(data)) as Frame;
      session.messages.push(message);
      own(message, say, socket);
    });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}/live`,
    sessions,
    onMessage: (next) => void (answer = next),
    async close() {
      for (const socket of sockets.clients) socket.terminate();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

/** A turn comes in pieces, and ends with a message of its own. */
function answerByItself(): Answerer {
  let frames = 0;
  return (message, say) => {
    if (message.setup) return say({ setupComplete: {} });
    if (++frames % 3) return;
    for (const text of ['The scene is clear, ', 'status: compliant.']) {
      say({ serverContent: { modelTurn: { parts: [{ text }] } } });
    }
    say({ serverContent: { turnComplete: true } });
  };
}
