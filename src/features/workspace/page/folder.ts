/**
 * The open folder, as this page knows it. Features follow the `folder` signal and load what they keep for a
 * folder when it changes; what must be saved for the old one first registers with `beforeFolderChange`.
 */
import { type ReadonlySignal, signal } from '@preact/signals';

const current = signal('');

/** Absolute path of the open folder; empty while there is none. */
export const folder: ReadonlySignal<string> = current;

type Leaving = (change: { readonly from: string; readonly to: string }) => unknown;
const leaving: Leaving[] = [];
let changing: Promise<void> = Promise.resolve();

/** Runs, and is waited for, before another folder takes the place of the open one. */
export const beforeFolderChange = (run: Leaving): void => void leaving.push(run);

/**
 * Makes a folder the open one on this page, whichever way it was chosen. The host has it open already. One
 * change follows another; a page that already shows the folder changes nothing.
 */
export function adoptFolder(path: string): Promise<void> {
  changing = changing.then(async () => {
    const from = current.peek();
    if (from === path) return;
    await Promise.allSettled(leaving.map(async (run) => run({ from, to: path })));
    current.value = path;
  });
  return changing;
}
