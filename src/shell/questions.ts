/** What the shell asks of a page over the bridge, by name, with what goes each way. */

/** May this window close? Gives a boolean; a page that says nothing agrees. */
export const LEAVE = 'shell:leave';
/** What goes on in this window that another folder would touch? Told whether it opens from here; gives a sentence for each. */
export const GOING_ON = 'shell:going-on';
/** Is somebody in the middle of typing? Told whether they may have paused; gives a boolean. */
export const TYPING = 'shell:typing';
/** Closes the tab of an ordinary browser. */
export const CLOSE_TAB = 'shell:close-tab';
/** Opens another tab of an ordinary browser at a path; false when the browser refuses. */
export const OPEN_TAB = 'shell:open-tab';
/** Reads the clipboard when given nothing, else writes the text. */
export const CLIPBOARD = 'shell:clipboard';
/** A `PickerView`; gives a `PickerWish`, or nothing when the dialog is dismissed. */
export const PICK = 'shell:pick';
/** Puts the picker away. */
export const PICKED = 'shell:picked';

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
  /** Show another folder, as the person wrote it; `keep` says what stays in the path field behind it. */
  | { readonly show: string; readonly keep?: string }
  /** Take this, as the person wrote it. */
  | { readonly take: string; readonly replace?: boolean }
  | { readonly create: string };
