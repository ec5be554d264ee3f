/**
 * Starts the built application for a whole-system test, with a home of its own, so that several tests can
 * run at once and none touches the developer's own files.
 *
 *     const app = await startApp();
 *     await app.page.getByRole('button', { name: 'Open Folder' }).click();
 *     await app.close();
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll } from 'vitest';
import type { DesktopIDE } from '../src/bridge/table.ts';
import { eventually } from './eventually.ts';
import { type Home, makeHome } from './home.ts';

declare global {
  interface Window {
    /** For `page.evaluate`: what the workbench asks its host with. */
    readonly desktopIDE: DesktopIDE;
  }
}

const appFolder = join(dirname(fileURLToPath(import.meta.url)), '..');
const HOST = join(appFolder, 'dist', 'src', 'host.js');

/** The browser that shows the pages; the application finds its own. */
export const BROWSER = [process.env.KUV_IDE_BROWSER, '/usr/bin/chromium', '/usr/bin/google-chrome'].find(
  (path) => path && existsSync(path),
);

const SANDBOX = process.getuid?.() === 0 ? ['--no-sandbox'] : [];

/** What a test that fails on the way leaves running ends with its file: the test process itself hears of no end. */
const started: ChildProcess[] = [];
afterAll(() => {
  for (const child of started) child.kill('SIGKILL');
});

export interface StartOptions {
  /** What the environment says beyond the home, for example the platform's address in `KUV_IDE_APP_URL`. */
  readonly env?: Record<string, string>;
  /** Default: the host as it was built, run by this Node.js. */
  readonly program?: readonly [string, ...string[]];
  /** Whom it runs as; default: whoever runs the tests. */
  readonly user?: number;
  /** What follows the program's name on the command line. */
  readonly args?: readonly string[];
  /** Files to put into the home beforehand, by relative path. */
  readonly files?: Record<string, string>;
  /** Where another application has run before: starts there again. */
  readonly home?: Home;
}

export interface App {
  /** The workbench. */
  readonly page: Page;
  readonly home: Home;
  readonly host: Host;
  /** Where the real window is, for keys and buttons that its engine takes before the page. */
  readonly display?: string;
  close(): Promise<void>;
}

/**
 * The application, ready to be used. Without `window` it runs in an ordinary browser, opened by its one-time
 * address: quicker, and enough for all but windows, keys, closing and second launches.
 */
export async function startApp(options: StartOptions & { readonly window?: boolean } = {}): Promise<App> {
  const home = options.home ?? makeHome(options.files);
  const ends: (() => unknown)[] = options.home ? [] : [() => home.remove()];
  const close = async () => {
    for (const end of ends.splice(0).reverse()) await end();
  };
  try {
    const open = options.window ? openInWindow : openInBrowser;
    const { page, host, display } = await open(home, options, ends);
    // As long as all else that tests wait for.
    page.context().setDefaultTimeout(60_000);
    await page.waitForFunction(() => document.body?.childElementCount > 0);
    return { page, host, display, home, close };
  } catch (error) {
    await close();
    throw error;
  }
}

/** A second passes for the page, however busy the machine is, and the host has heard what was said in it. */
export const aSecondLater = (page: Page) =>
  page.evaluate(async () => {
    await new Promise((resolve) => setTimeout(resolve, 1000));
    await window.desktopIDE.getBuildInfo();
  });

type Opened = Pick<App, 'page' | 'host' | 'display'>;

/** One for all tests of a file; each application has a context of its own, which shares nothing. */
let browser: Promise<Browser> | undefined;
export const openBrowser = (...flags: string[]): Promise<Browser> =>
  (browser ??= chromium.launch({ executablePath: BROWSER, args: [...SANDBOX, ...flags] }));
afterAll(async () => (await browser)?.close());

async function openInBrowser(home: Home, options: StartOptions, ends: (() => unknown)[]): Promise<Opened> {
  const host = startHost(home, options);
  ends.push(() => host.stop());
  const browser = await openBrowser();
  const [address] = await host.says(/http:\/\/127\.0\.0\.1:\d+\/open\/\S+/);
  const context = await browser.newContext({ viewport: { width: 1400, height: 900 } });
  ends.push(() => context.close());
  const page = await context.newPage();
  await page.goto(address);
  return { page, host };
}

