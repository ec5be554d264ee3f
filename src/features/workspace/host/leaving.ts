/**
 * All windows share the open folder. Before another one takes its place, the person hears what that means for what goes
 * on in the other windows, whichever way the folder is opened.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { GOING_ON } from '../../../shell/questions.ts';
import { MAY_LEAVE } from '../channels.ts';
import { isSamePath } from '../paths.ts';
import { activeWorkspace } from './active.ts';

/** In ms: a window that hangs keeps nobody from another folder. */
const PATIENCE = 5_000;

let bridge: Bridge | undefined;
export const askBeforeLeaving = (over: Bridge): void => void (bridge = over);

/** What another folder would touch in other windows than this one, in sentences. */
export async function goingOnBeside(from: PageWindow): Promise<readonly string[]> {
  const others = bridge?.windows().filter((window) => window !== from) ?? [];
  const asked = others.map((window) => bridge!.ask(window, GOING_ON, undefined) as Promise<string[]>);
  const late = sleep(PATIENCE, [], { ref: false });
  return (await Promise.all(asked.map((answer) => Promise.race([answer, late])))).flatMap((all) => all ?? []);
}

/** Comes before anything is made or opened for another folder; refuses where the person wants to stay. */
export async function leaveWorkspace(from: PageWindow, to = ''): Promise<void> {
  if (to && isSamePath(to, activeWorkspace())) return;
  const goingOn = await goingOnBeside(from);
  const isWanted = !goingOn.length || (await bridge!.ask(from, MAY_LEAVE, goingOn)) === true;
  if (!isWanted) throw new Refusal('Selection cancelled');
}
