/**
 * All windows share the open folder. Before another one takes its place, the person hears what that means for what goes
 * on, whichever way the folder is opened.
 */
import { dirname, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { liesIn, realPath } from '../../../real-path.ts';
import { GOING_ON } from '../../../shell/questions.ts';
import { type GoingOn, MAY_LEAVE } from '../channels.ts';
import { isSamePath } from '../paths.ts';
import { activeWorkspace, leadsElsewhere } from './active.ts';
import { refuseSystemPath } from './guard.ts';

/** In ms: a window that hangs keeps nobody from another folder. */
const PATIENCE = 5_000;

let bridge: Bridge | undefined;
export const askBeforeLeaving = (over: Bridge): void => void (bridge = over);

/** What another folder that is opened from this window would touch, in sentences, and whether some of it is elsewhere. */
export async function goingOnWith(from: PageWindow): Promise<GoingOn> {
  const late = sleep(PATIENCE, [], { ref: false });
  const ask = async (window: PageWindow) => {
    return (await Promise.race([bridge!.ask(window, GOING_ON, window === from), late])) ?? [];
  };
  const windows = bridge?.windows() ?? [];
  const all = await Promise.all(windows.map(ask));
  return {
    sentences: all.flat(),
    isElsewhere: windows.some((window, at) => window !== from && all[at]?.length),
  };
}

/** Comes before anything is made or opened for another folder; refuses where the person wants to stay. */
export async function leaveWorkspace(from: PageWindow, to = ''): Promise<void> {
  if (to) refuseLoop(resolve(to));
  if (to && isSamePath(to, activeWorkspace())) return;
  // Nothing in it could be opened, and what is open now would have closed for it.
  refuseSystemPath(to);
  const goingOn = await goingOnWith(from);
  const isWanted = !goingOn.sentences.length || (await bridge!.ask(from, MAY_LEAVE, goingOn)) === true;
  if (!isWanted) throw new Refusal('Selection cancelled');
}

/** A link to a folder around it came with a repository or an archive: whatever lies there would pass for its files. */
function refuseLoop(path: string): void {
  const place = realPath(path);
  if (path !== dirname(path) && liesIn(place, realPath(dirname(path)))) {
    throw leadsElsewhere(path, place);
  }
}
