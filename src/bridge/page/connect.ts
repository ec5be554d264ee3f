/** Connects this page to its host, before anything else of the page runs. */
import type { Connection } from '../connection.ts';
import { inPieces } from '../pieces.ts';
import { connectHost, desktopIDE, hasDesktop } from './bridge.ts';

const KEY = 'kuv_ide_workbench_key';

if (hasDesktop) connectHost(openSocket());
Object.defineProperty(window, 'desktopIDE', { value: desktopIDE, enumerable: true });

/** Comes with the page when its address is opened for the first time; then it is kept, for reloads and further tabs. */
function workbenchKey(): string {
  const given = document.querySelector<HTMLMetaElement>('meta[name="workbench-key"]')?.content ?? '';
  if (given) history.replaceState(null, '', `/${location.search}`);
  try {
    if (!given) return localStorage.getItem(KEY) ?? '';
    localStorage.setItem(KEY, given);
  } catch {
    // Storage is switched off: the page works until it is loaded again.
  }
  return given;
}

function openSocket(): Connection {
  const key = workbenchKey();
  const socket = new WebSocket(`ws://${location.host}/bridge${location.search}`, key || []);
  const unsent: string[] = [];
  const sendFrame = (frame: string) => {
    if (socket.readyState === WebSocket.CONNECTING) unsent.push(frame);
    else if (socket.readyState === WebSocket.OPEN) socket.send(frame);
  };
  const fetchFrom = async (path: string): Promise<string> => {
    try {
      return await (await fetch(path)).text();
    } catch (failure) {
      if (socket.readyState !== WebSocket.OPEN) throw failure;
      // The engine breaks it off when the machine comes into another network.
      await new Promise((resolve) => setTimeout(resolve, 100));
      return fetchFrom(path);
    }
  };
  const { hear, ...ends } = inPieces(sendFrame, { fetchFrom });
  let hasOpened = false;
  socket.addEventListener('open', () => {
    hasOpened = true;
    for (const frame of unsent.splice(0)) socket.send(frame);
  });
  socket.addEventListener('message', (event) => hear(event.data));
  socket.addEventListener('close', () => {
    // The server says there what this address is.
    if (!hasOpened) location.replace('/open/');
  });
  return { ...ends, onClosed: (run) => socket.addEventListener('close', run) };
}
