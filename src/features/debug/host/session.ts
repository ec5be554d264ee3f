/**
 * One program under its debugger. Questions of ours wait for the prompt, one after another, and neither they nor their
 * answers show in the output.
 */
import { existsSync, realpathSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import type { PageWindow } from '../../../bridge/host/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { hearServers } from '../../preview/host/own-servers.ts';
import type { Stream } from '../../processes/host/pace.ts';
import { startProgram } from '../../processes/host/program.ts';
import type { DebugAction, DebugEvent, DebugStart, StackFrame, Stop } from '../channels.ts';
import { type Debugger, type Launch, MARKER } from './debugger.ts';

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

interface Question {
  heard: string;
  complaints: string;
  isAnswered?: true;
  readonly answer: (answer: Answer) => void;
}

interface Answer {
  readonly json: string;
  /** What came along with it. */
  readonly said: string;
}

interface Look extends Stop {
  /** None of the person's code. */
  readonly isWithin: boolean;
}

export type Session = ReturnType<typeof openSession>;

const MOST_STEPS = 30;

/** The next turn brings what was written to the other stream before. */
const whenAllIsHeard = (then: () => void) => void setImmediate(() => setImmediate(then));

/** Enough for the sign of a stop or of the end. */
const MOST_KEPT = 20_000;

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
  /** Since the program went on. */
  let said = '';
  /** A line of the person's own may have moved it on. */
  let hasTyped = false;
  /** Where the program was last paused. */
  let stands: Stop | undefined;
  /** Within functions, on the way of one step over. */
  let steps = 0;
  /** The last step; undefined while the program runs as it likes. */
  let last: DebugAction | undefined;
  let hasBegun = false;
  /** The debugger has yet to hear of breakpoints: it takes no commands while the program runs. */
  let isBehind = true;
  /** What is still to be said before the person's own program stands. */
  let toBegin = begin;
  let question: Question | undefined;
  let looking: Promise<unknown> = Promise.resolve();
  const inTurn = oneByOne();
  /** Undefined where the debugger ends with it. */
  let exitCode: number | null | undefined;

  /** Debuggers name files by where links lead. */
  const real = realpathSync(folder);

  const tellOutput = hearServers((chunk) => tell({ type: 'output', chunk }));
  const program = startProgram(command, {
    folder: inside,
    owner: window,
    onOutput: hear,
    ...(debug.env && { env: debug.env }),
  });
  process.once('exit', clean);
  const write = (line: string) => program.write(`${line}\n`);
  let mark = '';
  const tellDebugger = (line: string) => write(mark + line);
  const isAsking = (output: string) =>
    debug.goesOn ? output.includes(debug.prompt) : output.endsWith(debug.prompt);
  /** The prompt is shown where a command follows it. */
  const withoutPrompts = (text: string) =>
    text
      .replace(debug.filler ?? '', '')
      .replaceAll(debug.prompt, '')
      .replaceAll('\b', '');
  const show = (text: string) => {
    const chunk = withoutPrompts(text);
    return chunk ? tellOutput(chunk) : undefined;
  };

  function hear(text: string, stream: Stream): Promise<unknown> | undefined {
    if (question) return void hearAnswer(question, text, stream);
    if (state === 'paused') return show(text);
    // What it complains of may come after the prompt that follows it.
    const isLate = stream === 'stderr' && said.endsWith(debug.prompt);
    const at = said.length - (isLate ? debug.prompt.length : 0);
    said = said.slice(0, at) + text + said.slice(at);
    const inner = debug.findInner?.(said) ?? -1;
    const end = debug.findEnd(said)?.index ?? (inner < 0 ? undefined : inner);
    const shown = end === undefined ? text : said.slice(at, Math.max(at, end));
    if (said.length > 2 * MOST_KEPT) said = said.slice(-MOST_KEPT);
    if (isAsking(said)) whenAllIsHeard(judge);
    return show(shown);
  }

  /** Acts on what it has said up to its prompt. */
  function judge(): void {
    if (question || !['starting', 'running'].includes(state) || !isAsking(said)) return;
    const end = debug.findEnd(said);
    if (end) {
      state = 'ending';
      exitCode = end.code;
      tellDebugger(debug.quit);
    } else if (last && debug.isAtReturn?.(said)) resume(last === 'into' ? 'into' : 'over');
    else if (hasTyped || debug.isStop(said)) looking = stopHere();
  }

  function hearAnswer(asked: Question, text: string, stream: Stream): void {
    if (stream === 'stderr') asked.complaints += text;
    else asked.heard += text;
    const { heard } = asked;
    if (asked.isAnswered || !isAsking(heard)) return;
    const start = heard.indexOf(MARKER);
    const end = heard.indexOf('\n', start);
    if (start >= 0 && end >= 0) whenAllIsHeard(() => take(asked, start, end));
    else if (debug.findEnd(asked.complaints)) whenAllIsHeard(() => giveUp(asked));
    else return;
    asked.isAnswered = true;
  }

  /** What the program says meanwhile shows like everything else. */
  function take({ heard, complaints, answer }: Question, start: number, end: number): void {
    question = undefined;
    said = heard.slice(end + 1);
    const others = complaints + withoutPrompts(heard.slice(0, start) + said);
    answer({ json: heard.slice(start + MARKER.length, end), said: others });
    const rest = others.replace(debug.noise ?? '', '');
    if (rest.trim()) void show(rest);
  }

  /** The program had ended before it was asked: word of it came late. */
  function giveUp({ heard, complaints, answer }: Question): void {
    question = undefined;
    said = complaints + heard;
    answer({ json: 'null', said: '' });
  }

  const ask = (line: string) =>
    inTurn(
      () =>
        new Promise<Answer>((answer) => {
          question = { heard: '', complaints: '', answer };
          tellDebugger(line);
          mark = debug.mark ?? '';
        }),
    );

  async function stopHere(): Promise<void> {
    hasBegun = true;
    state = 'looking';
    if (isBehind) await ask(debug.setBreakpoints(followed.breakpoints));
    if (toBegin) {
      state = 'running';
      said = '';
      tellDebugger(toBegin);
      // What it has set itself goes with the next stop, where all are set anew.
      toBegin = undefined;
      return;
    }
    isBehind = false;
    hasTyped = false;
    const stop = await look();
    if (!stop) {
      state = 'running';
      judge();
      return;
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
  }

  async function setWhileRunning(): Promise<void> {
    if (debug.actions.pause) {
      const { said: others } = await ask(debug.setBreakpoints(followed.breakpoints));
      // It may have come to a stop meanwhile.
      if (others) said = others + debug.prompt;
      return judge();
    }
    debug.setLater?.(followed.breakpoints);
    const where = debug.setLater ? ', and for new threads at once' : '';
    if (!isBehind) void show(`[the debugger takes breakpoints when the program stops next${where}]\n`);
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
    tell({ type: 'paused', stop: { frames, variables, watches } });

  async function look(): Promise<Look | undefined> {
    const { json, said } = await ask(debug.look(followed.watches));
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
    said = '';
    tellDebugger(debug.actions[action]!);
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
      void show('[debug error] It ended before its first line. Run it to see why.\n');
    void tell({ type: 'exit', code: state === 'ending' && exitCode !== undefined ? exitCode : code });
  });

  return {
    window,
    /** False where the program is not in a state for it. */
    async act(action: DebugAction): Promise<boolean> {
      await looking;
      const line = debug.actions[action];
      if (!line || state !== (action === 'pause' ? 'running' : 'paused')) return false;
      if (action === 'pause') {
        last = action;
        tellDebugger(line);
      } else {
        void tell({ type: 'output', chunk: `${debug.prompt}${line}\n` });
        resume(action);
        void tell({ type: 'running' });
      }
      return true;
    },
    async type(line: string): Promise<void> {
      await looking;
      if (state === 'paused') {
        const { commandFor = String, longestCommand: most = Number.POSITIVE_INFINITY } = debug;
        const command = commandFor(line);
        if (Buffer.byteLength(command) > most) {
          return void show(`[the debugger takes commands of up to ${most} bytes]\n`);
        }
        state = 'running';
        said = '';
        hasTyped = true;
        last = undefined;
        void tell({ type: 'running' });
        tellDebugger(command);
      } else if (handOn === null) void show('[the debugger hands no input on to the program]\n');
      else {
        const command = handOn ? handOn(line) : line;
        if (command !== undefined) write(command);
      }
    },
    follow(now: Followed): void {
      const hasMoved = JSON.stringify(now.breakpoints) !== JSON.stringify(followed.breakpoints);
      followed = now;
      looking = looking.then(async () => {
        if (hasMoved && state === 'running' && hasBegun) return setWhileRunning();
        if (state !== 'paused') return;
        if (hasMoved) await ask(debug.setBreakpoints(now.breakpoints));
        const stop = await look();
        if (stop) void tellOf(stop);
      });
    },
    end: program.end,
  };
}
