/**
 * Reads files with the agent's rights. The text of a file that is to leave the machine comes from here: a folder that was
 * cloned or unpacked may hold links to whatever lies beside it.
 */
import { basename, join, relative } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isFolder, liesIn } from '../../../real-path.ts';
import { activePlace, activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { decodeText } from '../../workspace/host/encoding.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { mayBeText, readBytes } from '../../workspace/host/reading.ts';
import { contextChannels } from '../channels.ts';
import { type KeptBack, sayKeptBack, whyBlocked } from '../redact.ts';
import { goesUnasked } from './unasked-files.ts';

export function registerAgentFiles({ bridge }: { readonly bridge: Bridge }): void {
  bridge.handle(contextChannels.readForAgent, async ({ path, most = 0 }) => {
    const real = requireForAgent(path);
    const place = join(activeWorkspace(), relative(activePlace(), real));
    const bytes = readBytes(real, GLANCE);
    if (bytes && !mayBeText(bytes)) throw refusal(path, 'no text');
    const content = most > 0 ? readForAgent(path, most) : '';
    return { content, place, isNote: !isFolder(path) && !(await goesUnasked(place)) };
  });
}

/** So early a program that a compiler has made shows that it is no text, in bytes. */
const GLANCE = 8_000;

/** Where a file really lies; refuses one outside the open folder, and one whose place there is none for the agent. */
export function requireForAgent(path: string): string {
  requireFolder();
  const folder = activePlace();
  const real = destinationOf(path);
  const keptBack = liesIn(folder, real) ? whyBlocked(relative(folder, real)) : 'outside';
  if (keptBack) throw refusal(path, keptBack);
  return real;
}

const refusal = (path: string, keptBack: KeptBack) =>
  new Refusal(`${sayKeptBack(basename(path), keptBack)}.`, { keptBack });

/** The longest character, in bytes for each unit of a text. */
const MOST_BYTES = 3;

/** The beginning of a text file, with at least `most` characters where there are so many. Waits for no pipe or device. */
export function readForAgent(path: string, most: number): string {
  const real = requireForAgent(path);
  const bytes = readBytes(real, most * MOST_BYTES);
  const text = bytes && decodeText(bytes, { isCut: bytes.length === most * MOST_BYTES });
  if (bytes && text === undefined) throw refusal(path, 'no text');
  // A folder above the file may have become a link meanwhile.
  if (text === undefined || requireForAgent(path) !== real) {
    throw new Refusal(`${basename(path)} cannot be read.`);
  }
  return text;
}
