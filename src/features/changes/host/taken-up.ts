/** Tells which new files would start as soon as they are there, whoever has begun what runs or shows them. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import { isWebServer, isWorkedIn, listProcesses } from '../../processes/host/list.ts';
import { TAKEN_UP } from '../../workspace/channels.ts';
import { activePlace } from '../../workspace/host/active.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';

/** In ms. Nobody knows what runs in a window that hangs. */
const PATIENCE = 5_000;

export async function whichAreTakenUp(paths: readonly string[], bridge: Bridge): Promise<readonly boolean[]> {
  const folder = activePlace();
  const all = paths.map(() => true);
  if (await isWorkedIn(folder, findWorkingTree(folder)?.root ?? folder)) return all;
  const isPhp = (path: string) => /\.php$/i.test(path);
  // It works elsewhere than the files lie that it shows.
  const isServed = paths.some(isPhp) && (await listProcesses()).some(({ command }) => isWebServer(command));
  const late = sleep(PATIENCE, all, { ref: false });
  const ask = (window: ReturnType<Bridge['windows']>[number]) =>
    Promise.race([bridge.ask(window, TAKEN_UP, paths), late]);
  const answers = await Promise.all(bridge.windows().map(ask));
  return paths.map((path, at) => (isServed && isPhp(path)) || answers.some((taken) => taken?.[at]));
}
