/**
 * The one way to run a program. It finds what the person's own shell finds, never what merely lies in the open folder
 * (`src/search-path.ts`), and ends with its owner and with all that it has started:
 *
 *     const { code, stdout } = await runProgram(['git', 'status', '--short'], { folder });
 *     const server = startProgram('npm run dev', { folder, owner: window, onOutput: show });
 *
 * `startInTerminal` (`terminal.ts`) gives it a terminal of its own.
 */
import spawn from 'cross-spawn';
import { programPath, withoutCurrentFolder } from '../../../search-path.ts';
import type { Environment } from './environment.ts';
import { endGroup, PATIENCE_MS, signalGroup } from './groups.ts';
import {
  type LifeOptions,
  type Listener,
  type Program,
  type ProgramEnd,
  type Running,
  supervise,
} from './life.ts';

/** A program with its arguments, which reach it as they are; or, as a text, a line for the system's shell. */
export type Command = string | readonly [program: string, ...args: string[]];

interface ProgramOptions extends LifeOptions {
  /** All that it gets to read; without it, `write` goes on giving it more. */
  readonly input?: string;
  /** Of what it prints. With "latin1" there is a character for each byte. */
  readonly encoding?: 'utf8' | 'latin1';
}

/** Starts it and lets it run. */
export const startProgram = (command: Command, options: ProgramOptions): Program =>
  supervise((env, listener) => open(command, env, options, listener), options).program;

export interface ProgramResult extends ProgramEnd {
  readonly stdout: string;
  readonly stderr: string;
}

/** Characters of each kind of output; a program that writes more is ended, and the result says so. */
const MOST_OUTPUT = 64 * 1024 * 1024;

/** Runs it to its end and collects what it says. Never fails: the result tells what went wrong. */
export async function runProgram(command: Command, options: ProgramOptions): Promise<ProgramResult> {
  const output = { stdout: '', stderr: '' };
  let failure: Error | undefined;
  const program = startProgram(command, {
    input: '',
    ...options,
    onOutput(text, stream) {
      output[stream] += text;
      if (output[stream].length <= MOST_OUTPUT) return options.onOutput?.(text, stream);
      failure = new Error('It wrote more than can be kept.');
      program.end();
    },
  });
  const end = await program.ended;
  return { ...end, ...(failure && { failure }), ...output };
}

function open(
  command: Command,
  env: Environment,
  { folder, input, encoding = 'utf8' }: ProgramOptions,
  { onOutput, onEnd }: Listener,
): Running {
  const [program, ...args] =
    typeof command === 'string' ? [command] : [programPath(command[0], env), ...command.slice(1)];
  const child = spawn(program, args, {
    shell: typeof command === 'string',
    cwd: folder,
    env: withoutCurrentFolder(env),
    // Some programs take an open but silent input for what they are to work on.
    stdio: [input === '' ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    windowsHide: true,
    // A group of its own, so that it can be ended with all that it has started.
    detached: process.platform !== 'win32',
  });
  const { stdin, stdout, stderr, pid } = child;
  stdout?.setEncoding(encoding).on('data', (text: string) => onOutput(text, 'stdout'));
  stderr?.setEncoding('utf8').on('data', (text: string) => onOutput(text, 'stderr'));
  // It need not read what it is given.
  stdin?.on('error', () => {});
  if (input) stdin?.end(input);

  child.on('error', (error) => {
    if (pid === undefined) onEnd(null, error);
  });
  child.on('close', (code) => {
    if (pid !== undefined) onEnd(code);
  });

  const kill = () => {
    if (process.platform !== 'win32') signalGroup(pid!, 'SIGKILL');
    else {
      const end = ['/pid', String(pid), '/T', '/F'];
      spawn(programPath('taskkill'), end, { stdio: 'ignore', windowsHide: true });
    }
  };
  return {
    pid: pid!,
    write: (data) => void (stdin?.writable && stdin.write(data)),
    pause() {
      stdout?.pause();
      stderr?.pause();
    },
    resume() {
      stdout?.resume();
      stderr?.resume();
    },
    kill,
    end() {
      if (process.platform === 'win32') return kill();
      endGroup(pid!, 'SIGTERM');
      // What has left the group may still hold them open.
      const patience = setTimeout(() => {
        stdout?.destroy();
        stderr?.destroy();
      }, PATIENCE_MS);
      child.once('close', () => clearTimeout(patience));
    },
  };
}
