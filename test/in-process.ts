/**
 * The application inside the test's own process: the real host over a home folder of its own, and real page modules
 * that talk to it over the real bridge. No browser, no socket, nothing to build.
 *
 *     const host = await openHost({ files: { 'w/a.txt': 'one' } });
 *     const { documents } = await host.openWindow(async () => ({
 *       documents: await import('../src/features/editor/page/documents.ts'),
 *     }));
 *     await documents.openFileByPath(join(host.home.folder, 'w/a.txt'));
 *
 * Every window and every host gets modules of its own, as if the program had been loaded afresh: what belongs to a
 * window is imported inside `openWindow` and nowhere else. The windows share one `document` and its storage.
 */
import { Window } from 'happy-dom';
import { afterAll, vi } from 'vitest';
import { populateGlobal } from 'vitest/runtime';
import type { Connection } from '../src/bridge/connection.ts';
import type { Bridge } from '../src/bridge/host/bridge.ts';
import type { PageServer } from '../src/bridge/host/server.ts';
import { read, type ToHost } from '../src/bridge/messages.ts';
import type { DesktopIDE } from '../src/bridge/table.ts';
import { type Home, makeHome } from './home.ts';

export interface HostOptions {
  /** Files to put into the home beforehand, by relative path. */
  readonly files?: Record<string, string>;
  /** Where another host has run before: starts there again. */
  readonly home?: Home;
  /** What the environment says beyond the home, for example the platform's address in `KUV_IDE_APP_URL`. */
  readonly env?: Record<string, string>;
  /** For what pages load over HTTP, like files of the folder; the test ends it. */
  readonly server?: PageServer;
}

export interface Host {
  readonly home: Home;
  /** A handler that a test registers here takes the place of the host's own. */
  readonly bridge: Bridge;
  /** Loads page modules into a new window. */
  openWindow<T extends object>(load: () => Promise<T>, name?: string): Promise<T & OpenWindow>;
  /** The host is gone from one moment to the next; another one can start over the same home. */
  kill(): void;
}

type Asked = (channel: string, how: { lane: string | undefined; length: number }) => Promise<void> | void;

export interface OpenWindow {
  readonly desktopIDE: DesktopIDE;
  /** The line is cut, from one moment to the next; the page goes on without its host. */
  close(): void;
  /** The page itself is gone, as when it is loaded again: whatever of it still runs reaches nobody. */
  kill(): void;
  /** Runs when the page says something to the host, by the channel's name; it arrives once this has ended. */
  onAsked(run: Asked): void;
}

// Each host of a test waits for the end of the process.
process.setMaxListeners(0);

// Nobody answers at this address.
const NO_PLATFORM = { KUV_IDE_APP_URL: 'http://127.0.0.1:9' };

const homes = new Set<Home>();
afterAll(() => {
  for (const home of homes) home.remove();
});

export async function openHost({
  files,
  home = makeHome(files),
  env,
  server,
}: HostOptions = {}): Promise<Host> {
  homes.add(home);
  Object.assign(process.env, home.env);
  vi.resetModules();
  const [{ openHost }, { loadConfig }] = await Promise.all([
    import('../src/host-services.ts'),
    import('../src/features/config/host/config.ts'),
  ]);
  const { bridge, features } = openHost({
    config: loadConfig({
      appFolder: home.folder,
      env: { ...home.env, ...NO_PLATFORM, KUV_IDE_BROWSER: 'none', ...env },
    }),
    credentials: new Map(),
    folder: home.userData,
    // Without windows the host itself asks it for nothing.
    server: server ?? ({} as PageServer),
    onEnd() {},
  });
  await features;
  const cuts = new Set<() => void>();
  return {
    home,
    bridge,
    async openWindow(load, name) {
      vi.resetModules();
      sessionStorage.clear();
      const { connectHost, desktopIDE } = await import('../src/bridge/page/bridge.ts');
      const { ends, cut, vanish, hold } = openLine();
      cuts.add(cut);
      bridge.connect(ends[0], name);
      connectHost(ends[1]);
      return { ...(await load()), desktopIDE, close: cut, kill: vanish, onAsked: hold };
    },
    kill() {
      for (const cut of cuts) cut();
    },
  };
}

/** What is sent arrives a moment later, like on any line; the clock has no part in it, so that tests may stop it. */
function openLine() {
  let isCut = false;
  let asked: Asked = () => {};
  const takers: ((text: string) => void)[][] = [[], []];
  const closed: (() => void)[][] = [[], []];
  const endOf = (own: number): Connection => ({
    async send(text, lane) {
      const message = own === 1 ? read<ToHost>(text) : undefined;
      const channel = message && 'channel' in message ? message.channel : '';
      await (message && asked(channel, { lane, length: text.length }));
      if (!isCut) for (const take of takers[1 - own]!) take(text);
    },
    onText: (take) => void takers[own]!.push(take),
    onClosed: (run) => void closed[own]!.push(run),
  });
  const end = (own: number) => {
    isCut = true;
    for (const run of closed[own]!.splice(0)) run();
  };
  return {
    ends: [endOf(0), endOf(1)] as const,
    cut() {
      end(0);
      end(1);
    },
    vanish: () => end(0),
    hold: (run: Asked) => {
      asked = run;
    },
  };
}

populateGlobal(globalThis, new Window({ url: 'http://workbench.localhost/' }), { bindFunctions: true });
Object.assign(document, { fonts: { load: async () => [] } });
globalThis.reportError ??= (error) => console.error(error);
// Each host wants to hear of the process's end.
process.setMaxListeners(0);
