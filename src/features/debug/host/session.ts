/** One program under its debugger: where it stands, and how it goes on from there. */
import { existsSync, realpathSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import type { PageWindow } from '../../../bridge/host/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { hearServers } from '../../preview/host/own-servers.ts';
import { isReading } from '../../processes/host/list.ts';
import { startProgram } from '../../processes/host/program.ts';
import type { DebugAction, DebugEvent, DebugStart, StackFrame, Stop } from '../channels.ts';
import type { Debugger, Launch } from './debugger.ts';
import { openTalk } from './talk.ts';

type Followed = Pick<DebugStart, 'breakpoints' | 'watches'>;

interface SessionOptions extends Followed {
  readonly debug: Debugger;
  readonly launch: Launch;
  /** Its debugger, as a sentence; empty where we do not know. */
  readonly howToInstall: string;
  readonly folder: string;
  readonly window: PageWindow;
  /** A promise that it gives back holds up the program's output. */
  readonly tell: (event: DebugEvent) => Promise<unknown> | undefined;
}

interface Look extends Stop {
  /** None of the person's code. */
  readonly isWithin: boolean;
}

export type Session = ReturnType<typeof openSession>;

const MOST_STEPS = 30;

/** A key that is pressed while a step is on its way waits this long for its end, in ms. */
const PATIENCE = 250;

/** So they all say it before they stand where a program has failed. */
const FAILURE = /\bUncaught |\[unrecovered-panic\]/;

export function openSession({
  debug,
  howToInstall,
  folder,
  launch: { command, folder: inside = folder, begin, handOn, clean = () => {} },
  window,
  tell,
  ...first
}: SessionOptions) {
  let followed: Followed = first;
  let state: 'starting' | 'running' | 'looking' | 'paused' | 'ending' = 'starting';
  /** A line of the person's own may have moved it on. */
  let hasTyped = false;
  /** Where the program was last paused. */
  let stands: Stop | undefined;
  let hasFailed = false;
  /** Within functions, on the way of one step over. */
  let steps = 0;
  /** The last step; undefined while the program runs as it likes. */
  let last: DebugAction | undefined;
  let hasBegun = false;
  /** The debugger has yet to hear of breakpoints: it takes no commands while the program runs. */
  let isBehind = true;
  /** What is still to be said before the person's own program stands. */
  let toBegin = begin;
  let looking: Promise<unknown> = Promise.resolve();
  const inTurn = oneByOne();
  let onPaused = () => {};
  /** Undefined where the debugger ends with it. */
  let exitCode: number | null | undefined;

  /** Debuggers name files by where links lead. */
  const real = realpathSync(folder);

  const talk = openTalk(debug, {
    write: (line) => program.write(`${line}\n`),
    show: hearServers((chunk) => tell({ type: 'output', chunk })),
    isPaused: () => state === 'paused',
    onPrompt: judge,
  });
  const program = startProgram(command, {
    folder: inside,
    owner: window,
    onOutput: talk.hear,
    ...(debug.env && { env: debug.env }),
  });
  process.once('exit', clean);

  /** Acts on what it has said up to its prompt. */
  function judge(said: string): void {
    if (!['starting', 'running'].includes(state)) return;
    const end = debug.findEnd(said);
    if (end) {
      state = 'ending';
      exitCode = end.code;
      talk.tell(debug.quit);
    } else if (last && debug.isAtReturn?.(said)) resume(last === 'into' ? 'into' : 'over');
    else if (hasTyped || (debug.isStop?.(said) ?? true)) {
      hasFailed = FAILURE.test(said);
      looking = stopHere();
    }
  }

  async function stopHere(): Promise<void> {
    hasBegun = true;
    state = 'looking';
    if (isBehind) await talk.ask(debug.setBreakpoints(followed.breakpoints));
    if (toBegin) {
      state = 'running';
      talk.goOn(toBegin);
      // What it has set itself goes with the next stop, where all are set anew.
      toBegin = undefined;
      return;
    }
    isBehind = false;
    hasTyped = false;
    const stop = await look();
    if (!stop) {
      state = 'running';
      return talk.judge();
    }
    // Nobody stays within the language itself or steps through a library.
    if (stop.isWithin) return resume(stop.frames.length ? 'out' : 'cont');
    if (last === 'into' && !stop.frames[0]!.path.startsWith(folder + sep)) return resume('out');
    const further = last === 'over' && debug.entersFunctions && toGetOver(stop);
    if (further) return resume(further);
    state = 'paused';
    stands = stop;
    steps = 0;
    void tellOf(stop);
    onPaused();
  }

  async function setWhileRunning(): Promise<void> {
    if (debug.actions.pause) {
      const { said: others } = await talk.ask(debug.setBreakpoints(followed.breakpoints));
      // It may have come to a stop meanwhile.
      return talk.judge(others ? others + debug.prompt : undefined);
    }
    debug.setLater?.(followed.breakpoints);
    const where = debug.setLater ? ', and for new threads at once' : '';
    if (!isBehind) void talk.show(`[the debugger takes breakpoints when the program stops next${where}]\n`);
    isBehind = true;
  }

  /** How a step over goes on that has gone into a function, or has come back from one to its line. */
  function toGetOver({ frames }: Stop): DebugAction | undefined {
    const [{ path, line }] = frames as [StackFrame];
    const from = stands?.frames ?? [];
    if (frames.length <= from.length) {
      return steps && frames.length === from.length && line === from[0]!.line ? 'over' : undefined;
    }
    const here = realpathSync(path);
    if (followed.breakpoints.some((one) => one.filePath === here && one.line === line)) return undefined;
    // Only what is short is gone through: one cannot leave a generator and come back.
    return steps++ < MOST_STEPS ? 'over' : 'out';
  }

  const tellOf = ({ frames, variables, watches }: Stop) =>
    tell({ type: 'paused', stop: { frames, variables, watches, hasFailed } });

  async function look(): Promise<Look | undefined> {
    const { json, said } = await talk.ask(debug.look(followed.watches));
    const answer: Stop | null = JSON.parse(json);
    if (!answer) return undefined;
    const stop = debug.readStop?.(answer, said) ?? answer;
    const isFile = ({ path }: StackFrame) => path !== '' && existsSync(resolve(folder, path));
    const files = stop.frames.filter(isFile).map((frame) => {
      const path = resolve(folder, frame.path);
      return { ...frame, path: path.startsWith(real + sep) ? folder + path.slice(real.length) : path };
    });
    // None of the person's code runs: the program can be looked at all the same.
    const isWaiting = last === 'pause' && !files.length;
    return {
      ...stop,
      frames: isWaiting ? stop.frames.map((frame) => ({ ...frame, path: '' })) : files,
      isWithin: !isWaiting && !(stop.frames[0] && isFile(stop.frames[0])),
    };
  }

  function resume(action: DebugAction): void {
    last = action === 'cont' ? undefined : action;
    state = 'running';
    talk.goOn(debug.actions[action]!);
  }

  void program.ended.then(({ code, failure }) => {
    process.off('exit', clean);
    clean();
    if (failure) {
      const reason =
        failure.code === 'ENOENT' ? `"${command[0]}" was not found.${howToInstall}` : failure.message;
      void tell({ type: 'output', chunk: `[debug error] ${reason}\n` });
    }
    if (!failure && !hasBegun)
      void talk.show('[debug error] It ended before its first line. Run it to see why.\n');
    void tell({ type: 'exit', code: state === 'ending' && exitCode !== undefined ? exitCode : code });
  });

  return {
    window,
    /** False where the program is not in a state for it. */
    act(action: DebugAction): Promise<boolean> {
      const late = Date.now() + PATIENCE;
      return inTurn(async () => {
        await looking;
        if (last && state !== 'paused' && action !== 'pause')
          await new Promise<void>((resolve) => {
            onPaused = resolve;
            setTimeout(resolve, late - Date.now());
          });
        const line = debug.actions[action];
        if (!line || state !== (action === 'pause' ? 'running' : 'paused')) return false;
        if (action === 'pause') {
          last = action;
          talk.tell(line);
        } else {
          void tell({ type: 'output', chunk: `${debug.prompt}${line}\n` });
          resume(action);
          void tell({ type: 'running' });
        }
        return true;
      });
    },
    /** Of a line that it has asked for before it stood at a breakpoint, its output no longer tells. */
    isReading: async () => (state === 'running' ? isReading(program) : false),
    async type(line: string): Promise<void> {
      await looking;
      if (state === 'paused') {
        const { commandFor = String, longestCommand: most = Number.POSITIVE_INFINITY } = debug;
        const command = commandFor(line);
        if (Buffer.byteLength(command) > most) {
          return void talk.show(`[the debugger takes commands of up to ${most} bytes]\n`);
        }
        state = 'running';
        hasTyped = true;
        last = undefined;
        void tell({ type: 'running' });
        talk.goOn(command);
      } else if (handOn === null) void talk.show('[the debugger hands no input on to the program]\n');
      else {
        const command = handOn ? handOn(line) : line;
        if (command !== undefined) program.write(`${command}\n`);
      }
    },
    follow(now: Followed): void {
      const hasMoved = JSON.stringify(now.breakpoints) !== JSON.stringify(followed.breakpoints);
      followed = now;
      looking = looking.then(async () => {
        if (hasMoved && state === 'running' && hasBegun) return setWhileRunning();
        if (state !== 'paused') return;
        if (hasMoved) await talk.ask(debug.setBreakpoints(now.breakpoints));
        const stop = await look();
        if (stop) void tellOf(stop);
      });
    },
    end() {
      clean();
      program.end();
    },
  };
}
