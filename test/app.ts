/**
 * Starts the built application for a whole-system test, with a home of its own, so that several tests can
 * run at once and none touches the developer's own files.
 *
 *     const app = await startApp();
 *     await app.page.getByRole('button', { name: 'Open Folder' }).click();
 *     await app.close();
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';

const appFolder = join(dirname(fileURLToPath(import.meta.url)), '..');
const HOST = join(appFolder, 'dist', 'src', 'host.js');

/** The browser that shows the pages; the application finds its own. */
export const BROWSER = [process.env.KUV_IDE_BROWSER, '/usr/bin/chromium', '/usr/bin/google-chrome'].find(
  (path) => path && existsSync(path),
);

export interface StartOptions {
  /** What the environment says beyond the home, for example the platform's address in `KUV_IDE_APP_URL`. */
  readonly env?: Record<string, string>;
  /** What follows the program's name on the command line. */
  readonly args?: readonly string[];
  /** Files to put into the home beforehand, by relative path. */
  readonly files?: Record<string, string>;
}

export interface App {
  /** The workbench. */
  readonly page: Page;
  readonly home: Home;
  readonly host: Host;
  close(): Promise<void>;
}

/** The application in an ordinary browser, opened by its one-time address: for all that needs no real window. */
export async function startApp(options: StartOptions = {}): Promise<App> {
  const home = makeHome(options.files);
  const host = startHost(home, { ...options, env: { KUV_IDE_BROWSER: 'none', ...options.env } });
  const browser = await chromium.launch({
    executablePath: BROWSER,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
  const close = async () => {
    await browser.close();
    await host.stop();
    home.remove();
  };
  try {
    const [address] = await host.says(/http:\/\/127\.0\.0\.1:\d+\/open\/\S+/);
    const context = await browser.newContext({ viewport: { width: 1400, height: 900 } });
    const page = await context.newPage();
    await page.goto(address);
    return { page, home, host, close };
  } catch (error) {
    await close();
    throw error;
  }
}

export interface Home {
  readonly folder: string;
  readonly documents: string;
  /** What the application finds as its environment. */
  readonly env: Record<string, string>;
  /** Writes a file below the home and gives back its path. */
  write(path: string, text: string): string;
  remove(): void;
}

/** A person's folders, in a new place. */
export function makeHome(files: Record<string, string> = {}): Home {
  const folder = mkdtempSync(join(tmpdir(), 'quorvia-'));
  const documents = join(folder, 'Documents');
  mkdirSync(documents);
  const write = (path: string, text: string) => {
    const file = join(folder, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
    return file;
  };
  for (const [path, text] of Object.entries(files)) write(path, text);
  return {
    folder,
    documents,
    env: {
      HOME: folder,
      USERPROFILE: folder,
      APPDATA: join(folder, 'config'),
      XDG_CONFIG_HOME: join(folder, 'config'),
      XDG_DATA_HOME: join(folder, 'data'),
      XDG_CACHE_HOME: join(folder, 'cache'),
      XDG_DOCUMENTS_DIR: documents,
    },
    write,
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }),
  };
}

export interface Host {
  readonly process: ChildProcess;
  /** All that it has printed so far. */
  output(): string;
  /** Waits until it prints something; fails when it ends first. */
  says(pattern: RegExp): Promise<RegExpExecArray>;
  /** Its exit code; null when a signal ended it. */
  readonly ended: Promise<number | null>;
  stop(): Promise<void>;
}

/** The host process alone; `startApp` is what most tests want. */
export function startHost(home: Home, { env, args = [] }: StartOptions = {}): Host {
  const { PATH = '', LANG = 'C.UTF-8' } = process.env;
  const child = spawn(process.execPath, [HOST, ...args], {
    cwd: home.folder,
    // Nobody answers at this address: a test that needs the platform names its own.
    env: { PATH, LANG, KUV_IDE_APP_URL: 'http://127.0.0.1:9', ...home.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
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
          const found = pattern.exec(output);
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
