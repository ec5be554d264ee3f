/** Programs in a terminal of their own: they draw, and hear of keys, mouse and size. */
import type { SpawnOptions } from 'node:child_process';
import { closeSync, constants, openSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Socket } from 'node:net';
import { join } from 'node:path';
import type { IPty } from '@lydell/node-pty';
import spawn from 'cross-spawn';
import { argumentsForCmd, programPath } from '../../../search-path.ts';
import { endGroup } from './groups.ts';
import { type LifeOptions, type Program, supervise } from './life.ts';
import { listBelow } from './list.ts';
import type { Command } from './program.ts';

export interface TerminalProgram extends Program {
  resize(columns: number, rows: number): void;
  /** The command lines of what it has started and what still runs. */
  children(): Promise<string[]>;
}

/** What the component's types leave out. */
interface Pty extends IPty {
  readonly _socket: Socket;
  /** Path of the program's end of the terminal. */
  readonly _pty: string;
  destroy(): void;
}

/**
 * When a program has ended and nobody else has its end of the terminal open, the system drops what was not read yet,
 * and so does the component 200 ms later: the last words of a program, where the host or a listener is busy. So we hold
 * it open, and let go once there is nothing left to read.
 */
function readToEnd(pty: Pty) {
  const { _socket: socket } = pty;
  const held = attempt(() => openSync(pty._pty, constants.O_RDWR | constants.O_NOCTTY));
  if (held !== undefined) socket.once('close', () => closeSync(held));
  const destroy = socket.destroy.bind(socket);
  let hasEnded = false;
  let isPaused = false;
  let hasRead = false;
  pty.onData(() => (hasRead = true));

  function readRest(roundsLeft: number): void {
    hasRead = false;
    // Between the two the host reads what is there.
    setTimeout(() => {
      setImmediate(() => {
        if (isPaused) readRest(roundsLeft);
        else if (hasRead && roundsLeft) readRest(roundsLeft - 1);
        else destroy();
      });
    }, ROUND_MS);
  }

  // The component sets it when the program has ended.
  Object.defineProperty(pty, '_boundClose', {
    get: () => hasEnded,
    set() {
      hasEnded = true;
      readRest(MOST_ROUNDS);
    },
  });
  socket.destroy = () => (hasEnded ? socket : destroy());
  return {
    pause() {
      isPaused = true;
      pty.pause();
    },
    resume() {
      isPaused = false;
      pty.resume();
    },
    hangUp() {
      socket.destroy = destroy;
      pty.destroy();
    },
  };
}

const asItIs = (pty: Pty): ReturnType<typeof readToEnd> => ({
  pause: () => pty.pause(),
  resume: () => pty.resume(),
  hangUp: () => pty.destroy(),
});

const ROUND_MS = 10;
/** What runs on in the background may never fall silent. */
const MOST_ROUNDS = 100;

const SIZE = { cols: 120, rows: 30 };

/** As the build has put it there: a shell may outlive the host, and still reads it. */
const INPUTRC = join(import.meta.dirname, '..', 'page', 'inputrc');

/** Starts it and lets it run. Its end is that of a terminal window that closes: all that runs in it hears of it. */
export function startInTerminal(command: Command, options: LifeOptions): TerminalProgram {
  const { program: life, started } = supervise((env, { onOutput, onEnd }) => {
    const size = { name: 'xterm-256color', ...SIZE };
    const [program, args] =
      typeof command === 'string' ? inShell(command, options.folder) : asWritten(command, env);
    const pty = loadPty().spawn(programPath(program, env), args, {
      ...size,
      cwd: options.folder,
      env: { INPUTRC, ...env },
    }) as Pty;
    pty.onData((text) => onOutput(text, 'stdout'));
    // As shells count the signal that ended a program.
    pty.onExit(({ exitCode, signal }) => onEnd(signal ? 128 + signal : (exitCode ?? 0)));
    const line = process.platform === 'win32' ? asItIs(pty) : readToEnd(pty);
    const hangUp = () => attempt(line.hangUp);
    return {
      pid: pty.pid,
      // It takes bytes as well, which its types do not say.
      write: (data) => attempt(() => pty.write(data as string)),
      resize: (columns: number, rows: number) => attempt(() => pty.resize(columns, rows)),
      pause: line.pause,
      resume: line.resume,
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

/** The component puts spaces alone in quotes, and where Windows runs a batch file, "R&D" would be two commands. */
function asWritten(
  [program, ...args]: Exclude<Command, string>,
  env: NodeJS.ProcessEnv,
): [string, string[] | string] {
  const { command, args: parts, options } = parse(programPath(program, env), args, {});
  return [command, options.windowsVerbatimArguments ? parts.join(' ') : parts];
}

interface Parsed {
  readonly command: string;
  readonly args: string[];
  readonly options: SpawnOptions;
}

/** What its types leave out. */
const { _parse: parse } = spawn as unknown as {
  _parse(command: string, args: string[], options: SpawnOptions): Parsed;
};

const inShell = (line: string, folder: string): [string, string[] | string] =>
  process.platform === 'win32'
    ? ['cmd.exe', argumentsForCmd(line, folder, process.env)]
    : // A login shell would begin the search path anew, and lose what the person's own shell has added to it.
      [process.env.SHELL || 'bash', ['-c', line]];

/** Prompts start them and keep them beside the shell. */
const HELPERS = /gitstatusd|starship|oh-my-posh/;

const childrenOf = async (pid: number): Promise<string[]> =>
  (await listBelow(pid))
    .filter(({ parent, command }) => parent === pid && !HELPERS.test(command))
    .map(({ command }) => command);

/** Loaded with the first terminal: a system without its binary still has all the rest. */
const loadPty = () => createRequire(import.meta.url)('@lydell/node-pty') as typeof import('@lydell/node-pty');

/** For what may fail because the program has just ended. */
function attempt<T>(action: () => T): T | undefined {
  try {
    return action();
  } catch {
    // Its end is on its way.
    return undefined;
  }
}
