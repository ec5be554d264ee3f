/** The workbench's windows in a browser engine, driven over its pipe. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { PageWindow } from '../bridge/host/bridge.ts';
import { type PageServer, SPLASH_HOST, WORKBENCH_HOST } from '../bridge/host/server.ts';
import { DISPLAY_NAME } from '../features/messages/messages.ts';
import { type Browser, type BrowserOptions, GROUND, startBrowser } from './browser.ts';
import { type Frames, watchFrames } from './frames.ts';
import { openMailSite } from './mail.ts';
import type { ReportWindowFailure, Shell } from './shell.ts';

const SIZE = { width: 1400, height: 900 };
/** How long pages may take to close with the application, in ms. */
const PATIENCE = 1_000;
const SMALLEST = { width: 1024, height: 700 };

export interface WindowsOptions extends BrowserOptions {
  readonly server: PageServer;
  readonly splash: boolean;
  readonly developerTools: boolean;
  /** Asks the page of a window whether it may go. */
  mayLeave(name: string): Promise<boolean>;
  /** Whether somebody is in the middle of typing there, or goes on after a pause. */
  isTyping(name: string, mayPause: boolean): Promise<boolean>;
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
  readonly reloadWebView: Shell['reloadWebView'];
  readonly invitation: Shell['invitation'];
  end(): Promise<void>;
}

