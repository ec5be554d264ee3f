/** What a session has to know of a command-line debugger. */
import type { Runtime } from '../../run/runtimes.ts';
import type { Breakpoint, DebugAction, Stop } from '../channels.ts';

/** Begins the answer to a question of ours; JSON follows to the end of the line. */
export const MARKER = '__KUV_VAR__:';

export interface Debugger {
  readonly command: (
    target: string,
    args: readonly string[],
  ) => readonly [program: string, ...args: string[]];
  /** With what its output ends while it takes commands. */
  readonly prompt: string;
  /** Whether what it has said since the program went on, up to its prompt, tells of a stop. */
  readonly isStop: (output: string) => boolean;
  /**
   * Where its output tells that the program has ended: what follows is of no use to anybody. Without a code the debugger
   * itself ends with that of the program.
   */
  readonly findEnd: (output: string) => { readonly index: number; readonly code?: number | null } | undefined;
  /** What it comes with, where that is not the language's own package. */
  readonly packages?: Runtime['packages'];
  /** Whether the program can read what is typed while it runs. */
  readonly givesInput: boolean;

  // Lines for its prompt. The first two are answered behind the marker, `look` with a `Stop` or null.
  readonly setBreakpoints: (breakpoints: readonly Breakpoint[]) => string;
  readonly look: (watches: readonly string[]) => string;
  readonly env?: Readonly<Record<string, string>>;
  /** What else it says when it is asked. */
  readonly noise?: RegExp;
  /** Lets the program begin, where it does not stand at its first line by itself. */
  readonly begin?: string;
  /** Where the answer to `look` is not yet a `Stop`. */
  readonly readStop?: (answer: unknown) => Stop;
  readonly actions: Readonly<Partial<Record<DebugAction, string>>>;
  readonly quit: string;
}
