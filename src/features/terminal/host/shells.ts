/** Runs the shells behind the terminals. Each belongs to the page that started it and ends with it. */
import { existsSync } from 'node:fs';
import { readlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import { hearServers } from '../../preview/host/own-servers.ts';
import { startInTerminal, type TerminalProgram } from '../../processes/host/terminal.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { type OfTerminal, type ShellStart, terminalChannels } from '../channels.ts';
import { getTerminalLaunch } from './launch.ts';

/**
 * A running terminal program together with the number its page gave that start. One stands in a
 * window's map only until it is stopped or ends by itself, so finding it there means that it still
 * counts as running.
 */
interface Shell extends TerminalProgram {
  readonly run: number | undefined;
}

export function registerTerminals({ bridge }: { readonly bridge: Bridge }): void {
  const { handle, listen, push, deliver } = bridge;
  const shells = new WeakMap<PageWindow, Map<string, Shell>>();
  // Makes the window's map at its first use. shellOf below makes none, so input or a resize for a
  // window without shells simply does nothing.
  const shellsOf = (window: PageWindow) => {
    const own = shells.get(window) ?? new Map<string, Shell>();
    shells.set(window, own);
    return own;
  };
  const shellOf = (window: PageWindow, of: OfTerminal) => shells.get(window)?.get(idOf(of));

  listen(terminalChannels.startTerminal, (payload, window) => start(window, payload));
  listen(terminalChannels.stopTerminal, (payload, window) => stop(window, payload, payload.silent === true));
  // The old shell has to leave the map first, because start does nothing while the id is taken.
  // The page hears of the exit with the old run, and what follows carries the new one.
  listen(terminalChannels.restartTerminal, (payload, window) => {
    stop(window, payload, false);
    start(window, payload);
  });
  listen(terminalChannels.sendTerminalInput, (payload, window) => {
    // A bare string names no terminal, so it goes to 'main'.
    const input = typeof payload === 'string' ? { data: payload } : payload;
    const data = String(input.data ?? '');
    // In binary input each character stands for one byte: 'é' has to arrive as the single byte E9,
    // where UTF-8 would write two.
    if (data) shellOf(window, input)?.write(input.isBinary ? Buffer.from(data, 'latin1') : data);
  });
  listen(terminalChannels.resizeTerminal, (payload, window) => {
    // Missing, zero or unreadable sizes become 80 by 24, and small ones are raised: 5 columns
    // become 20. There is no upper limit.
    const columns = Math.max(20, Number(payload.cols) || 80);
    const rows = Math.max(5, Number(payload.rows) || 24);
    shellOf(window, payload)?.resize(columns, rows);
  });
  handle(terminalChannels.getTerminalPrograms, async ({ sessionId }, window) => {
    // Without an id this takes in all shells of the window, but then no place is looked up, since
    // a folder belongs to one shell.
    const asked = [...shellsOf(window)].filter(([id]) => !sessionId || id === sessionId);
    const programs = await Promise.all(asked.map(([, shell]) => shell.children()));
    const pid = sessionId && (await shellOf(window, { sessionId })?.pid());
    // Linux alone tells.
    const place = pid ? await readlink(`/proc/${pid}/cwd`).catch(() => '') : '';
    return { programs: programs.flat(), place };
  });

  function start(window: PageWindow, payload: ShellStart): void {
    const sessionId = idOf(payload);
    const from = { sessionId, run: payload.run };
    const own = shellsOf(window);
    // A second start for a running id changes nothing and sends nothing; only a restart replaces
    // the shell.
    if (own.has(sessionId)) return;
    const { platform, env } = process;
    const { shell, args } = getTerminalLaunch(payload.profile ?? '', { platform, env, exists: existsSync });
    const program = startInTerminal([shell, ...args], {
      folder: (payload.folder ?? activeWorkspace()) || homedir(),
      owner: window,
      onOutput: hearServers((chunk) => deliver(window, terminalChannels.onTerminalData, { ...from, chunk })),
    });
    // A new object for each start: the comparison by identity below tells this shell from a later
    // one with the same id.
    const opened = { ...program, run: payload.run };
    own.set(sessionId, opened);
    void program.ended.then(({ code, failure }) => {
      // Another may have taken its place.
      if (own.get(sessionId) !== opened) return;
      own.delete(sessionId);
      if (failure) {
        const chunk = `\r\n[terminal failed to start] ${failure.message}\r\n`;
        push(window, terminalChannels.onTerminalData, { ...from, chunk });
      }
      // A failed start counts as code 1, and an end without a code as 0.
      push(window, terminalChannels.onTerminalExit, { ...from, code: failure ? 1 : (code ?? 0) });
    });
  }

  // Removes the shell from the map before ending it. The handler in start then no longer finds it
  // there and stays quiet, so the page gets one exit at most, and none if silent.
  function stop(window: PageWindow, of: OfTerminal, isSilent: boolean): void {
    const shell = shellOf(window, of);
    if (!shell) return;
    const sessionId = idOf(of);
    shells.get(window)?.delete(sessionId);
    shell.end();
    if (!isSilent) push(window, terminalChannels.onTerminalExit, { sessionId, run: shell.run, code: 0 });
  }
}

const idOf = ({ sessionId }: OfTerminal): string => String(sessionId || 'main');
