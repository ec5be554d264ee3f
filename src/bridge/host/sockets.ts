/** Lets the workbench's pages reach the bridge over WebSockets. */
import type { WebSocket } from 'ws';
import type { Connection } from '../connection.ts';
import { inPieces } from '../pieces.ts';
import type { Bridge } from './bridge.ts';
import type { PageServer } from './server.ts';

export function acceptPages(server: PageServer, bridge: Bridge): void {
  // Loads while the first window opens.
  const sockets = import('ws').then(
    ({ WebSocketServer }) => new WebSocketServer({ noServer: true, perMessageDeflate: false }),
  );
  server.onSocket(async (request, socket, head) => {
    // A missing and an empty `window` both end as undefined: a page without a desktop window.
    const name = new URLSearchParams(request.url?.split('?')[1]).get('window');
    (await sockets).handleUpgrade(request, socket, head, (opened) =>
      bridge.connect(connectionOf(opened, server), name || undefined),
    );
  });
}

function connectionOf(socket: WebSocket, server: PageServer): Connection {
  // The shelf lives as long as its socket, so a text still on it goes when the socket closes.
  const { offer, close } = server.openShelf();
  const { hear, ...ends } = inPieces((frame) => socket.send(frame), { offer });
  socket.on('close', close);
  // An `error` without a listener would be thrown and could end the process; terminating leads to
  // `close`, which clears the shelf and ends the page.
  socket.on('error', () => socket.terminate());
  socket.on('message', (data) => hear(String(data)));
  return { ...ends, onClosed: (run) => void socket.on('close', run) };
}