interface OpenWindow {
  readonly name: string;
  readonly target: string;
  readonly session: string;
  /** The page has agreed to go: the engine's own question is answered for it. */
  mayGo: boolean;
  isAsked: boolean;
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
    const arrive = async ({ targetInfo }: { targetInfo: { targetId: string; url: string } }) => {
      const [, name = ''] = new RegExp(`//${SPLASH_HOST}/\\?window=(\\w+)`).exec(targetInfo.url) ?? [];
      const settle = arrivals.get(name);
      if (!settle) return;
      arrivals.delete(name);
      const target = targetInfo.targetId;
      const { sessionId: session } = await pipe.send('Target.attachToTarget', {
        targetId: target,
        flatten: true,
      });
      const window = { name, target, session, mayGo: false, isAsked: false };
      open.set(name, window);
      void pipe.send('Emulation.setDefaultBackgroundColorOverride', { color: GROUND }, session);
      await pipe.send('Page.enable', undefined, session);
      settle(window);
    };
    /**
     * Keys that no page hears, as before a window has its own, are the engine's: some open windows of an ordinary
     * browser, each with its page for new tabs.
     */
    const closeOrdinary = ({
      targetInfo: { type, targetId, url },
    }: {
      targetInfo: Protocol.Target.TargetInfo;
    }) => {
      if (type !== 'page' || !/^(chrome|edge):\/\/new-?tab/.test(url)) return;
      void pipe.send('Target.closeTarget', { targetId }).catch(() => {});
    };
    for (const event of ['Target.targetCreated', 'Target.targetInfoChanged'] as const) {
      pipe.on(event, arrive);
      pipe.on(event, closeOrdinary);
    }
    pipe.on('Target.targetDestroyed', ({ targetId }) => {
      const gone = [...open.values()].find((window) => window.target === targetId);
      if (!gone) return;
      open.delete(gone.name);
      // Developer tools may still be open, and must not keep the engine.
      if (open.size === 0) void pipe.send('Browser.close').catch(() => {});
    });
    pipe.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      if ([...open.values()].some((window) => window.target === targetId)) {
        const context = { scope: 'renderer', reason: status, exitCode: errorCode };
        options.onFailure('Renderer process crashed', { level: 'fatal', context });
      }
    });

    pipe.on('Page.frameResized', (_, session) => {
      const window = of(session);
      if (window) keepSize(window);
    });
    /** Frames on their way to another page. The page that is still there may ask to stay: no window closes by that. */
    const loading = new Set<string>();
    pipe.on('Page.frameRequestedNavigation', ({ frameId }) => void loading.add(frameId));
    pipe.on('Page.frameStartedNavigating', ({ frameId }) => void loading.add(frameId));
    pipe.on('Page.frameStoppedLoading', ({ frameId }) => void loading.delete(frameId));
    // Not before: the engine asks once more on the way to a page that was let go.
    pipe.on('Page.frameNavigated', ({ frame }, session) => {
      const window = of(session);
      if (window && frame.id === window.target) window.mayGo = false;
    });
    pipe.on('Page.javascriptDialogOpening', ({ type, frameId }, session) => {
      const window = of(session);
      if (!window) return;
      if (type !== 'beforeunload') return void keepTyping(window, pipe, type === 'prompt');
      const isReloading = loading.has(window.target);
      const isWindow = frameId === window.target || isReloading || window.mayGo || !loading.size;
      // A page that stays is on its way nowhere.
      loading.clear();
      void (isWindow ? answerLeave(window, pipe, isReloading) : keepTyping(window, pipe, false));
    });
  }

  /** A page in a frame asks something: what is typed for the workbench would be its answer. */
  async function keepTyping(
    { name, session }: OpenWindow,
    pipe: Browser['pipe'],
    takesText: boolean,
  ): Promise<void> {
    if (!(await options.isTyping(name, takesText))) return;
    await pipe.send('Page.handleJavaScriptDialog', { accept: false }, session).catch(() => {});
  }

  /**
   * The page holds on to its window. The engine's own question stops the page until it is answered, so it is
   * answered at once, and the page asks the person in its own way.
   */
  async function answerLeave(window: OpenWindow, pipe: Browser['pipe'], isReloading: boolean): Promise<void> {
    const { mayGo, session } = window;
    await pipe.send('Page.handleJavaScriptDialog', { accept: mayGo }, session);
    if (mayGo || window.isAsked) return;
    if (isReloading && (await reloadFrame(window, pipe))) return;
    window.isAsked = true;
    const agreed = await options.mayLeave(window.name);
    window.isAsked = false;
    if (!agreed || !open.has(window.name)) return;
    window.mayGo = true;
    if (!isReloading) return void (await pipe.send('Target.closeTarget', { targetId: window.target }));
    await pipe.send('Page.reload', undefined, session);
  }

  /** The engine's menu over a page in a frame says "Reload" and means the window: whoever is in that page means it alone. */
  async function reloadFrame({ session }: OpenWindow, pipe: Browser['pipe']): Promise<boolean> {
    const wanted = { expression: 'document.activeElement?.name', returnByValue: true };
    const { result } = await pipe.send('Runtime.evaluate', wanted, session);
    return (await frames?.reload(session, String(result.value))) ?? false;
  }

  const resizes = new Map<string, NodeJS.Timeout>();
  /** The engine knows no smallest size: a window that was made smaller grows back once it is let go. */
  function keepSize({ name, target, session }: OpenWindow): void {
    clearTimeout(resizes.get(name));
    const grow = async () => {
      const { pipe } = await started;
      const [{ windowId, bounds }, screen] = await Promise.all([
        pipe.send('Browser.getWindowForTarget', { targetId: target }),
        pipe.send(
          'Runtime.evaluate',
          { expression: '[screen.availWidth, screen.availHeight]', returnByValue: true },
          session,
        ),
      ]);
      const [screenWidth, screenHeight] = screen.result.value as [number, number];
      const { width = 0, height = 0, windowState } = bounds;
      const wide = Math.max(width, Math.min(SMALLEST.width, screenWidth));
      const high = Math.max(height, Math.min(SMALLEST.height, screenHeight));
      if (windowState !== 'normal' || (wide === width && high === height)) return;
      await pipe.send('Browser.setWindowBounds', { windowId, bounds: { width: wide, height: high } });
    };
    resizes.set(
      name,
      setTimeout(() => void grow().catch(() => {}), 250),
    );
  }

  /** A window that opens exactly on top of another looks as if nothing had happened. */
  async function step(pipe: Browser['pipe'], { target }: OpenWindow): Promise<void> {
    const place = async (targetId: string) => pipe.send('Browser.getWindowForTarget', { targetId });
    const { windowId, bounds } = await place(target);
    const others = await Promise.all(
      [...open.values()].filter((other) => other.target !== target).map((other) => place(other.target)),
    );
    const { left = 0, top = 0, windowState } = bounds;
    if (windowState !== 'normal' || !others.some((o) => o.bounds.left === left && o.bounds.top === top))
      return;
    await pipe.send('Browser.setWindowBounds', { windowId, bounds: { left: left + 32, top: top + 32 } });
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
        await step(pipe, await arrived).catch(() => {});
      }
      const { target, session } = open.get(name) ?? fail();
      const url = `http://${WORKBENCH_HOST}${server.oneTimePath()}?window=${name}`;
      const { errorText } = await pipe.send('Page.navigate', { url }, session);
      if (errorText) {
        const context = { scope: 'renderer', errorDescription: errorText };
        options.onFailure('Renderer failed to load', { level: 'error', context });
      }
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
    show: (page) =>
      withWindow(page, async ({ target, session }, pipe) => {
        const { windowId, bounds } = await pipe.send('Browser.getWindowForTarget', { targetId: target });
        if (bounds.windowState === 'minimized') {
          await pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
        }
        await pipe.send('Page.bringToFront', undefined, session);
      }),
    watchWebView: (page, view, watcher) =>
      withWindow(page, async ({ session }, pipe) => {
        frames ??= watchFrames(pipe);
        await frames.watch(session, view, watcher);
        return true;
      }),
    reloadWebView: (page, view) =>
      withWindow(page, async ({ session }) => (await frames?.reload(session, view)) ?? false),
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
