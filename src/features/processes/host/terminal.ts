/** Programs in a terminal of their own: they draw, and hear of keys, mouse and size. */
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import type { IPty } from '@lydell/node-pty';
import { type LifeOptions, type Program, supervise } from './life.ts';
import { runProgram } from './program.ts';

export interface TerminalOptions extends LifeOptions {
  readonly folder: string;
}

export interface TerminalProgram extends Program {
  resize(columns: number, rows: number): void;
  /** The command lines of what it has started and what still runs. */
  children(): Promise<string[]>;
}

const SIZE = { cols: 120, rows: 30 };

/** Starts it and lets it run. To end it hangs up, like a terminal window that closes: all that runs in it is told. */
export function startInTerminal(
  [program, ...args]: readonly [program: string, ...args: string[]],
  options: TerminalOptions,
): TerminalProgram {
  const { program: life, started } = supervise((env, { onOutput, onEnd }) => {
    const pty = loadPty().spawn(program, args, { name: 'xterm-256color', ...SIZE, cwd: options.folder, env });
    pty.onData((text) => onOutput(text, 'stdout'));
    pty.onExit(({ exitCode }) => onEnd(exitCode ?? 0));
    // The types leave it out.
    const hangUp = () => attempt(() => (pty as IPty & { destroy(): void }).destroy());
    return {
      pid: pty.pid,
      // It takes bytes as well, which its types do not say.
      write: (data) => attempt(() => pty.write(data as string)),
      resize: (columns: number, rows: number) => attempt(() => pty.resize(columns, rows)),
      pause: () => pty.pause(),
      resume: () => pty.resume(),
      end: hangUp,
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

async function childrenOf(pid: number): Promise<string[]> {
  const { stdout } = await runProgram(
    process.platform === 'win32'
      ? ['powershell', '-NoProfile', '-Command', WINDOWS_LIST]
      : ['ps', '-A', '-o', 'pid=', '-o', 'ppid=', '-o', 'args='],
    { folder: tmpdir(), limitMs: 5_000 },
  );
  return stdout.split('\n').flatMap((line) => {
    const [, parent, command = ''] = /^\s*\d+\s+(\d+)\s+(.+?)\s*$/.exec(line) ?? [];
    return Number(parent) === pid && !HELPERS.test(command) && !command.endsWith('<defunct>')
      ? [command]
      : [];
  });
}

const WINDOWS_LIST =
  'Get-CimInstance Win32_Process | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.Name)" }';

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
