/** Running a program file of the open folder and its tasks, one at a time each, and the servers that the agent leaves running. */
import { push, request, send } from '../../bridge/channel.ts';
import type { MayAsk } from '../consent/channels.ts';

export interface RunTarget {
  /** The id of one of the `RUNTIMES`. */
  readonly runtime: string;
  readonly targetPath: string;
}

export interface RunStart extends RunTarget {
  /** For the program, separated by white space. */
  readonly args?: string;
}

export interface ScreenSize {
  readonly cols: number;
  readonly rows: number;
}

export interface RunEnd {
  /** 128 and the signal's number when a signal ended it; 127 when it could not be started. */
  readonly code: number;
  /** Somebody has stopped it at another window. */
  readonly stopped?: true;
}

/** Each server that the agent has left running has a place of its own, known by its number. */
export interface ServerPlace {
  readonly place: number;
}

/** What a window hears of such a place, in its order. */
export type ServerNews = ServerPlace &
  (
    | { readonly command: string }
    /** Output as the program wrote it. The host waits until the page is done with each piece. */
    | { readonly text: string }
    | { readonly end: RunEnd }
    | { readonly outdated: string }
  );

export interface PackageResult {
  readonly message: string;
  readonly kind: string;
  readonly platform: string;
  readonly packageDir: string;
  /** Empty when no archive could be made. */
  readonly zipPath: string;
  /** What one starts or opens. */
  readonly artifactPath: string;
  /** What happened along the way. */
  readonly notes: readonly string[];
  /** What lies beside the program, and is not named in it. */
  readonly leftOut: readonly string[];
  /** There were more files than a package takes. */
  readonly isCut: boolean;
}

export const runChannels = {
  /**
   * Answers before the first output is pushed; a language that is compiled is compiled first.
   */
  runStart: request<RunStart>('ide:run-start', 'as is'),
  /** Nothing more is heard of what this has stopped. */
  runStop: request('ide:run-stop'),
  runValidate: request<RunTarget, { valid: boolean }>('ide:run-validate', 'as is'),
  /** Whether a program takes another file in, itself or through a third one. */
  runHasPart: request<{ program: string; path: string }, { isPart: boolean }>('ide:run-has-part', 'as is'),
  /** Fails where the folder would have something start along with a program. */
  runMayStart: request<RunTarget, MayAsk>('ide:run-may-start', 'as is'),
  /** The same for a command that somebody enters, the agent for example, or for the shell itself where it is empty. */
  shellMayStart: request<{ command: string }, MayAsk>('ide:shell-may-start', 'as is'),
  pickRunTarget: request<void, { targetPath: string }>('ide:pick-run-target'),
  /** What the person types for the program; "\r" is Enter. */
  runInput: send<{ text: string }>('ide:run-input', 'or empty'),
  runResize: send<ScreenSize>('ide:run-resize', 'or empty'),
  /** Whether it waits for a line, as far as the system tells. */
  runIsReading: request<void, { isReading: boolean | 'at work' | undefined }>('ide:run-is-reading'),
  /** Output as the program wrote it. The host waits until the page is done with each piece. */
  onRunData: push<string>('ide:run-data', 'as is'),
  onRunExit: push<RunEnd>('ide:run-exit', 'as is'),
  /** The path of a file that was changed since the program began: what runs is the old text. */
  onRunOutdated: push<string>('ide:run-outdated', 'as is'),

  /**
   * `runtime` may also be "web"; `also` are files that the last package has `leftOut`, and that are to be in this one. Answers once the package is there, and shows it in the
   * system's file manager.
   */
  packageProject: request<RunTarget & { also?: readonly string[] }, PackageResult>(
    'ide:package-project',
    'as is',
  ),

  /** A line for the person's own shell. The rest is as for a run. */
  taskStart: request<{ command: string }>('ide:task-start', 'as is'),
  taskStop: request('ide:task-stop'),
  taskInput: send<{ text: string }>('ide:task-input', 'or empty'),
  taskResize: send<ScreenSize>('ide:task-resize', 'or empty'),
  onTaskData: push<string>('ide:task-data', 'as is'),
  onTaskExit: push<RunEnd>('ide:task-exit', 'as is'),
  onTaskOutdated: push<string>('ide:task-outdated', 'as is'),

  onServerNews: push<ServerNews>('ide:server-news', 'as is'),
  /** Runs its line anew. */
  serverStart: request<ServerPlace>('ide:server-start', 'as is'),
  serverStop: request<ServerPlace>('ide:server-stop', 'as is'),
  serverInput: send<ServerPlace & { text: string }>('ide:server-input', 'or empty'),
  serverResize: send<ServerPlace & ScreenSize>('ide:server-resize', 'or empty'),
};
