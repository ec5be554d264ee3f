/** Ends programs together with what they have started: each group of processes is asked first, and made to after a moment. */
import { setTimeout as sleep } from 'node:timers/promises';

/** So long a program that was asked to end may take, in ms. */
export const PATIENCE_MS = 1_000;

const dying = new Map<number, Promise<void>>();
process.once('exit', () => {
  for (const group of dying.keys()) signalGroup(group, 'SIGKILL');
});

/** Resolves once none of the groups that were asked to end is left. */
export const groupsGone = (): Promise<unknown> => Promise.all(dying.values());

/** Not for Windows, which knows no groups. */
export function endGroup(group: number, request: NodeJS.Signals): void {
  signalGroup(group, request);
  const gone = waitForEnd(group).finally(() => dying.delete(group));
  dying.set(group, gone);
}

async function waitForEnd(group: number): Promise<void> {
  const begun = performance.now();
  while (signalGroup(group, 0)) {
    if (performance.now() - begun >= PATIENCE_MS) return void signalGroup(group, 'SIGKILL');
    await sleep(50);
  }
}

/** False when none of the group is left. A group goes by the number of the process that began it. */
export function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}
