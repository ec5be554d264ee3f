/**
 * The shell of this machine: windows drawn by the browser engine found here, or, where no window can be
 * opened, the same workbench in any browser the person opens.
 */
import { randomBytes } from 'node:crypto';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import type { Bridge, PageWindow } from '../bridge/host/bridge.ts';
import type { PageServer } from '../bridge/host/server.ts';
import type { Config } from '../features/config/host/config.ts';
import { keepJsonFile, readJsonFile } from '../features/userdata/host/atomic-write.ts';
import { findBrowser } from './browser.ts';
import { homeFolder } from './folders.ts';
import { openKeychain } from './keychain.ts';
import { hasDisplay } from './launch.ts';
import { type PickerRequest, pickPath } from './picker.ts';
import { type Engine, NO_ENGINE, printToPdf, printToPng } from './print.ts';
import { CLIPBOARD, LEAVE, LEAVING, PICK, PICKED, TYPING } from './questions.ts';
import type { ReportWindowFailure, Shell } from './shell.ts';
import { openWithSystem, showInFolder, systemClipboard } from './system.ts';
import { openTabs } from './tabs.ts';
import { startWindows, type Windows } from './windows.ts';

export interface ShellOptions {
  readonly server: PageServer;
  readonly bridge: Bridge;
  /** The user-data folder. */
  readonly userData: string;
  readonly config: Config['windows'];
  readonly onFailure: ReportWindowFailure;
  /** The last window has closed: nothing is left that could show the workbench. */
  onEnd(): void;
}

/** Shows the splash at once; `openWindow` then loads the workbench in its place. */
export function openShell(options: ShellOptions): Shell {
  const { bridge, config, server } = options;
  const firstName = newName();
  const program = config.browser || findBrowser();
  // Nobody sees it: it needs no display, and is there for those too who show the workbench in a browser of theirs.
  const printer: Engine = {
    program: (program === 'none' ? findBrowser() : program) ?? '',
    arguments: config.browserArguments,
  };
  let nextName = firstName;
  let windows: Windows;
  if (!program || program === 'none') {
    windows = openTabs(options, program ? '' : 'No Chromium, Chrome or Edge was found to draw the windows.');
  } else if (!hasDisplay()) {
    windows = openTabs(options, 'There is no display to open a window on.');
  } else {
    windows = startWindows(
      {
        server,
        program,
        profile: join(options.userData, 'windows'),
        arguments: config.browserArguments,
        splash: config.splash,
        developerTools: config.developerTools,
        onFailure: options.onFailure,
        onEnd: options.onEnd,
        mayLeave: (name) => mayLeave([pageOf(name)]),
        async isTyping(name, said) {
          const page = pageOf(name);
          return page !== undefined && (await bridge.ask(page, TYPING, said)) === true;
        },
      },
      firstName,
    );
  }

  function pageOf(name: string): PageWindow | undefined {
    return bridge.windows().find((page) => page.desktopWindow === name);
  }

  /** A page that has gone, or has nothing to say, agrees. None ends its work before all have agreed. */
  async function mayLeave(pages: readonly (PageWindow | undefined)[]): Promise<boolean> {
    for (const page of pages) {
      if (page?.isOpen && (await bridge.ask(page, LEAVE, undefined)) === false) return false;
    }
    await Promise.all(pages.map((page) => page?.isOpen && bridge.ask(page, LEAVING, undefined)));
    return true;
  }

  const mayQuit = () => mayLeave(bridge.windows());

  const recentPlace = join(options.userData, 'recent-place.json');
  async function pick(window: PageWindow, request: PickerRequest): Promise<string | undefined> {
    const id = newName();
    const path = await pickPath(request, (view) => bridge.ask(window, PICK, { id, view }));
    void bridge.ask(window, PICKED, id);
    if (path) keepJsonFile(recentPlace, { folder: dirname(path) });
    return path;
  }
  const lastFolder = () => readJsonFile<{ folder?: string }>(recentPlace, {}).folder || homeFolder();

  // Pages of an ordinary browser carry no name until one opens another.
  const awaited = new Map<string, (page: PageWindow) => void>();
  bridge.onOpened((page) => awaited.get(page.desktopWindow ?? firstName)?.(page));
  const newest = () => {
    const window = bridge.newest();
    if (!window) throw new Error('No window is open.');
    return window;
  };

  return {
    async openWindow() {
      const name = nextName;
      nextName = newName();
      const connected = new Promise<PageWindow>((resolve) => awaited.set(name, resolve));
      try {
        return (await windows.open(name)) ? await connected : undefined;
      } catch (error) {
        if (name !== firstName) throw error;
        windows = openTabs(options, `No window could be opened: ${(error as Error).message}\n`);
        await windows.open(name);
        return await connected;
      } finally {
        awaited.delete(name);
      }
    },
    async closeWindow(window) {
      if (await mayLeave([window])) await windows.close(window);
    },
    async focusNewest() {
      const window = bridge.newest();
      if (window) await windows.show(window);
    },
    invitation: () => windows.invitation(),
    mayQuit,
    async quit() {
      if (await mayQuit()) options.onEnd();
    },
    closeAll: () => windows.end(),

    showOpenDialog: (window, { pick: what, title, startIn, confirmLabel = 'Open', filters = [] }) =>
      pick(window, { pick: what, title, confirmLabel, filters, folder: startIn || lastFolder(), name: '' }),
    showSaveDialog: (window, { title, startAt = '', filters = [], whyNot }) =>
      pick(window, {
        whyNot,
        pick: 'save',
        title,
        confirmLabel: 'Save',
        filters,
        folder: isAbsolute(startAt) ? dirname(resolve(startAt)) : lastFolder(),
        name: basename(startAt),
      }),

    openPath: openWithSystem,
    showInFolder,
    clipboard: systemClipboard({
      read: async () => (await bridge.ask(newest(), CLIPBOARD, undefined)) ?? '',
      write: async (text) => void (await bridge.ask(newest(), CLIPBOARD, text)),
    }),
    keychain: openKeychain(),

    whyNoPrinting: () => (printer.program ? '' : NO_ENGINE),
    printToPdf: (html) => printToPdf(html, printer),
    printToPng: (html, width) => printToPng(html, width, printer),
    watchWebView: (window, view, watcher) => windows.watchWebView(window, view, watcher),
    loadWebView: (window, view, address) => windows.loadWebView(window, view, address),
    reloadWebView: (...asked) => windows.reloadWebView(...asked),
  };
}

const newName = () => randomBytes(6).toString('hex');
