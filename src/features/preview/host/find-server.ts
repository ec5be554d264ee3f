/**
 * Finds the server of the open folder among those that its programs have named. A README names some too, and it may be
 * another project's that answers there: only one that a program of this workbench has brought up counts.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { isTaken } from '../../../ports.ts';
import { ourProcesses } from '../../processes/host/list.ts';
import { listenersAt } from '../../processes/host/local-server.ts';
import { showsPage } from './probe.ts';

/**
 * It may have ended for a moment: its place is kept as long as nobody else takes it, else another project's would show.
 *
 * Nothing is asked of a server before it is known whose it is: an address alone can set something off.
 */
export async function findOwnServer(
  named: readonly string[],
  folder: string,
  last?: string,
): Promise<string | undefined> {
  const running = await only(named, (url) => isTaken(portOf(url), 'localhost'));
  const rest = last && !(await isTaken(portOf(last), 'localhost')) ? last : undefined;
  if (!running.length) return rest;
  const isOurs = await ourProcesses();
  const own = await only(running, async (url) => (await listenersAt(portOf(url), folder)).some(isOurs));
  // An interface may have been named after the page that uses it. One alone is not asked: its program may stop at a breakpoint for that.
  const pages = own.length > 1 ? await only(own, showsPage) : own;
  return pages[0] ?? own[0] ?? rest;
}

const LOOK_MS = 500;
/** So long one may take to begin anew. */
const MOST_LOOKS = 6;

/** Waits until a server has ended. It is not asked itself, as some note each visit; false where the system does not tell whose it is. */
export async function hasEnded(url: string, folder: string, signal: AbortSignal): Promise<boolean> {
  const port = portOf(url);
  for (let looks = 0; looks < MOST_LOOKS && !signal.aborted; looks++) {
    const listeners = await listenersAt(port, folder);
    for (; listeners.some(isThere) && !signal.aborted; looks = 0) await sleep(LOOK_MS);
    await sleep(LOOK_MS);
  }
  return !signal.aborted && !(await isTaken(port, 'localhost'));
}

function isThere(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

async function only(urls: readonly string[], is: (url: string) => Promise<boolean>): Promise<string[]> {
  const answers = await Promise.all(urls.map(is));
  return urls.filter((_, at) => answers[at]);
}

export const portOf = (url: string): number => {
  const { port, protocol } = new URL(url);
  return Number(port) || (protocol === 'https:' ? 443 : 80);
};
