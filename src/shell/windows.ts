/** The workbench's windows in a browser engine, driven over its pipe. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { PageWindow } from '../bridge/host/bridge.ts';
import { type PageServer, SPLASH_HOST, WORKBENCH_HOST } from '../bridge/host/server.ts';
import { DISPLAY_NAME } from '../features/messages/messages.ts';
import { type Browser, type BrowserOptions, startBrowser } from './browser.ts';
import { type Frames, watchFrames } from './frames.ts';
import { openMailSite } from './mail.ts';
import { type Answering, answerDialogs, type OpenWindow } from './page-dialogs.ts';
import { AFTER_CRASH } from './questions.ts';
import type { ReportWindowFailure, Shell } from './shell.ts';
import { bringToFront, keepSize, place } from './window-bounds.ts';

const SIZE = { width: 1400, height: 900 };
/** What a window shows until its page has painted: the ground of the splash. */
const GROUND = { r: 0x0e, g: 0x12, b: 0x17 };
/** A page that goes on for so long, in ms, does not crash by what it loads. */
const LASTING = 60_000;
/** How long pages may take to close with the application, in ms. */
const PATIENCE = 1_000;

export interface WindowsOptions extends BrowserOptions, Pick<Answering, 'mayLeave' | 'isTyping'> {
  readonly server: PageServer;
  readonly splash: boolean;
  readonly developerTools: boolean;
  readonly onFailure: ReportWindowFailure;
  /** The last window has closed, or the engine has ended by itself. */
  onEnd(): void;
}

export interface Windows {
  /** Shows the workbench in a window of this name; false when its page does not load. */
  open(name: string): Promise<boolean>;
  /** Closes without asking. */
  close(window: PageWindow): Promise<void>;
  show(window: PageWindow): Promise<void>;
  readonly watchWebView: Shell['watchWebView'];
  readonly loadWebView: Shell['loadWebView'];
  readonly reloadWebView: Shell['reloadWebView'];
  readonly invitation: Shell['invitation'];
  end(): Promise<void>;
}

