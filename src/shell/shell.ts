/**
 * What a desktop gives a program. The host sees only this; which browser engine draws the windows is the
 * shell's own business.
 */
import type { PageWindow } from '../bridge/host/bridge.ts';

export interface Shell {
  /** Opens another workbench window; resolves once its page has connected, or with nothing when it fails. */
  openWindow(): Promise<PageWindow | undefined>;
  /** Asks the page for leave first (it may hold unsaved text), unless `force`. */
  closeWindow(window: PageWindow, options?: { force?: boolean }): Promise<void>;
  /** Brings the newest window to the front. */
  focusNewest(): Promise<void>;
  toggleDeveloperTools(window: PageWindow): Promise<void>;

  showOpenDialog(window: PageWindow, options: OpenDialog): Promise<string[]>;
  /** Undefined when cancelled. */
  showSaveDialog(window: PageWindow, options: SaveDialog): Promise<string | undefined>;
  /** The index of the pressed button; the last one when dismissed. */
  showMessage(window: PageWindow, message: MessageBox): Promise<number>;

  /** With the default browser; fails with a text that names the address when the system has none. */
  openInBrowser(address: string): Promise<void>;
  /** With the program that the system has for it. */
  openPath(path: string): Promise<void>;
  readonly clipboard: { readText(): Promise<string>; writeText(text: string): Promise<void> };

  /** The system's keychain; `available` is false where there is none or it stays locked. */
  readonly keychain: {
    available(): Promise<boolean>;
    encrypt(text: string): Promise<Buffer>;
    decrypt(bytes: Buffer): Promise<string>;
  };

  printToPdf(html: string): Promise<Buffer>;
  /** A PNG of part of a window. */
  capture(window: PageWindow, region: Region): Promise<Buffer>;
}

export interface OpenDialog {
  readonly title: string;
  readonly pick: 'file' | 'folder';
  readonly multiple?: boolean;
  readonly startIn?: string;
  readonly confirmLabel?: string;
  readonly filters?: readonly FileFilter[];
}

export interface SaveDialog {
  readonly title: string;
  /** Folder and suggested name. */
  readonly startAt?: string;
  readonly filters?: readonly FileFilter[];
}

export interface FileFilter {
  readonly name: string;
  readonly extensions: readonly string[];
}

export interface MessageBox {
  readonly kind: 'info' | 'warning' | 'error' | 'question';
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  /** Default: one "OK". */
  readonly buttons?: readonly string[];
}

export interface Region {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}
