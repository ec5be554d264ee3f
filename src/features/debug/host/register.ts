/** Answers what the page asks about debugging. One session at a time, whichever window started it. */
import { existsSync } from 'node:fs';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { realPath } from '../../../real-path.ts';
import { giveWayTo } from '../../processes/host/local-server.ts';
import { argumentsOf } from '../../run/arguments.ts';
import { howToInstall, onThisSystem, targetOf } from '../../run/host/launch.ts';
import { findRuntime } from '../../run/runtimes.ts';
import { requireFolder } from '../../workspace/host/active.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { type Breakpoint, type DebugAction, type DebugStart, debugChannels } from '../channels.ts';
import { type DebuggerId, findDebugger } from '../debuggers.ts';
import type { Debugger } from './debugger.ts';
import { delve } from './delve.ts';
import { nodeInspect } from './node-inspect.ts';
import { phpdbg } from './phpdbg.ts';
import { pythonPdb } from './python-pdb.ts';
import { rubyDebug } from './ruby-debug.ts';
import { openSession, type Session } from './session.ts';

/**
 * Typed by `DebuggerId`, so an id without its debugger does not compile.
 */
const DEBUGGER_OF: Record<DebuggerId, Debugger> = {
  node: nodeInspect,
  python: pythonPdb,
  php: phpdbg,
  go: delve,
  ruby: rubyDebug,
};

export function registerDebug({ bridge }: { readonly bridge: Bridge }): void {
  const { handle, listen, deliver, push } = bridge;
  // The one slot that all handlers share; a session counts as current only while it stands here.
  let active: Session | undefined;

  handle(debugChannels.debugStart, async (request, window) => {
    const folder = requireFolder('Open a workspace first');
    // A request that names no runtime is taken as Node.
    const known = findDebugger(String(request?.runtime || 'node'));
    if (!known) {
      throw new Refusal(
        'IDE debug session supports: Node, Python, PHP, Go (install dlv), Ruby (install rdbg). For other languages use the Run tab.',
      );
    }
    const target = targetOf(request);
    if (!target) throw new Refusal('Debug target path is required');
    requireWorkspacePath(target);
    if (!existsSync(target)) throw new Refusal('Target file not found');
    const args = argumentsOf(String(request?.args ?? ''));
    const debug = DEBUGGER_OF[known.id];
    // Debuggers know a file by where its links lead.
    const launch = await debug.launch(realPath(target), args);
    const command = await onThisSystem(launch.command, target);
    await giveWayTo(target);
    // Asked only after the last `await`: from here to `active = session` nothing else can run, so
    // of two starts that overlap just one gets the slot. The launch is prepared by then, hence
    // `clean` for the one that is turned down.
    if (active) {
      launch.clean?.();
      throw new Refusal('A debug session is already active');
    }
    // The answer goes out first.
    const answered = new Promise((resolve) => setImmediate(resolve));
    const session: Session = openSession({
      debug,
      launch: { ...launch, command },
      howToInstall: howToInstall({ ...findRuntime(known.id)!, ...debug }),
      folder,
      window,
      ...followedIn(request),
      // Events wait until the start has been answered, so the page knows of its session before it
      // hears from it. The promise of `deliver` goes back to the session, which lets a slow page
      // hold up the program's output.
      async tell(event) {
        await answered;
        // A session that was stopped or replaced may still speak; its late events end here, so its
        // exit cannot clear the slot of the next one.
        if (active !== session) return;
        // Cleared before the page hears of the exit, so a new start sent in answer finds the slot
        // free.
        if (event.type === 'exit') active = undefined;
        await deliver(window, debugChannels.onDebugEvent, event);
      },
    });
    active = session;
    window.onClosed(() => {
      if (active === session) active = undefined;
    });
    return { runtime: known.id };
  });

  // Commands, input and followed breakpoints count only from the window that started the session;
  // for others there is none.
  const held = (window: PageWindow) => (active?.window === window ? active : undefined);

  handle(debugChannels.debugCommand, async (request, window) => {
    const session = held(window);
    if (!session) throw new Refusal('No active debug session');
    // `act` gives false where the program is in no state for the action; the page gets the same
    // empty answer either way.
    await session.act(String(request?.action) as DebugAction);
    return {};
  });
  handle(debugChannels.debugStop, (_, by) => {
    if (!active) throw new Refusal('No active debug session');
    const { window, end } = active;
    // Emptied before `end`, so that `tell` drops the exit the session reports itself. The owner's
    // window therefore gets its exit by the push below, unless it asked for the stop and has the
    // answer. Any window may stop the session.
    active = undefined;
    end();
    if (window !== by) push(window, debugChannels.onDebugEvent, { type: 'exit', code: null, stopped: true });
    return {};
  });
  handle(debugChannels.debugIsReading, async (_, window) => ({
    isReading: await held(window)?.isReading(),
  }));
  listen(debugChannels.debugInput, ({ line }, window) => void held(window)?.type(String(line ?? '')));
  listen(debugChannels.debugFollow, (now, window) => held(window)?.follow(followedIn(now)));
}

function followedIn({
  breakpoints,
  watches,
}: Partial<DebugStart>): Pick<DebugStart, 'breakpoints' | 'watches'> {
  // Lines count from 1: 0, 2.5 and the text '7' are all dropped, as is a blank path.
  const isSound = ({ filePath, line }: Breakpoint) => filePath?.trim() && Number.isInteger(line) && line > 0;
  const sound = (Array.isArray(breakpoints) ? breakpoints : []).filter(isSound);
  // Paths are resolved through links because the session compares them with the real path of the
  // file where the program stands.
  return {
    breakpoints: sound.map(({ filePath, line }) => ({ filePath: realPath(filePath), line })),
    watches: Array.isArray(watches) ? watches : [],
  };
}
