/** Programs in a terminal of their own: they draw, and hear of keys, mouse and size. */
import { createRequire } from 'node:module';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import type { IPty } from '@lydell/node-pty';
import { endGroup } from './groups.ts';
import { type LifeOptions, type Program, supervise } from './life.ts';
import { runProgram } from './program.ts';

interface TerminalOptions extends LifeOptions {
  readonly folder: string;
}

export interface TerminalProgram extends Program {
  resize(columns: number, rows: number): void;
  /** The command lines of what it has started and what still runs. */
  children(): Promise<string[]>;
}

/**
 * A moment after a program's end the component lets go of what it has not read yet, which a slow listener would miss:
 * it then reads the rest, at once.
 */
function readToEnd(pty: IPty): Pick<IPty, 'pause' | 'resume'> {
  const { _socket: socket } = pty as IPty & { readonly _socket: Socket };
  const destroy = socket.destroy.bind(socket);
  let isPaused = false;
  let isLast = false;
  socket.destroy = () => {
    if (!isPaused || isLast) return destroy();
    isLast = true;
    pty.resume();
    // What runs on in the background may hold it open.
    setTimeout(destroy, REST_MS);
    return socket;
  };
  return {
    pause() {
      if (isLast) return;
      isPaused = true;
      pty.pause();
    },
    resume() {
      isPaused = false;
      pty.resume();
    },
  };
}

const REST_MS = 200;

const SIZE = { cols: 120, rows: 30 };

/** Starts it and lets it run. Its end is that of a terminal window that closes: all that runs in it hears of it. */
export function startInTerminal(
  [program, ...args]: readonly [program: string, ...args: string[]],
  options: TerminalOptions,
): TerminalProgram {
  const { program: life, started } = supervise((env, { onOutput, onEnd }) => {
    const pty = loadPty().spawn(program, args, { name: 'xterm-256color', ...SIZE, cwd: options.folder, env });
    pty.onData((text) => onOutput(text, 'stdout'));
    // As shells count the signal that ended a program.
    pty.onExit(({ exitCode, signal }) => onEnd(signal ? 128 + signal : (exitCode ?? 0)));
    const reading = process.platform === 'win32' ? pty : readToEnd(pty);
    // The types leave it out.
    const hangUp = () => attempt(() => (pty as IPty & { destroy(): void }).destroy());
    return {
      pid: pty.pid,
      // It takes bytes as well, which its types do not say.
      write: (data) => attempt(() => pty.write(data as string)),
      resize: (columns: number, rows: number) => attempt(() => pty.resize(columns, rows)),
      pause: () => reading.pause(),
      resume: () => reading.resume(),
      async end() {
        const below = process.platform === 'win32' ? [] : await listBelow(pty.pid);
        hangUp();
        // Not every shell passes it on to what runs in its background.
        for (const group of new Set([pty.pid, ...below.map((each) => each.group)])) endGroup(group, 'SIGHUP');
      },
      kill: hangUp,
    };
  }, options);
  return {
    ...life,
    resize: (columns, rows) => void started.then((running) => running?.resize(columns, rows)),
    async children() {
      const running = await started;
      return running ? childrenOf(running.pid) : [];
    },
  };
}

/** Prompts start them and keep them beside the shell. */
const HELPERS = /gitstatusd|starship|oh-my-posh/;

const childrenOf = async (pid: number): Promise<string[]> =>
  (await listBelow(pid))
    .filter(({ parent, command }) => parent === pid && !HELPERS.test(command))
    .map(({ command }) => command);

interface Process {
  readonly pid: number;
  readonly parent: number;
  readonly group: number;
  readonly command: string;
}

/** What a process has started, and what that has started. */
async function listBelow(pid: number): Promise<Process[]> {
  const { stdout } = await runProgram(
    process.platform === 'win32'
      ? ['powershell', '-NoProfile', '-Command', WINDOWS_LIST]
      : ['ps', '-A', '-o', 'pid=', '-o', 'ppid=', '-o', 'pgid=', '-o', 'args='],
    { folder: tmpdir(), limitMs: 5_000 },
  );
  const all = stdout.split('\n').flatMap((line): Process[] => {
    const [, id, parent, group, command = ''] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.+?)\s*$/.exec(line) ?? [];
    if (!command || command.endsWith('<defunct>')) return [];
    return [{ pid: Number(id), parent: Number(parent), group: Number(group), command }];
  });
  const below = (parent: number): Process[] =>
    all.filter((each) => each.parent === parent).flatMap((each) => [each, ...below(each.pid)]);
  return below(pid);
}

/** It knows no groups. */
const WINDOWS_LIST =
  'Get-CimInstance Win32_Process | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) 0 $($_.Name)" }';

/** Loaded with the first terminal: a system without its binary still has all the rest. */
const loadPty = () => createRequire(import.meta.url)('@lydell/node-pty') as typeof import('@lydell/node-pty');

/** For what may fail because the program has just ended. */
function attempt(action: () => void): void {
  try {
    action();
  } catch {
    // Its end is on its way.
  }
}
