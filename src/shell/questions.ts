/** What the shell asks of a page over the bridge. */
import { question } from '../bridge/channel.ts';

/** May this window close? A page that says nothing agrees. */
export const LEAVE = question<void, boolean>('shell:leave');
/** It closes: all have agreed. Answered once nothing in it is lost by that. */
export const LEAVING = question('shell:leaving');
/** What goes on in this window that another folder would touch, a sentence each? Told whether it opens from here. */
export const GOING_ON = question<boolean, readonly string[]>('shell:going-on');
/** Does somebody type, or have they only paused? Told what a page in a frame wants to say or ask, which then has no answer. */
export const TYPING = question<string, boolean>('shell:typing');
/** What the address of a page ends with that takes the place of a crashed one. */
export const AFTER_CRASH = '#after-crash';
/** Closes the tab of an ordinary browser. */
export const CLOSE_TAB = question('shell:close-tab');
/** Opens another tab of an ordinary browser at a path; false when the browser refuses. */
export const OPEN_TAB = question<string, boolean>('shell:open-tab');
/** The clipboard's text: what it is when given nothing, else this. */
export const CLIPBOARD = question<string | undefined, string>('shell:clipboard');
/** What the person wishes of the file dialog; nothing when they dismiss it. */
export const PICK = question<{ readonly id: string; readonly view: PickerView }, PickerWish>('shell:pick');
/** Puts the picker of this id away. */
export const PICKED = question<string>('shell:picked');

/** What the file dialog shows. The host sends a new one for each wish, until one is a choice. */
export interface PickerView {
  readonly pick: 'file' | 'folder' | 'save';
  readonly title: string;
  readonly confirmLabel: string;
  /** Extensions without their dot, by the name of their group; empty shows every file. */
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[];
  readonly places: readonly Place[];
  /** The folder on show, with a separator at its end. */
  readonly folder: string;
  readonly entries: readonly Entry[];
  /** There is no such folder, or not yet: its path may still be typed. */
  readonly isMissing: boolean;
  readonly separator: string;
  /** The name in the path field, behind the folder. */
  readonly name: string;
  /** Why the last wish could not be met. */
  readonly problem?: string;
  /** A file of the chosen name is there already: only `replace` takes it. */
  readonly exists?: boolean;
}

export interface Place {
  readonly label: string;
  readonly path: string;
}

export interface Entry {
  readonly name: string;
  readonly isFolder: boolean;
}

export type PickerWish =
  /** Show another folder, as the person wrote it, or a new one; `keep` says what stays in the path field behind it. */
  | { readonly show: string; readonly keep?: string }
  | { readonly create: string; readonly keep: string }
  /** Take this, as the person wrote it. */
  | { readonly take: string; readonly replace?: boolean };
