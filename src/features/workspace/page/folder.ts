/**
 * The open folder, as this page knows it. Features follow the `folder` signal and load what they keep for a
 * folder when it changes; what must be saved for the old one first registers with `beforeFolderChange`.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { oneByOne } from '../../../in-turn.ts';
import { wholePage } from '../../../ui/whole-page.ts';

const current = signal('');

/** Absolute path of the open folder; empty while there is none. */
export const folder: ReadonlySignal<string> = current;
/** For commands about what only shows beside an open folder: nobody would see what they do. */
export const hasFolder = (): boolean => current.value !== '';

export interface FolderChange {
  readonly from: string;
  /** Empty when the folder is closed and no other opened. */
  readonly to: string;
}

type Leaving = (change: FolderChange) => unknown;
const leaving: Leaving[] = [];
const inTurn = oneByOne();

/** Runs before another folder takes the place of the open one, once those that were registered earlier are done. */
export const beforeFolderChange = (run: Leaving): void => void leaving.push(run);

/**
 * Makes a folder the open one on this page, whichever way it was chosen, once all that works in it is there. The host has
 * it open already. One change follows another; a page that already shows the folder changes nothing.
 */
export function adoptFolder(path: string): Promise<void> {
  return inTurn(async () => {
    const change = { from: current.peek(), to: path };
    if (change.from === path) return;
    await wholePage();
    for (const run of leaving)
      await Promise.resolve(change)
        .then(run)
        .catch(() => {});
    current.value = path;
  });
}

/** Resolves once the folder is open that the page was told so far. */
export const folderSettled = (): Promise<void> => inTurn(() => {});
