/** Debugging a program file of the open folder. The host has one session at a time. */
import { push, request, send } from '../../bridge/channel.ts';

export interface Breakpoint {
  readonly filePath: string;
  /** 1-based. */
  readonly line: number;
}

export interface DebugStart {
  /** The id of one of the `DEBUGGERS`. */
  readonly runtime: string;
  readonly targetPath: string;
  /** For the program, separated by white space. */
  readonly args?: string;
  readonly breakpoints: readonly Breakpoint[];
  readonly watches: readonly string[];
}

/** What moves a program on, and what stops it where it is. */
export type DebugAction = 'cont' | 'over' | 'into' | 'out' | 'pause';

export interface StackFrame {
  readonly name: string;
  /** Empty where the program waits within the language itself. */
  readonly path: string;
  readonly line: number;
  /** Of a caller, where the debugger tells them. */
  readonly variables?: readonly Value[];
}

export interface Value {
  readonly name: string;
  /** As the language writes it. */
  readonly value: string;
  /** There is no value: `value` says why. */
  readonly isError?: boolean;
}

/** Where a program stands, and what it knows there. */
export interface Stop {
  /** The innermost first; never empty. */
  readonly frames: readonly StackFrame[];
  /** Those of the innermost function. */
  readonly variables: readonly Value[];
  readonly watches: readonly Value[];
  /** It stands where it has failed: from there it only ends. */
  readonly hasFailed?: boolean;
}

export type DebugEvent =
  | { readonly type: 'output'; readonly chunk: string }
  | { readonly type: 'paused'; readonly stop: Stop }
  | { readonly type: 'running' }
  /** `code` is null where the debugger does not tell how the program ended. */
  | { readonly type: 'exit'; readonly code: number | null; readonly stopped?: true };

export const debugChannels = {
  /** Answers before the first event. The program waits at its first line. */
  debugStart: request<DebugStart, Pick<DebugStart, 'runtime'>>('ide:debug-start', 'as is'),
  debugCommand: request<{ action: DebugAction }>('ide:debug-command', 'as is'),
  debugStop: request('ide:debug-stop'),
  /** A line for the program, or for the debugger while the program is paused. */
  debugInput: send<{ line: string }>('ide:debug-input', 'or empty'),
  /** Whether the program waits for a line, where the system tells. */
  debugIsReading: request<void, { isReading: boolean | 'at work' | undefined }>('ide:debug-is-reading'),
  /** Count from now on; a paused session tells the watches' values at once. */
  debugFollow: send<Pick<DebugStart, 'breakpoints' | 'watches'>>('ide:debug-follow', 'or empty'),
  onDebugEvent: push<DebugEvent>('ide:debug-event', 'as is'),
};
