/** The browser engine that draws the windows: finding it on this machine and starting it. */
import { spawn } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { SPLASH_HOST, WORKBENCH_HOST } from '../bridge/host/server.ts';
import { isJsonObject, type JsonObject, parseJson, recordOf } from '../json.ts';
import { findProgram, isProgram } from '../search-path.ts';
import { openPipe, type Pipe } from './pipe.ts';

const LINUX = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium-browser',
];
const MACOS = ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap((name) =>
  ['/Applications', join(homedir(), 'Applications')].map((folder) =>
    join(folder, `${name}.app`, 'Contents', 'MacOS', name),
  ),
);
const WINDOWS = [
  'Google/Chrome/Application/chrome.exe',
  'Chromium/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
];

/** The program that can draw the windows, or nothing where there is none. */
export function findBrowser(): string | undefined {
  const { ProgramFiles, LOCALAPPDATA } = process.env;
  const folders = [ProgramFiles, process.env['ProgramFiles(x86)'], LOCALAPPDATA];
  const candidates =
    process.platform === 'darwin'
      ? MACOS
      : process.platform === 'win32'
        ? WINDOWS.flatMap((name) => folders.flatMap((folder) => (folder ? join(folder, name) : [])))
        : LINUX.flatMap((name) => findProgram(name, process.env) ?? []);
  return candidates.find(isProgram);
}

export interface BrowserOptions {
  readonly program: string;
  /** Where the engine keeps the pages' storage. */
  readonly profile: string;
  /** Of the first window, in px, until the person has made it another: from then on the profile knows how it stands. */
  readonly size?: { readonly width: number; readonly height: number };
  /** Where the engine asks for each mail address and phone number that a page leads to. */
  readonly mail?: string;
  /** Further arguments for the engine, for those who know it. */
  readonly arguments: readonly string[];
}

export interface EngineEnd {
  /** 0 when it ended in good order, null when a signal ended it. */
  readonly exitCode: number | null;
  /** The signal's name, or the engine's own words about why it ended, if it had any. */
  readonly reason: string;
}

export interface Browser {
  readonly pipe: Pipe;
  /** Resolves when the engine has ended. */
  readonly ended: Promise<EngineEnd>;
  /** Opens another window of the running engine. */
  openWindow(address: string): void;
  end(): Promise<void>;
}

const NOWHERE = 'http://127.0.0.1:9/';

/** Starts the engine. It ends when this process does, however that ends. */
export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const profile = reachableProfile(options);
  await freeProfile(profile);
  const { size } = options;
  const isNew = !recordOf(prepareProfile(profile, options).browser).app_window_placement;
  const own = [
    `--user-data-dir=${profile}`,
    '--class=quorvia',
    // Without it every window begins with a warning about the arguments.
    '--test-type',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
  const child = spawn(
    options.program,
    [
      ...own,
      '--remote-debugging-pipe',
      '--no-first-run',
      '--no-default-browser-check',
      '--hide-crash-restore-bubble',
      '--disable-background-networking',
      '--disable-component-update',
      // It would ask its maker all the same for an update and for who is signed in there: nobody answers at this address.
      `--component-updater=url-source=${NOWHERE}`,
      `--gaia-url=${NOWHERE}`,
      '--disable-sync',
      // "Translate" in its menu means the workbench, not the page in the preview: all texts on show would go to its maker.
      `--translate-script-url=${NOWHERE}`,
      // Servers that one writes have a certificate of their own making.
      '--allow-insecure-localhost',
      '--disable-breakpad',
      // Else a minimised window hears its terminals once a minute, and a program that prints much waits for that.
      '--disable-background-timer-throttling',
      // What pages keep is on disk a second later. Else it may take a minute, and a battery that dies takes that along.
      '--enable-aggressive-domstorage-flushing',
      // With BackgroundResourceFetch it compiles all scripts anew for each window, instead of taking what it has kept of them; with
      // BackForwardCache it keeps the splash, with a process of its own, in case that somebody goes back to it; with RenderDocument
      // the address of a link that was followed in the preview stays over the status line. With OverscrollHistoryNavigation who
      // moves a text to the side with two fingers leads the preview back.
      '--disable-features=OverscrollHistoryNavigation,BackgroundResourceFetch,BackForwardCache,RenderDocument,Translate,MediaRouter,OptimizationHints,OptimizationGuideModelDownloading,NetworkTimeServiceQuerying',
      // Without it the engine does not know what keeps a frame from taking the keyboard (`page/web-view.ts`).
      '--enable-features=BlockingFocusWithoutUserActivation',
      // The pages keep no passwords: a keychain that asks to be unlocked would ask for nothing.
      '--password-store=basic',
      '--use-mock-keychain',
      ...(size && isNew ? [`--window-size=${size.width},${size.height}`] : []),
      ...options.arguments,
    ],
    {
      // Ctrl+C in a terminal is for the host, which then ends the engine in good order.
      detached: process.platform !== 'win32',
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // On Linux the toolkit shows its own ground before the engine draws anything: dark, too.
      env: { ...process.env, ...pastProxies(process.env), GTK_THEME: 'Adwaita:dark' },
    },
  );
  let complaint = '';
  child.stderr?.on('data', (data) => {
    complaint = (complaint + data).slice(-2_000);
  });
  child.on('error', (error) => {
    complaint = error.message;
  });
  const ended = new Promise<EngineEnd>((resolve) =>
    child.on('close', (exitCode, signal) => resolve({ exitCode, reason: signal ?? complaint.trim() })),
  );
  const pipe = openPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  return {
    pipe,
    ended,
    openWindow(next) {
      // The engine notices that it already runs with this profile, and only opens the window.
      spawn(options.program, [...own, `--app=${next}`], { stdio: 'ignore' }).on('error', () => {});
    },
    async end() {
      await pipe.send('Browser.close').catch(() => {});
      await ended;
    },
  };
}

