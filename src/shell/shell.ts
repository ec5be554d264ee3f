/**
 * What a desktop gives a program. The host sees only this; which browser engine draws the windows is the
 * shell's own business.
 */
import type { PageWindow } from '../bridge/host/bridge.ts';
import type { WebViewEvent } from './channels.ts';

export interface Shell {
  /** Opens another workbench window; resolves once its page has connected, or with nothing when it fails. */
  openWindow(): Promise<PageWindow | undefined>;
  /** Asks the page for leave first: it may hold unsaved text. */
  closeWindow(window: PageWindow): Promise<void>;
  /** Brings the newest window to the front. */
  focusNewest(): Promise<void>;
  /** How to get to the workbench, for whoever launches it again; empty where it has windows to show. */
  invitation(): string;
  /** Asks every window for leave to end the application. */
  mayQuit(): Promise<boolean>;
  /** Ends the application unless a window refuses. */
  quit(): Promise<void>;
  /** Closes every window without asking. */
  closeAll(): Promise<void>;

  /** The chosen path, absolute; undefined when cancelled. */
  showOpenDialog(window: PageWindow, options: OpenDialog): Promise<string | undefined>;
  /** The chosen path, absolute; undefined when cancelled. Asks by itself before a file would be replaced. */
  showSaveDialog(window: PageWindow, options: SaveDialog): Promise<string | undefined>;

  /** A file, a folder or an address, with the program that the system has for it; fails when it has none. */
  openPath(path: string): Promise<void>;
  /** In the system's file manager. */
  showInFolder(path: string): Promise<void>;
  readonly clipboard: { readText(): Promise<string>; writeText(text: string): Promise<void> };
  readonly keychain: Keychain;

  /** Empty where documents and pictures can be made. */
  whyNoPrinting(): string;
  /** An A4 document without margins, backgrounds included. */
  printToPdf(html: string): Promise<Buffer>;
  /** The whole document as a PNG, so wide in the page's own pixels and as tall as it needs. */
  printToPng(html: string, width: number): Promise<Buffer>;
  /**
   * Watches a frame in which a window's page shows other pages, and lets pages in that forbid framing. False in an
   * ordinary browser, where nothing can be told.
   */
  watchWebView(window: PageWindow, view: string, watcher: FrameWatcher): Promise<boolean>;
  /** Leads a watched frame to an address, past whatever is on its way there. */
  loadWebView(window: PageWindow, view: string, address: string): Promise<void>;
  /** Loads a watched frame's page again, which stays where it was scrolled to; false where that cannot be done. */
  reloadWebView(window: PageWindow, view: string, unasked: boolean): Promise<boolean>;
}

export interface FrameWatcher {
  readonly tell: (event: WebViewEvent) => void;
  /** With it the workbench knows the chords that come from there. */
  readonly sign: string;
  /** A page that may not show fails to load, whoever leads there. */
  readonly mayShow: (address: string) => boolean;
}

/** Secrets under a key that the system's keychain holds. Nothing touches the keychain before the first call. */
export interface Keychain {
  /** False where there is no keychain or it stays locked. */
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Buffer>;
  decrypt(bytes: Buffer): Promise<string>;
}

export interface OpenDialog {
  readonly title: string;
  readonly pick: 'file' | 'folder';
  /** Default: where the person last chose something. */
  readonly startIn?: string;
  readonly confirmLabel?: string;
  readonly filters?: readonly FileFilter[];
}

export interface SaveDialog {
  readonly title: string;
  /** Folder and suggested name; a bare name goes where the person last chose something. */
  readonly startAt?: string;
  readonly filters?: readonly FileFilter[];
  /** Why a path cannot be taken: the dialog says so, and waits for another one. */
  readonly whyNot?: (path: string) => string | undefined;
}

export interface FileFilter {
  readonly name: string;
  /** Without their dot; `*` stands for all. */
  readonly extensions: readonly string[];
}

/** Takes a window's page that went wrong by itself. */
export type ReportWindowFailure = (
  message: string,
  details: { readonly level: 'fatal' | 'error'; readonly context: Readonly<Record<string, unknown>> },
) => void;
