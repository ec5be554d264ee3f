/** Connects this page to its host, before anything else of the page runs. */
import type { Connection } from '../connection.ts';
import { connectHost, desktopIDE } from './bridge.ts';

connectHost(openSocket(`ws://${location.host}/bridge${location.search}`));
Object.defineProperty(window, 'desktopIDE', { value: desktopIDE, enumerable: true });

function openSocket(address: string): Connection {
  const socket = new WebSocket(address);
  const unsent: string[] = [];
  socket.addEventListener('open', () => {
    for (const text of unsent.splice(0)) socket.send(text);
  });
  return {
    send(text) {
      if (socket.readyState === WebSocket.CONNECTING) unsent.push(text);
      else if (socket.readyState === WebSocket.OPEN) socket.send(text);
    },
    onText: (take) => socket.addEventListener('message', (event) => take(event.data)),
    onClosed: (run) => socket.addEventListener('close', run),
  };
}
