/**
 * A place for one program at a time, whichever window starts it. The program has a terminal of its own and ends with
 * that window, with the host, or when any window stops it.
 */
import { type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { hearServers } from '../../preview/host/own-servers.ts';
import type { Program } from '../../processes/host/life.ts';
import { isReading } from '../../processes/host/list.ts';
import type { Command } from '../../processes/host/program.ts';
import { startInTerminal, type TerminalProgram } from '../../processes/host/terminal.ts';
import type { RunEnd, ScreenSize } from '../channels.ts';
import { hearOfChange } from './changed-since.ts';

interface SlotOptions {
  /** Resolves once the window shows it. */
  tellData(window: PageWindow, text: string): Promise<unknown>;
  tellExit(window: PageWindow, end: RunEnd): void;
  /** The path of a file that was changed since the program began: what runs is the old text. */
  tellOutdated(window: PageWindow, path: string): void;
  /** What is said when it is taken already, and when nothing is there to stop. */
  readonly taken: string;
  readonly empty: string;
}

export interface Launch {
  readonly command: Command;
  readonly folder: string;
  /** The file that runs, where it is known. */
  readonly file?: string | undefined;
  /** Beyond the person's own environment. */
  readonly env?: Readonly<Record<string, string>>;
  /** Why it cannot be started after all: told in its output. */
  readonly problem?: string | undefined;
  /** Runs once it has ended, however that was. */
  readonly clean?: () => void;
}

interface Held {
  readonly window: PageWindow;
  readonly life: AbortController;
  /** In ms since the epoch. */
  readonly since: number;
  isPrepared?: true;
  program?: Program & Partial<TerminalProgram>;
}

const CANNOT_START = 127;
/** As of a program that was asked to end. */
const STOPPED = 128 + 15;

export type Slot = ReturnType<typeof openSlot>;

export function openSlot({ taken, empty, tellData, tellExit, tellOutdated }: SlotOptions) {
  let held: Held | undefined;
  let last: Program | undefined;
  const inTurn = oneByOne();
  const sizes = new WeakMap<PageWindow, ScreenSize>();

  async function begin(
    window: PageWindow,
    prepare: (signal: AbortSignal) => Promise<Launch>,
  ): Promise<object> {
    if (held) throw new Refusal(held.window === window ? taken : `${taken} in another window`);
    const own = hold(window);
    const { signal } = own.life;
    try {
      const launch = await prepare(signal);
      if (signal.aborted) launch.clean?.();
      signal.throwIfAborted();
      own.isPrepared = true;
      follow(own, launch.file);
      // The answer goes out first.
      setImmediate(() => void run(own, launch));
      return {};
    } catch (error) {
      leave(own);
      throw signal.aborted ? new Refusal('Stopped') : error;
    }
  }

  async function run(own: Held, { command, folder, env = {}, problem, clean }: Launch): Promise<void> {
    const { window, life } = own;
    const say = (text: string) => tellData(window, text);
    let code: number | null = null;
    let reason = problem;
    // One that was stopped for this one may still hold its port.
    await last?.ended;
    if (!problem) {
      own.program = startInTerminal(command, {
        folder,
        env,
        owner: life.signal,
        onOutput: hearServers(say),
      });
      last = own.program;
      adjust(own);
      const end = await own.program.ended;
      code = end.code;
      reason = end.failure?.message;
    }
    clean?.();
    if (held !== own) return;
    leave(own);
    if (reason) void say(`[run error] ${reason}\r\n`);
    tellExit(window, { code: code ?? CANNOT_START });
  }

  function adjust({ window, program }: Held): void {
    const size = sizes.get(window);
    if (size) program?.resize?.(size.cols, size.rows);
  }

  function hold(window: PageWindow): Held {
    const own: Held = { window, life: new AbortController(), since: Date.now() };
    held = own;
    own.life.signal.addEventListener('abort', () => leave(own));
    window.onClosed(() => own.life.abort());
    return own;
  }

  function leave(own: Held): void {
    if (held !== own) return;
    held = undefined;
    forget();
  }

  let forget = () => {};
  function follow({ window, since }: Held, file: string | undefined): void {
    if (file) forget = hearOfChange(file, since, (path) => tellOutdated(window, path));
  }

  function stop(by?: PageWindow): object {
    if (!held) throw new Refusal(empty);
    const { window, life, isPrepared } = held;
    life.abort();
    // One that was being compiled hears it as its answer.
    if (isPrepared && window !== by) tellExit(window, { code: STOPPED, stopped: true });
    return {};
  }

  /** For a program without a terminal that runs already, where the place is free. Gives back what takes its output. */
  function take(window: PageWindow, program: Program, file?: string) {
    const own = Object.assign(hold(window), { isPrepared: true, program } as const);
    last = program;
    follow(own, file);
    own.life.signal.addEventListener('abort', program.end);
    void program.ended.then(({ code }) => {
      if (held !== own) return;
      leave(own);
      tellExit(window, { code: code ?? STOPPED });
    });
    return (text: string) => tellData(window, text.replace(/\r?\n/g, '\r\n'));
  }

  return {
    /**
     * `prepare` may take long, as a compiler does: its signal fires when that is stopped. One start follows another: who comes
     * meanwhile is told afterwards.
     */
    start: (window: PageWindow, prepare: (signal: AbortSignal) => Promise<Launch>): Promise<object> =>
      inTurn(() => begin(window, prepare)),
    take,
    isFree: () => !held,
    stop,
    ended: async () => void (await last?.ended),
    write(from: PageWindow, text: unknown): void {
      if (held?.window === from) held.program?.write(String(text ?? ''));
    },
    // It counts for whatever that window starts.
    resize(from: PageWindow, { cols, rows }: ScreenSize): void {
      sizes.set(from, { cols: Math.max(20, Number(cols) || 80), rows: Math.max(5, Number(rows) || 24) });
      if (held?.window === from) adjust(held);
    },
    isReading: async () => ({ isReading: held?.program && (await isReading(held.program)) }),
  };
}
