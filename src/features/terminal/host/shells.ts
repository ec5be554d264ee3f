/** Runs the shells behind the terminals. Each belongs to the page that started it and ends with it. */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { homedir } from 'node:os';
import type { IPty } from '@lydell/node-pty';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { type OfTerminal, type ShellStart, terminalChannels } from '../channels.ts';
import { getTerminalLaunch } from './launch.ts';

/** So much output on its way to the page, in characters, lets a shell wait. */
const MOST_UNCONFIRMED = 1024 * 1024;
/** The browser takes a message of more than 64 kB in parts, which costs the page far more. */
const PIECE = 46 * 1024;

interface Shell {
  readonly pty: IPty;
  readonly run: number | undefined;
  /** Ends it and what runs in it; nothing more is heard of it. */
  readonly end: () => void;
}

export function registerTerminals({ bridge }: { readonly bridge: Bridge }): void {
  const { listen, push, deliver } = bridge;
  const shells = new WeakMap<PageWindow, Map<string, Shell>>();

  listen(terminalChannels.startTerminal, (payload, window) => start(window, payload));
  listen(terminalChannels.stopTerminal, (payload, window) => stop(window, payload, payload.silent === true));
  listen(terminalChannels.restartTerminal, (payload, window) => {
    stop(window, payload, false);
    start(window, payload);
  });
  listen(terminalChannels.sendTerminalInput, (payload, window) => {
    const input = typeof payload === 'string' ? { data: payload } : payload;
    const data = String(input.data ?? '');
    // It takes bytes as well, which its types do not say.
    const sent = input.isBinary ? (Buffer.from(data, 'latin1') as unknown as string) : data;
    if (data) attempt(() => shellOf(window, input)?.pty.write(sent));
  });
  listen(terminalChannels.resizeTerminal, (payload, window) => {
    const cols = Math.max(20, Number(payload.cols) || 80);
    const rows = Math.max(5, Number(payload.rows) || 24);
    attempt(() => shellOf(window, payload)?.pty.resize(cols, rows));
  });

  const shellOf = (window: PageWindow, of: OfTerminal) => shells.get(window)?.get(idOf(of));

  function start(window: PageWindow, payload: ShellStart): void {
    const sessionId = idOf(payload);
    const from = { sessionId, run: payload.run };
    const own = shells.get(window) ?? new Map<string, Shell>();
    if (!shells.has(window)) {
      shells.set(window, own);
      window.onClosed(() => own.forEach(({ end }) => void end()));
    }
    if (own.has(sessionId)) return;
    try {
      const shell = startShell(payload, {
        onOutput: (chunk) => deliver(window, terminalChannels.onTerminalData, { ...from, chunk }),
        onExit(code) {
          own.delete(sessionId);
          push(window, terminalChannels.onTerminalExit, { ...from, code });
        },
      });
      own.set(sessionId, shell);
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      const chunk = `\r\n[terminal failed to start] ${reason}\r\n`;
      push(window, terminalChannels.onTerminalData, { ...from, chunk });
      push(window, terminalChannels.onTerminalExit, { ...from, code: 1 });
    }
  }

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

interface ShellEvents {
  /** Resolves once the page has shown the piece. */
  readonly onOutput: (chunk: string) => Promise<void>;
  readonly onExit: (code: number) => void;
}

function startShell({ profile = '', run }: ShellStart, { onOutput, onExit }: ShellEvents): Shell {
  const { platform, env } = process;
  const { shell, args } = getTerminalLaunch(profile, { platform, env, exists: existsSync });
  const cwd = activeWorkspace() || homedir();
  const pty = loadPty().spawn(shell, args, { name: 'xterm-256color', cols: 120, rows: 30, cwd, env });

  let unsent = '';
  let unconfirmed = 0;
  const send = () => {
    const chunk = unsent;
    unsent = '';
    unconfirmed += chunk.length;
    void onOutput(chunk).then(() => {
      unconfirmed -= chunk.length;
      relay();
    });
  };
  const relay = () => {
    // The first piece goes at once; what follows closely is put together, which shows far sooner.
    const hasRoom = unconfirmed + unsent.length <= MOST_UNCONFIRMED;
    if (unsent && (unconfirmed === 0 || (hasRoom && unsent.length >= PIECE))) send();
    if (unsent.length < PIECE) pty.resume();
    else pty.pause();
  };
  const listeners = [
    pty.onData((data) => {
      unsent += data;
      relay();
    }),
    pty.onExit(({ exitCode }) => {
      if (unsent) send();
      onExit(exitCode ?? 0);
    }),
  ];
  return {
    pty,
    run,
    end() {
      for (const listener of listeners) listener.dispose();
      unsent = '';
      // Hangs up like a closed terminal window: all that runs in it is told. The types leave it out.
      attempt(() => (pty as IPty & { destroy(): void }).destroy());
    },
  };
}

/** Loaded with the first terminal: a system without its binary still has all the rest. */
const loadPty = () => createRequire(import.meta.url)('@lydell/node-pty') as typeof import('@lydell/node-pty');

/** For what may fail because the shell has just ended. */
function attempt(action: () => void): void {
  try {
    action();
  } catch {
    // Its end is on its way to the page.
  }
}