async function openInWindow(home: Home, options: StartOptions, ends: (() => unknown)[]): Promise<Opened> {
  const display = await startDisplay();
  ends.push(() => display.stop());
  // The test joins in over a port of its own; the application itself keeps to its pipe.
  const env = { ...display.env, KUV_IDE_BROWSER: '', KUV_IDE_BROWSER_ARGS: '--remote-debugging-port=0' };
  const portFile = join(home.userData, 'windows', 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const host = startHost(home, { ...options, env: { ...env, ...options.env } });
  ends.push(() => host.stop());
  const port = await eventually(() => {
    return existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0];
  }, 'a window');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  ends.push(() => browser.close());
  const isWorkbench = (page: Page) => /localhost\/\?window=/.test(page.url());
  const page = await eventually(() => browser.contexts()[0]?.pages().find(isWorkbench), 'the workbench');
  // Left alone the test's browser client would answer for the person at the window.
  page.context().on('dialog', () => {});
  return { page, host, display: display.env.DISPLAY };
}

/** A screen that nobody sees. */
export async function startDisplay(): Promise<{ env: { DISPLAY: string }; stop(): Promise<unknown> }> {
  const size = ['-screen', '0', '1600x1000x24', '-nolisten', 'tcp'];
  const server = spawn('Xvfb', ['-displayfd', '3', ...size], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  started.push(server);
  const ended = new Promise((resolve) => server.on('close', resolve));
  const number = await new Promise<string>((resolve, reject) => {
    server.on('error', reject);
    let said = '';
    (server.stdio[3] as Readable).on('data', (data) => {
      said += data;
      if (said.endsWith('\n')) resolve(said.trim());
    });
  });
  const stop = () => {
    server.kill();
    return ended;
  };
  return { env: { DISPLAY: `:${number}` }, stop };
}

export interface Host {
  readonly process: ChildProcess;
  /** All that it has printed so far. */
  output(): string;
  /** Waits until it prints such a line; fails when it ends first. */
  says(pattern: RegExp): Promise<RegExpExecArray>;
  /** Its exit code; null when a signal ended it. */
  readonly ended: Promise<number | null>;
  stop(): Promise<void>;
}

/** The host process alone; `startApp` is what most tests want. */
export function startHost(
  home: Home,
  { env, program = [process.execPath, HOST], user, args = [] }: StartOptions = {},
): Host {
  const { PATH = '', LANG = 'C.UTF-8' } = process.env;
  const [command, ...first] = program;
  const child = spawn(command, [...first, ...args], {
    cwd: home.folder,
    uid: user,
    // Nobody answers at this address: a test that needs the platform names its own. TERM is what it has when it
    // is started from a terminal; without, it asks the person's shell for the rest of the environment.
    env: {
      PATH,
      LANG,
      TERM: 'xterm',
      KUV_IDE_APP_URL: 'http://127.0.0.1:9',
      KUV_IDE_BROWSER: 'none',
      ...home.env,
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  started.push(child);
  let output = '';
  const listeners = new Set<() => void>();
  const hear = (data: Buffer) => {
    output += data;
    for (const listener of listeners) listener();
  };
  child.stdout.on('data', hear);
  child.stderr.on('data', hear);
  const ended = new Promise<number | null>((resolve) => child.on('close', resolve));
  return {
    process: child,
    output: () => output,
    says: (pattern) =>
      new Promise((resolve, reject) => {
        const look = () => {
          // A line comes in pieces of any size.
          const found = pattern.exec(output.slice(0, output.lastIndexOf('\n') + 1));
          if (!found) return;
          listeners.delete(look);
          resolve(found);
        };
        listeners.add(look);
        void ended.then(() => reject(new Error(`The host ended before it said ${pattern}:\n${output}`)));
        look();
      }),
    ended,
    async stop() {
      child.kill();
      const patience = setTimeout(() => child.kill('SIGKILL'), 5_000);
      await ended;
      clearTimeout(patience);
    },
  };
}
