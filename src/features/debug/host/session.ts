/**
 * One program under its debugger. Questions of ours wait for the prompt, one after another, and neither they nor their
 * answers show in the output.
 */
import { existsSync, realpathSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import type { PageWindow } from '../../../bridge/host/bridge.ts';
import { startProgram } from '../../processes/host/program.ts';
import type { DebugAction, DebugEvent, DebugStart, StackFrame, Stop } from '../channels.ts';
import { type Debugger, MARKER } from './debugger.ts';

type Followed = Pick<DebugStart, 'breakpoints' | 'watches'>;

interface SessionOptions extends Followed {
  readonly debug: Debugger;
  readonly command: readonly [program: string, ...args: string[]];
  /** Its debugger, as a sentence; empty where we do not know. */
  readonly howToInstall: string;
  readonly folder: string;
  readonly window: PageWindow;
  /** A promise that it gives back holds up the program's output. */
  readonly tell: (event: DebugEvent) => Promise<unknown> | undefined;
}

interface Question {
  heard: string;
  readonly answer: (json: string) => void;
}

export type Session = ReturnType<typeof openSession>;

/** Enough for the sign of a stop or of the end. */
const MOST_KEPT = 20_000;

export function openSession({
  debug,
  command,
  howToInstall,
  folder,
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
  let hasBegun = false;
  let question: Question | undefined;
  let looking: Promise<unknown> = Promise.resolve();
  let lastQuestion: Promise<unknown> = Promise.resolve();
  /** Undefined where the debugger ends with it. */
  let exitCode: number | null | undefined;

  /** Debuggers name files by where links lead. */
  const real = realpathSync(folder);

  const program = startProgram(command, {
    folder,
    owner: window,
    onOutput: hear,
    ...(debug.env && { env: debug.env }),
  });
  const write = (line: string) => program.write(`${line}\n`);
  /** The prompt is shown where a command follows it. */
  const withoutPrompts = (text: string) => text.replaceAll(debug.prompt, '').replaceAll('\b', '');
  const show = (text: string) => {
    const chunk = withoutPrompts(text);
    return chunk ? tell({ type: 'output', chunk }) : undefined;
  };

  function hear(text: string): Promise<unknown> | undefined {
    if (question) return hearAnswer(question, text);
    if (state === 'paused') return show(text);
    const before = said.length;
    said += text;
    const end = judge();
    const shown = end === undefined ? text : said.slice(before, Math.max(before, end));
    if (said.length > 2 * MOST_KEPT) said = said.slice(-MOST_KEPT);
    return show(shown);
  }

  /** Acts on what it has said; tells where that speaks of the program's end. */
  function judge(): number | undefined {
    const isAtPrompt = said.endsWith(debug.prompt);
    const end = debug.findEnd(said);
    if (end && isAtPrompt && state !== 'ending') {
      state = 'ending';
      exitCode = end.code;
      write(debug.quit);
    }
    if (!end && isAtPrompt && (hasTyped || debug.isStop(said))) looking = stopHere();
    return end?.index;
  }

  /** What the program says meanwhile shows like everything else. */
  function hearAnswer(asked: Question, text: string): Promise<unknown> | undefined {
    asked.heard += text;
    const { heard, answer } = asked;
    const start = heard.indexOf(MARKER);
    const end = heard.indexOf('\n', start);
    if (start < 0 || end < 0 || !heard.endsWith(debug.prompt)) return undefined;
    question = undefined;
    said = heard.slice(end + 1);
    answer(heard.slice(start + MARKER.length, end));
    const others = withoutPrompts(heard.slice(0, start) + said).replace(debug.noise ?? '', '');
    return others.trim() ? show(others) : undefined;
  }

  const ask = (line: string): Promise<string> => {
    const asked = lastQuestion.then(
      () =>
        new Promise<string>((answer) => {
          question = { heard: '', answer };
          write(line);
        }),
    );
    lastQuestion = asked;
    return asked;
  };

  async function stopHere(): Promise<void> {
    const isFirst = !hasBegun;
    hasBegun = true;
    state = 'looking';
    if (isFirst) {
      await ask(debug.setBreakpoints(followed.breakpoints));
      if (debug.begin) {
        state = 'running';
        said = '';
        write(debug.begin);
        return;
      }
    }
    hasTyped = false;
    const stop = await look();
    if (!stop) {
      state = 'running';
      void judge();
      return;
    }
    // Within the language itself, as behind the program's last line, there is nothing to see.
    if (stop.isWithin) return resume(stop.frames.length ? 'out' : 'cont');
    state = 'paused';
    void tellOf(stop);
  }

  const tellOf = ({ frames, variables, watches }: Stop) =>
    tell({ type: 'paused', stop: { frames, variables, watches } });

  async function look(): Promise<(Stop & { isWithin: boolean }) | undefined> {
    const answer: Stop | null = JSON.parse(await ask(debug.look(followed.watches)));
    if (!answer) return undefined;
    const stop = debug.readStop?.(answer) ?? answer;
    const isFile = ({ path }: StackFrame) => path !== '' && existsSync(resolve(folder, path));
    const frames = stop.frames.filter(isFile).map((frame) => {
      const path = resolve(folder, frame.path);
      return { ...frame, path: path.startsWith(real + sep) ? folder + path.slice(real.length) : path };
    });
    return { ...stop, frames, isWithin: !stop.frames[0] || !isFile(stop.frames[0]) };
  }

  function resume(action: DebugAction): void {
    state = 'running';
    said = '';
    write(debug.actions[action]!);
  }

  void program.ended.then(({ code, failure }) => {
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
      if (action === 'pause') write(line);
      else {
        void tell({ type: 'output', chunk: `${debug.prompt}${line.replace('\n', ', ')}\n` });
        resume(action);
        void tell({ type: 'running' });
      }
      return true;
    },
    async type(line: string): Promise<void> {
      await looking;
      if (state === 'paused') {
        state = 'running';
        said = '';
        hasTyped = true;
        void tell({ type: 'running' });
      } else if (!debug.givesInput) return void show('[the debugger hands no input on to the program]\n');
      write(line);
    },
    follow(now: Followed): void {
      const hasMoved = JSON.stringify(now.breakpoints) !== JSON.stringify(followed.breakpoints);
      followed = now;
      looking = looking.then(async () => {
        if (state !== 'paused') return;
        if (hasMoved) await ask(debug.setBreakpoints(now.breakpoints));
        const stop = await look();
        if (stop) void tellOf(stop);
      });
    },
    end: program.end,
  };
}
