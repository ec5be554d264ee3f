/** How long a program may run: until it ends by itself, its time is up, or what it belongs to has gone. */
import type { PageWindow } from '../../../bridge/host/bridge.ts';
import { withoutEmptyPlaces } from '../../../search-path.ts';
import { activePlace, activeWorkspace, onWorkspaceChange } from '../../workspace/host/active.ts';
import { type Environment, personalEnvironment } from './environment.ts';
import { groupsGone } from './groups.ts';
import { paceOutput, type Stream, type TakeOutput } from './pace.ts';

/** A window, the open folder, or whoever asked, for as long as they wait. What belongs to nobody outlives the host. */
export type Owner = PageWindow | 'folder' | 'nobody' | AbortSignal;

export interface LifeOptions {
  /** In which it runs. */
  readonly folder: string;
  /** Beyond the person's own environment. */
  readonly env?: Readonly<Record<string, string>>;
  /** With what it ends; without an owner it is the host. */
  readonly owner?: Owner;
  readonly limitMs?: number;
  /** Hears each piece as it comes. Where it gives back a promise, the program waits for a slow listener. */
  readonly onOutput?: TakeOutput;
}

export interface Program {
  /** What has been written to an ended program is dropped. */
  write(data: string | Buffer): void;
  /** Ends it with all that it has started; nothing more is heard of it. */
  end(): void;
  /** From now on it has no time limit, and no owner with which it ends. */
  letRun(): void;
  /** Undefined when it never ran. */
  pid(): Promise<number | undefined>;
  /** Resolves after its last output, however it ended. */
  readonly ended: Promise<ProgramEnd>;
}

export interface ProgramEnd {
  /** Null when it could not be started, and when a signal ended it; in a terminal 128 and the signal's number then. */
  readonly code: number | null;
  /** Why it could not be started; its `code` is "ENOENT" for a program that is not there. */
  readonly failure?: NodeJS.ErrnoException;
  readonly hasTimedOut: boolean;
}

/** A program of either kind once it runs. */
export interface Running {
  readonly pid: number;
  write(data: string | Buffer): void;
  pause(): void;
  resume(): void;
  /** Asks it and its children to end, and makes them after a moment. */
  end(): void;
  /** Ends them at once. */
  kill(): void;
}

export interface Listener {
  onOutput(text: string, stream: Stream): void;
  onEnd(code: number | null, failure?: Error): void;
}

/** Those that end with the host. */
const programs = new Map<Program, Running>();
process.once('exit', () => {
  for (const running of programs.values()) running.kill();
});

/** Ends all that runs, in good order. */
export async function endPrograms(): Promise<void> {
  const ending = [...programs.keys()];
  for (const program of ending) program.end();
  await Promise.all(ending.map(({ ended }) => ended));
  await groupsGone();
}

/** Starts a program with `start` and looks after it. Also gives it as it runs; undefined when it never did. */
export function supervise<R extends Running>(
  start: (env: Environment, listener: Listener) => R,
  { folder, env, owner, limitMs, onOutput }: LifeOptions,
): { program: Program; started: Promise<R | undefined> } {
  const life = owner && owner !== 'nobody' ? lifeOf(owner) : undefined;
  let running: R | undefined;
  let isHeard = true;
  let hasTimedOut = false;
  let limit: NodeJS.Timeout | undefined;
  let settle: (end: ProgramEnd) => void;
  const ended = new Promise<ProgramEnd>((resolve) => (settle = resolve));

  const over = (code: number | null, failure?: Error) => {
    clearTimeout(limit);
    life?.removeEventListener('abort', program.end);
    programs.delete(program);
    running = undefined;
    settle({ code, hasTimedOut, ...(failure && { failure }) });
  };

  async function run(): Promise<R | undefined> {
    const own = await personalEnvironment();
    if (!isHeard) return void over(null);
    // It refuses where the open folder leads elsewhere by now.
    if (folder === activeWorkspace()) activePlace();
    const output = paceOutput((text, stream) => isHeard && onOutput?.(text, stream), {
      pause: () => running?.pause(),
      resume: () => running?.resume(),
    });
    running = start(withoutEmptyPlaces({ ...own, ...env }), {
      onOutput: output.push,
      onEnd(code, failure) {
        output.flush();
        over(code, failure);
      },
    });
    if (owner !== 'nobody') programs.set(program, running);
    if (limitMs) {
      limit = setTimeout(() => {
        hasTimedOut = true;
        running?.end();
      }, limitMs);
    }
    return running;
  }

  const program: Program = {
    write: (data) => void started.then((running) => running?.write(data)),
    end() {
      isHeard = false;
      // Once it has ended, its number may belong to another.
      void started.then(() => running?.end());
    },
    letRun() {
      clearTimeout(limit);
      life?.removeEventListener('abort', program.end);
    },
    pid: async () => (await started)?.pid,
    ended,
  };
  const started = run().catch((error) => void over(null, error));
  if (life?.aborted) program.end();
  else life?.addEventListener('abort', program.end);
  return { program, started };
}

const windows = new WeakMap<PageWindow, AbortSignal>();
let openFolder = new AbortController();
onWorkspaceChange(({ from, to, isAdopted }) => {
  if (from === to || isAdopted) return;
  openFolder.abort();
  openFolder = new AbortController();
});

function lifeOf(owner: Exclude<Owner, 'nobody'>): AbortSignal {
  if (owner === 'folder') return openFolder.signal;
  if (owner instanceof AbortSignal) return owner;
  const known = windows.get(owner);
  if (known) return known;
  const window = new AbortController();
  windows.set(owner, window.signal);
  owner.onClosed(() => window.abort());
  return window.signal;
}