/** Starts the engine with a splash in the first window, which `open` then uses. */
export function startWindows(options: WindowsOptions, firstName: string): Windows {
  const { server } = options;
  const open = new Map<string, OpenWindow>();
  const arrivals = new Map<string, (window: OpenWindow) => void>();
  let hasStarted = false;
  let frames: Frames | undefined;

  const splash = (name: string) => `http://${SPLASH_HOST}/?window=${name}${options.splash ? '' : '#plain'}`;
  const arrival = (name: string) => new Promise<OpenWindow>((resolve) => arrivals.set(name, resolve));
  const firstArrival = arrival(firstName);
  const started = start();
  // `open` tells of a failed start.
  started.catch(() => {});

  async function start(): Promise<Browser> {
    const browser = await startBrowser({
      ...options,
      size: SIZE,
      mail: openMailSite(server),
      arguments: [
        `--host-resolver-rules=${[WORKBENCH_HOST, SPLASH_HOST].map((host) => `MAP ${host} 127.0.0.1:${server.port}`)}`,
        ...options.arguments,
        `--app=${splash(firstName)}`,
      ],
    });
    const { pipe } = browser;
    const ended = browser.ended.then(({ exitCode, reason }) => {
      if (hasStarted && exitCode !== 0) {
        const context = { type: 'browser', reason, exitCode: exitCode ?? 0, kind: 'hard_crash' };
        options.onFailure(`${DISPLAY_NAME} child process crashed`, { level: 'fatal', context });
      }
      if (hasStarted) options.onEnd();
      throw new Error(reason || 'The browser engine ended at once.');
    });
    watch(browser);
    await Promise.race([
      ended,
      Promise.all([pipe.send('Target.setDiscoverTargets', { discover: true }), firstArrival]),
    ]);
    hasStarted = true;
    return browser;
  }

  function watch({ pipe }: Browser): void {
    const of = (session?: string) => [...open.values()].find((window) => window.session === session);
    const arrive = async ({ targetInfo: { targetId, url } }: Protocol.Target.TargetCreatedEvent) => {
      const [, name = ''] = new RegExp(`//${SPLASH_HOST}/\\?window=(\\w+)`).exec(url) ?? [];
      const settle = arrivals.get(name);
      if (!settle) return;
      arrivals.delete(name);
      const { sessionId: session } = await pipe.send('Target.attachToTarget', { targetId, flatten: true });
      const window = { name, target: targetId, session, mayGo: false };
      open.set(name, window);
      void pipe.send('Emulation.setDefaultBackgroundColorOverride', { color: GROUND }, session);
      await pipe.send('Page.enable', undefined, session);
      settle(window);
    };
    /**
     * Keys that no page hears, as before a window has its own, are the engine's: some open windows of an ordinary
     * browser, each with its page for new tabs.
     */
    const closeOrdinary = ({ targetInfo: { type, targetId, url } }: Protocol.Target.TargetCreatedEvent) => {
      if (type !== 'page' || !/^(chrome|edge):\/\/new-?tab/.test(url)) return;
      void pipe.send('Target.closeTarget', { targetId }).catch(() => {});
    };
    /** In the engine's menu over a page in a frame "View page source" means the window: whoever is there means that page. */
    const sources = new Set<string>();
    const showSource = async ({ targetInfo: { targetId, url } }: Protocol.Target.TargetCreatedEvent) => {
      const [, name = ''] =
        new RegExp(`^view-source:http://${WORKBENCH_HOST}/\\?window=(\\w+)`).exec(url) ?? [];
      const window = open.get(name);
      if (!window || sources.has(targetId)) return;
      sources.add(targetId);
      await pipe.send('Target.closeTarget', { targetId });
      const address = frames?.addressOf(window.session, await frameInUse(window, pipe));
      if (address) await pipe.send('Target.createTarget', { url: `view-source:${address}`, newWindow: true });
    };
    for (const event of ['Target.targetCreated', 'Target.targetInfoChanged'] as const) {
      pipe.on(event, arrive);
      pipe.on(event, closeOrdinary);
      pipe.on(event, (told) => void showSource(told).catch(() => {}));
    }
    pipe.on('Target.targetDestroyed', ({ targetId }) => {
      const gone = [...open.values()].find((window) => window.target === targetId);
      if (!gone) return;
      open.delete(gone.name);
      // Developer tools may still be open, and must not keep the engine.
      if (open.size === 0) void pipe.send('Browser.close').catch(() => {});
    });
    pipe.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      const window = [...open.values()].find(({ target }) => target === targetId);
      if (!window) return;
      const context = { scope: 'renderer', reason: status, exitCode: errorCode };
      options.onFailure('Renderer process crashed', { level: 'fatal', context });
      const { crashedAt = -Infinity } = window;
      window.crashedAt = performance.now();
      // One that crashes again at once is left to the person: the engine shows a button that loads it.
      if (window.crashedAt - crashedAt < LASTING) return;
      const url = `http://${WORKBENCH_HOST}/?window=${window.name}${AFTER_CRASH}`;
      void pipe.send('Page.navigate', { url }, window.session).catch(() => {});
    });

    // After a crash the engine has kept the keyboard for its own button.
    pipe.on('Page.loadEventFired', (_, session) => {
      if (of(session)?.crashedAt) void pipe.send('Page.bringToFront', undefined, session).catch(() => {});
    });

    pipe.on('Page.frameResized', (_, session) => {
      const window = of(session);
      if (window) keepSize(pipe, window);
    });
    answerDialogs(pipe, { ...options, windowOf: of, reloadFrame: (window) => reloadFrame(window, pipe) });
  }

  /** The engine's menu over a page in a frame says "Reload" and means the window: whoever is in that page means it alone. */
  async function reloadFrame(window: OpenWindow, pipe: Browser['pipe']): Promise<boolean> {
    return (await frames?.reload(window.session, await frameInUse(window, pipe))) ?? false;
  }

  /** The name of the frame with the keyboard. */
  async function frameInUse({ session }: OpenWindow, pipe: Browser['pipe']): Promise<string> {
    const wanted = { expression: 'document.activeElement?.name', returnByValue: true };
    return String((await pipe.send('Runtime.evaluate', wanted, session)).result.value);
  }

  async function withWindow<T>(
    page: PageWindow,
    run: (window: OpenWindow, pipe: Browser['pipe']) => Promise<T>,
  ) {
    return run(open.get(page.desktopWindow ?? '') ?? fail(), (await started).pipe);
  }
  const fail = (): never => {
    throw new Error('This window is no longer open.');
  };

  return {
    async open(name) {
      const browser = await started;
      const { pipe } = browser;
      if (name !== firstName) {
        const arrived = arrival(name);
        browser.openWindow(splash(name));
        await arrived;
      }
      const window = open.get(name) ?? fail();
      const { target, session } = window;
      const url = `http://${WORKBENCH_HOST}${server.oneTimePath()}?window=${name}`;
      const { errorText } = await pipe.send('Page.navigate', { url }, session);
      if (errorText) {
        const context = { scope: 'renderer', errorDescription: errorText };
        options.onFailure('Renderer failed to load', { level: 'error', context });
      }
      void place(pipe, window, [...open.values()]).catch(() => {});
      // An older engine opens them by key only.
      if (options.developerTools)
        await pipe.send('Target.openDevTools', { targetId: target }).catch(() => {});
      return !errorText;
    },
    close: (page) =>
      withWindow(page, async (window, pipe) => {
        window.mayGo = true;
        await pipe.send('Target.closeTarget', { targetId: window.target });
      }),
    show: (page) => withWindow(page, (window, pipe) => bringToFront(pipe, window)),
    watchWebView: (page, view, watcher) =>
      withWindow(page, async ({ session }, pipe) => {
        frames ??= watchFrames(pipe);
        await frames.watch(session, view, watcher);
        return true;
      }),
    loadWebView: (page, view, address) =>
      withWindow(page, async ({ session }) => frames?.load(session, view, address)),
    reloadWebView: (page, view, unasked) =>
      withWindow(page, async ({ session }) => (await frames?.reload(session, view, unasked)) ?? false),
    invitation: () => '',
    async end() {
      const browser = await started.catch(() => undefined);
      hasStarted = false;
      // The engine's end tells no page, and each keeps something on its way out.
      for (const window of open.values()) {
        window.mayGo = true;
        void browser?.pipe.send('Page.close', undefined, window.session).catch(() => {});
      }
      if (open.size) await Promise.race([browser?.ended, sleep(PATIENCE)]);
      await browser?.end();
    },
  };
}
