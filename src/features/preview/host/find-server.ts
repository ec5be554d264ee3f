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
  // An interface may have been named after the page that uses it.
  return (await only(own, showsPage))[0] ?? own[0] ?? rest;
}

/** So long, in ms, one may take to begin anew. */
const RESTART_MS = 3_000;
const LOOK_MS = 500;

/** Waits until a server has ended. It is not asked itself, as some note each visit; false where the system does not tell whose it is. */
export async function hasEnded(url: string, folder: string, signal: AbortSignal): Promise<boolean> {
  const port = portOf(url);
  let isUntold = false;
  for (let seenAt = Date.now(); !signal.aborted; await sleep(LOOK_MS)) {
    const listeners = await listenersAt(port, folder);
    while (listeners.some(isThere) && !signal.aborted) {
      await sleep(LOOK_MS);
      seenAt = Date.now();
    }
    if (listeners.length) isUntold = false;
    else if (!(await isTaken(port, 'localhost'))) {
      if (Date.now() - seenAt > RESTART_MS) return true;
    } else if (isUntold) return false;
    // It may have begun anew right after that look.
    else isUntold = true;
  }
  return false;
}

function isThere(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

async function only(urls: readonly string[], is: (url: string) => Promise<boolean>): Promise<string[]> {
  const answers = await Promise.all(urls.map(is));
  return urls.filter((_, at) => answers[at]);
}

const portOf = (url: string): number => {
  const { port, protocol } = new URL(url);
  return Number(port) || (protocol === 'https:' ? 443 : 80);
};
