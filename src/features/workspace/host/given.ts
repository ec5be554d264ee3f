/** A file or folder that the application is started with: from a terminal, or by "Open With" in a file manager. */
import { isAbsolute, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import { entryAt, isFolder } from '../../../real-path.ts';
import { workspaceChannels } from '../channels.ts';

/** The arguments with whole paths: a launch that is handed over may come from another folder. */
export const withWholePaths = (args: readonly string[]): string[] =>
  args.map((argument) => {
    const path = /^file:\/\/\//i.test(argument) ? pathOf(argument) : argument;
    return !path.startsWith('-') && entryAt(path) ? resolve(path) : path;
  });

/** Not every address that somebody types is one: "file:///home/50%.txt". */
function pathOf(address: string): string {
  try {
    return fileURLToPath(address);
  } catch {
    return address;
  }
}

/** Opens the first of them in the newest window, or in the first one that comes. */
export function openGiven(bridge: Bridge, args: readonly string[]): void {
  const path = args.find((argument) => isAbsolute(argument) && entryAt(argument));
  if (!path) return;
  const tell = (window: PageWindow) =>
    bridge.push(window, workspaceChannels.onPathGiven, { path, isFolder: isFolder(path) });
  const newest = bridge.newest();
  if (newest) return tell(newest);
  let isTold = false;
  bridge.onOpened((window) => {
    if (!isTold) tell(window);
    isTold = true;
  });
}
