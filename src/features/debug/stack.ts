/** A stack as one reads it: the person's own calls, and between them how many of libraries there are. */
import { isWithin } from '../workspace/paths.ts';
import type { StackFrame } from './channels.ts';

/** Libraries that lie in the person's folder. */
const PACKAGES = /[\\/](?:node_modules|site-packages|dist-packages|vendor)[\\/]/;

/** Calls that show together, in their order; several within libraries are folded. */
export interface Calls {
  readonly frames: readonly StackFrame[];
  readonly isFolded: boolean;
}

export function readStack(frames: readonly StackFrame[], folder: string): Calls[] {
  const isLibrary = (frame: StackFrame) =>
    // Where the program stands always shows.
    frame !== frames[0] && (!isWithin(folder, frame.path) || PACKAGES.test(frame.path));
  const groups: StackFrame[][] = [];
  for (const frame of frames) {
    const last = groups.at(-1);
    if (last && isLibrary(last[0]!) && isLibrary(frame)) last.push(frame);
    else groups.push([frame]);
  }
  return groups.map((group) => ({ frames: group, isFolded: group.length > 1 }));
}
