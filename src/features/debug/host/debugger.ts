/** What a session has to know of a command-line debugger. */
import type { Runtime } from '../../run/runtimes.ts';
import type { Breakpoint, DebugAction, Stop } from '../channels.ts';

/** Begins the answer to a question of ours; JSON follows to the end of the line. */
export const MARKER = '__KUV_VAR__:';

export interface Launch {
  readonly command: readonly [program: string, ...args: string[]];
  /** In which it runs, where that is not the open one. */
  readonly folder?: string;
  /** Lets the program begin, where it does not stand at its first line by itself. */
  readonly begin?: string;
  /**
   * Takes a line for the running program, where that does not read what its debugger does, and gives back what the
   * debugger is to be told for it. Null where there is no way to the program.
   */
  readonly handOn?: ((line: string) => string | undefined) | null;
  /** Runs once it has ended. */
  readonly clean?: () => void;
}

export interface Debugger {
  readonly launch: (target: string, args: readonly string[]) => Launch | Promise<Launch>;
  /** With what its output ends while it takes commands. */
  readonly prompt: string;
  /** Other threads of the program go on meanwhile, and may speak behind the prompt. */
  readonly goesOn?: true;
  /** From its first question on this begins each line for the debugger: all others are the program's. */
  readonly mark?: string;
  /** Whether what it has said since the program went on, up to its prompt, tells of a stop: others speak only while it stands. */
  readonly isStop?: (output: string) => boolean;
  /** Also with a step over. */
  readonly entersFunctions?: boolean;
  /** Whether a step has only come to the end of a function, where it goes on by itself. */
  readonly isAtReturn?: (output: string) => boolean;
  /** Where it begins to show a stop within the language itself: nobody stays there. */
  readonly findInner?: (output: string) => number;
  /**
   * Where its output tells that the program has ended: what follows is of no use to anybody. Without a code the debugger
   * itself ends with that of the program.
   */
  readonly findEnd: (output: string) => { readonly index: number; readonly code?: number | null } | undefined;
  /** What it comes with, where that is not the language's own package. */
  readonly packages?: Runtime['packages'];
  /** What its prompt is told for a line that the person types there, where it takes no expressions. */
  readonly commandFor?: (line: string) => string;
  /** Bytes, where its prompt takes no more than that. */
  readonly longestCommand?: number;

  // Lines for its prompt. The first two are answered behind the marker, `look` with a `Stop` or null.
  readonly setBreakpoints: (breakpoints: readonly Breakpoint[]) => string;
  readonly look: (watches: readonly string[]) => string;
  /** Sets them without its prompt, for the threads that begin from now on. */
  readonly setLater?: (breakpoints: readonly Breakpoint[]) => void;
  readonly env?: Readonly<Record<string, string>>;
  /** What it adds to each piece that the program says. */
  readonly filler?: RegExp;
  /** What else it says when it is asked. */
  readonly noise?: RegExp;
  /** Where the answer to `look` is not yet a `Stop`; `said` is what came along with it. */
  readonly readStop?: (answer: unknown, said: string) => Stop;
  readonly actions: Readonly<Partial<Record<DebugAction, string>>>;
  readonly quit: string;
}
