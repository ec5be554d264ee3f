/** The servers that the agent has left running, each with an output of its own. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import type { ServerNews } from '../channels.ts';
import { openPlace } from './place.ts';

const open = (place: number) =>
  openPlace({
    kind: 'Server',
    nameOf: (command) => command,
    start: () => desktopIDE.serverStart({ place }),
    stop: () => desktopIDE.serverStop({ place }),
    write: (text) => desktopIDE.serverInput({ place, text }),
    resize: (size) => desktopIDE.serverResize({ place, ...size }),
  });

/**
 * Nothing is ever taken out, so a later server with the same number goes on in the place of the
 * earlier one.
 */
const places = new Map<number, ReturnType<typeof open>>();

export function hearOfServer(news: ServerNews): unknown {
  const at = places.get(news.place) ?? open(news.place);
  places.set(news.place, at);
  // These checks don't exclude each other: news with a command and a text marks the place as
  // running before the text is shown.
  if ('command' in news) at.showRunning(news.command);
  if ('end' in news) at.end(news.end);
  if ('outdated' in news) at.outdate(news.outdated);
  return 'text' in news && at.show(news.text);
}