/** An engine installed as a snap cannot see hidden folders of the home. */
function reachableProfile({ program, profile }: BrowserOptions): string {
  const isSnap = process.platform === 'linux' && /^\/snap\/|\/snap$/.test(realpathSync(program));
  return isSnap ? join(homedir(), 'snap', 'chromium', 'common', 'quorvia') : profile;
}

/**
 * The engine of a host that was killed takes a moment to end, and a window opened meanwhile would go to it.
 * A lock that outlasts that, or comes from another name of this machine, is a leftover.
 */
async function freeProfile(profile: string): Promise<void> {
  for (let waited = 0; waited < 5_000 && isInUse(profile); waited += 50) await sleep(50);
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profile, name), { force: true });
  }
}

/** The lock is a link that names the machine and the process. */
function isInUse(profile: string): boolean {
  try {
    const id = readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1);
    process.kill(Number(id), 0);
    // After a restart of the machine another program may have the number.
    return process.platform !== 'linux' || readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(profile);
  } catch {
    return false;
  }
}

const ALLOW = { setting: 1 };
const OF_WORKBENCH = `http://${WORKBENCH_HOST}:80`;
/** What the workbench's own page may use without a question. Allowed over the pipe, pages in its frames might, too. */
const FOR_WORKBENCH = Object.fromEntries(
  ['media_stream_mic', 'media_stream_camera', 'clipboard', 'notifications'].map((name) => [
    name,
    { [`${OF_WORKBENCH},*`]: ALLOW },
  ]),
);

/** Addresses that the engines show themselves, and those for `mail`. */
const SHOWN =
  'http https about data blob file javascript view-source devtools chrome chrome-untrusted edge mailto tel'.split(
    ' ',
  );

/** The windows are no browser: nothing offers to translate a page, or to keep what is typed into a field. */
const PREFERENCES: JsonObject = {
  credentials_enable_service: false,
  profile: {
    password_manager_enabled: false,
    // Of each sign-in in the preview it would ask its maker whether others know the password.
    password_manager_leak_detection: false,
    // A page in a frame of the workbench keeps who is signed in there, as it would in a window of its own.
    default_content_setting_values: { legacy_cookie_access: 1 },
    content_settings: { exceptions: { ...FOR_WORKBENCH, cookies: { [`*,${OF_WORKBENCH}`]: ALLOW } } },
    // Elsewhere, as in a window that a page has opened, nobody acts in the person's name.
    cookie_controls_mode: 1,
    block_third_party_cookies: true,
  },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // What leads to another program would have the engine ask, also for a frame within a page that nobody has pressed: that takes
  // the keyboard from whoever types beside it, and what they type may say yes.
  policy: { url_blocklist: ['*'], url_allowlist: SHOWN.map((scheme) => `${scheme}:*`) },
  sharing_hub: { desktop_sharing_hub_enabled: false },
  // Without a toolbar it would cover the corner of the page.
  download_bubble: { partial_view_enabled: false },
  // Dark, as the window is until its page has painted.
  browser: { theme: { color_scheme2: 2 } },
  // On Linux the toolkit's own.
  extensions: { theme: { system_theme: 1 } },
};

/**
 * The engine asks before a page starts a program, but for a mail program it never does. To a phone number it would lead the
 * frame away from its page.
 */
const handlersOf = (mail: string): JsonObject => ({
  enabled: true,
  registered_protocol_handlers: ['mailto', 'tel'].map((protocol) => ({
    ...{ protocol, url: `${mail}/?to=%s`, title: 'Quorvia' },
    ...{ default: true, security_level: 0 },
  })),
});

/**
 * A server can ask for a name and a password with each file that a page loads. The engine's own question for them takes
 * the keyboard from whoever types beside that page, and what they type then goes to the server.
 */
const NO_PASSWORDS: JsonObject = { auth: { schemes: 'none' } };

/** Gives back all the preferences with which the engine starts. */
function prepareProfile(profile: string, { mail }: BrowserOptions): JsonObject {
  prepare(join(profile, 'Local State'), NO_PASSWORDS);
  const own = mail ? { ...PREFERENCES, custom_handlers: handlersOf(mail) } : PREFERENCES;
  return prepare(join(profile, 'Default', 'Preferences'), own);
}

function prepare(file: string, own: JsonObject): JsonObject {
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  const wanted = withAll(recordOf(parseJson(text)), own);
  const written = JSON.stringify(wanted);
  if (written !== text) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(file, written);
  }
  return wanted;
}

/** What the engine has added to them stays. */
const withAll = (kept: JsonObject, wanted: JsonObject): JsonObject => ({
  ...kept,
  ...Object.fromEntries(
    Object.entries(wanted).map(([name, value]) => [
      name,
      isJsonObject(value) ? withAll(recordOf(kept[name]), value) : value,
    ]),
  ),
});

/** A proxy that the environment names would be asked for the splash, whose name does not look like this machine's. */
function pastProxies(env: Readonly<Record<string, string | undefined>>): Record<string, string> {
  const isSet = Object.entries(env).some(([name, value]) => value && /^(?:https?|all)_proxy$/i.test(name));
  return isSet ? { no_proxy: [env.no_proxy || env.NO_PROXY, SPLASH_HOST].filter(Boolean).join(',') } : {};
}
