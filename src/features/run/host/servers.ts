/** The servers that the agent has left running, each in a place of its own, where the person sees it and can stop it. */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { AgentServers } from '../../agent/host/services.ts';
import { runChannels, type ServerPlace } from '../channels.ts';
import { type Launch, openSlot, type Slot } from './slot.ts';

interface ServersHost {
  readonly bridge: Bridge;
  launchOf(command: string): Promise<Launch>;
  fileIn(command: string): string | undefined;
}

interface Place extends ServerPlace {
  readonly slot: Slot;
  /** Of the server that was last there, also where the person has started it anew. */
  command: string;
}

export function keepServers({ bridge, launchOf, fileIn }: ServersHost): Omit<AgentServers, 'environment'> {
  const { handle, listen, push, deliver } = bridge;
  const news = runChannels.onServerNews;
  const places: Place[] = [];

  function open(): Place {
    const place = places.length;
    const slot = openSlot({
      tellData: (window, text) => deliver(window, news, { place, text }),
      tellExit: (window, end) => push(window, news, { place, end }),
      tellOutdated: (window, outdated) => push(window, news, { place, outdated }),
      taken: 'The server already runs',
      empty: 'The server has ended',
    });
    const opened = { place, slot, command: '' };
    places.push(opened);
    return opened;
  }

  function at({ place }: ServerPlace): Place {
    const found = places[place];
    if (!found) throw new Refusal('There is no such server');
    return found;
  }

  handle(runChannels.serverStart, (request, window) => {
    const { slot, command } = at(request);
    return slot.start(window, () => launchOf(command));
  });
  handle(runChannels.serverStop, (request, by) => at(request).slot.stop(by));
  listen(runChannels.serverInput, ({ text, ...request }, from) => at(request).slot.write(from, text));
  listen(runChannels.serverResize, ({ place, ...size }, from) => at({ place }).slot.resize(from, size));

  return {
    take(window, command, program, said, calculates) {
      const free = places.find(({ slot }) => slot.isFree()) ?? open();
      // The same line again ends a server, but no work of hours.
      free.command = calculates ? '' : command;
      push(window, news, { place: free.place, command });
      const say = free.slot.take(window, program, fileIn(command));
      void say(said);
      return say;
    },
    async end(command) {
      for (const { slot } of places.filter((place) => place.command === command)) {
        if (!slot.isFree()) slot.stop();
        await slot.ended();
      }
    },
  };
}
