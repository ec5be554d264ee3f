/**
 * What the bottom panel can show of programs: the last run, the last task, the last package, and what is debugged. What
 * runs ends with the window.
 */
import { computed, effect, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import { holdWindow } from '../../../shell/page/window.ts';
import type { Tone } from '../../../ui/controls.tsx';
import { type HeldKeys, holdKeys } from '../../../ui/early-keys.ts';
import { isPointerInUse, whenNobodyTypes } from '../../../ui/typing.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { saveForProgram } from '../../editor/page/saving.ts';
import { goBackFrom, goThere } from '../../workbench/page/focus.ts';
import { bottomPanel, showPanel } from '../../workbench/page/panel.ts';
import { folder } from '../../workspace/page/folder.ts';
import { addTaker } from '../../workspace/page/taken-up.ts';
import { basename } from '../../workspace/paths.ts';
import type { Console } from './console.ts';
import { type TypedSince, typedSince } from './early-answer.ts';

export interface Badge {
  readonly tone: Tone;
  readonly label: string;
}

export interface Session {
  readonly name: string;
  readonly output: Console;
  readonly badge: Signal<Badge>;
  /** Of the bottom panel, where it has one of its own. */
  readonly tab?: string;
  /** Where a program runs that one can answer and stop. */
  readonly program?: RunningProgram;
  /** Asks the agent about the output. */
  readonly ask?: () => Promise<void>;
  /** What one may want after all. */
  readonly offer?: ReadonlySignal<Offer | undefined>;
}

export interface Offer {
  readonly label: string;
  readonly hint: string;
  run(): Promise<void>;
}

interface RunningProgram {
  /** From when it was asked for until its end. */
  readonly isActive: Signal<boolean>;
  stop(): Promise<void>;
  /** What the person knows it by. */
  title(): string;
  /** Whether it waits for a line, where the system tells: 'at work' where it does more than that. */
  isReading?(): Promise<boolean | 'at work' | undefined>;
  /** Who reads what one types, where that is not always the program. */
  readonly reader?: ReadonlySignal<'program' | 'debugger'>;
}

const all = signal<readonly Session[]>([]);
const chosen = signal<Session | undefined>(undefined);
/** Those that have said something, for the "Output" tab. */
export const sessions = computed(() =>
  all.value.filter(({ output, tab }) => !tab && output.lastLines.value !== ''),
);
export const shownSession = computed(
  () => sessions.value.find((session) => session === chosen.value) ?? sessions.value[0],
);

export function addSession<S extends Session>(session: S): S {
  all.value = [...all.peek(), session];
  session.program?.isActive.subscribe((isActive) => void (isActive || leaveLine(session)));
  session.output.isFullScreen.subscribe((isFullScreen) => void (isFullScreen && takeKeys(session)));
  return session;
}

/**
 * Offers to start a program of the open folder anew once `changed` names one of its files: that was changed since it began. Elsewhere
 * the same line would run another program, a stranger's perhaps.
 */
export function offerRestart(
  { isActive, stop }: RunningProgram,
  changed: Signal<string>,
  start: () => Promise<unknown>,
): ReadonlySignal<Offer | undefined> {
  let home = '';
  isActive.subscribe(() => {
    home = folder.peek();
    changed.value = '';
  });
  const run = async () => {
    if (!(await saveForProgram(folder.peek()))) return;
    await stop();
    await start();
  };
  return computed(() => {
    const hint = `${basename(changed.value)} was changed since this started`;
    const isOffered = isActive.value && changed.value && folder.value === home;
    return isOffered ? { label: 'Changed · Restart', hint, run } : undefined;
  });
}

const running = () => all.peek().flatMap(({ program }) => (program?.isActive.peek() ? program : []));
addTaker(() => running().length > 0);

holdWindow({
  isUnsaved: () => running().length > 0,
  withoutFolder: (isHere) =>
    isHere ? [] : running().map((program) => `${program.title()} would run on without its project.`),
  wouldEnd: () => running().map((program) => `${program.title()} is still running.`),
});

/**
 * Ends a program for one that is to run in its place. One that surely waits for an answer has nothing to lose; of any other, which
 * may have been at work for hours, the person decides. Where it ends meanwhile, what it has said stays until they have.
 */
export async function endForNext(session: Session): Promise<boolean> {
  const { isActive, stop, title } = session.program!;
  const name = title();
  const question = () =>
    isActive.value
      ? {
          title: 'End the running program?',
          message: `${name} is still running and would end first.`,
          confirmLabel: 'End and Run',
        }
      : { title: 'Run now?', message: `${name} has ended by now.`, confirmLabel: 'Run' };
  const mayEnd = (await session.program!.isReading?.()) === true || (await confirm(question));
  if (mayEnd && isActive.peek()) await stop();
  return mayEnd;
}

export function showOutput(session: Session): void {
  chooseOutput(session);
  showPanel(session.tab ?? 'output');
}

/** Who presses on what a running program says answers it. One that has ended reads no keys. */
export function openOutput(session = shownSession.peek()): void {
  if (!session) showPanel('output');
  else if (session.program?.isActive.peek()) answerProgram(session);
  else showOutput(session);
}

/** Where the "Output" tab is open, or opens next, it shows this. */
export function chooseOutput(session: Session): void {
  if (!session.tab) chosen.value = session;
}

const INPUT = 'Input for the program';
/** Takes what is typed for a program's line from when somebody goes there until that is drawn. */
export const earlyAnswer = signal<{ readonly to: Session; readonly release: () => HeldKeys } | undefined>(
  undefined,
);

/**
 * Shows it and takes the keyboard to the line in which one answers its program, with what was typed for it elsewhere. One that draws
 * all of the screen reads each key there.
 */
export function answerProgram(session: Session, typed = ''): void {
  goThere(() => showOutput(session));
  if (!typed && session.output.isFullScreen.peek()) return session.output.focus();
  earlyAnswer.peek()?.release();
  misplaced.value = undefined;
  if (!session.program) return;
  const release = holdKeys(INPUT);
  const withTyped = () => {
    const { text, isInUse } = release();
    return { text: typed + text, isInUse };
  };
  earlyAnswer.value = { to: session, release: withTyped };
}

/** Perhaps the answer to a program that has asked since. */
export const misplaced = signal<{ readonly to: Session; readonly typed: TypedSince } | undefined>(undefined);

export function takeMisplaced(): void {
  const { to, typed } = misplaced.peek()!;
  const text = typed.text();
  typed.takeOut();
  answerProgram(to, text);
}

/** What holds the keys for a terminal or a text on its way is none. */
const isAtLine = () =>
  document.activeElement?.matches(`.output-input, .early-keys[aria-label="${INPUT}"]`) ?? false;

/** Started by a press: what one types for it once it has ended goes into no text. */
let pressed: Session | undefined;
const isByPress = () => isPointerInUse() || document.activeElement?.matches('button') === true;

/**
 * To be called when a program is started. Who has pressed a button or a menu for it has no text in hand: what they type next
 * goes to the program. Who has started it with a key writes on until it asks.
 */
export function answerFromNow(session: Session): void {
  pressed = isByPress() ? session : undefined;
  if (pressed && !isAtLine()) answerProgram(session);
}

let lastWatch: AbortController | undefined;
/** Nobody has typed or clicked anywhere since it was started. */
let awaited: Session | undefined;

/**
 * A game is played from its first moment on, and not in the text from which it was started. There the keyboard stays: who has lost it
 * hits some more keys.
 */
function takeKeys(session: Session): void {
  // A chord may have led to a terminal since, or hidden them all.
  if (bottomPanel.peek() !== (session.tab ?? 'output')) return;
  if (session !== awaited && !(isAtLine() && session === shownSession.peek())) return;
  // Its line would take the keyboard as soon as the screen stands still.
  lastWatch?.abort();
  answerProgram(session);
}

/**
 * To be called when a program starts or goes on: the keyboard is at its line while it waits for an answer, until the person types
 * or clicks. Who has done so before then writes on where they are: a server takes no keys from them. `areSaved`: the
 * files were when somebody asked for it.
 */
export function answerWhenAsked(session: Session, { areSaved = false } = {}): void {
  if (isAtLine() && !isPointerInUse()) return;
  pressed = isByPress() ? session : undefined;
  const mayLeave = performance.now() + (pressed ? BEGINNING_MS : 0);
  misplaced.value = undefined;
  lastWatch?.abort();
  const watch = new AbortController();
  lastWatch = watch;
  const typed = typedSince(areSaved);
  awaited = typed.text() ? undefined : session;
  const options = { capture: true, signal: watch.signal };
  watch.signal.addEventListener('abort', () => (awaited = undefined));
  addEventListener('pointerdown', () => watch.abort(), options);
  addEventListener('keydown', () => (isAtLine() ? watch.abort() : (awaited = undefined)), options);
  followQuestions(session, watch, (asks) => {
    if (awaited !== session) {
      if (asks && typed.text()) misplaced.value = { to: session, typed };
      if (asks || !typed.text()) watch.abort();
    } else if (asks && !isAtLine()) answerProgram(session);
    else if (!asks && performance.now() > mayLeave) goBackFrom('.output-input');
  });
}

/** Who has pressed a button types for the program, from the first key; one that asks for nothing so long, in ms, is a server. */
const BEGINNING_MS = 2_000;
/** Output that has not changed for so long, in ms, stands still. */
const STILL_MS = 300;
/** Where the system tells that a program reads what it seems to ask for, nobody waits for that. */
const FIRST_MS = 50;

/**
 * Tells whether a program waits for an answer, each time that its output has come to stand still, and until it has ended. It may
 * read without another word, so that one look follows another, ever more rarely.
 */
function followQuestions(session: Session, watch: AbortController, tell: (asks: boolean) => void): void {
  const { output, program } = session;
  if (!program?.isActive.peek()) return watch.abort();
  const stop = effect(() => {
    void output.lastLines.value;
    void program.reader?.value;
    if (!program.isActive.value) return watch.abort();
    let isSame = true;
    const look = async () => {
      for (let ms = FIRST_MS; ; ms = Math.max(STILL_MS, 2 * ms)) {
        await new Promise((resolve) => setTimeout(resolve, ms));
        const isStill = ms >= STILL_MS;
        const asks = isSame && (await waits(session, isStill));
        if (!isSame) return;
        if (asks || isStill) tell(asks);
        if (asks) return;
      }
    };
    // The host has gone, and the program with it.
    look().catch(() => watch.abort());
    return () => {
      isSame = false;
    };
  });
  watch.signal.addEventListener('abort', stop);
}

/** Whether it waits for a line. The system tells so of some programs; the others seem to ask, and say no more. */
async function waits({ output, program }: Session, isStill: boolean): Promise<boolean> {
  const seems = program?.reader?.peek() !== 'debugger' && output.asks();
  if (!seems && !isStill) return false;
  return Boolean((await program?.isReading?.()) ?? (seems && isStill));
}

/** What one types on for so long, in ms, was still meant for the program. */
const LEAVING_MS = 400;

/** Once a program has ended, the keyboard goes back from its line to where it came from. */
function leaveLine(session: Session): void {
  const goBack = () => {
    const isAnswered = session === pressed && !isPointerInUse();
    // It may have been started anew since, and be over again.
    if (!isAnswered && !session.program!.isActive.peek()) goBackFrom('.output-input[readonly]');
  };
  setTimeout(() => whenNobodyTypes(goBack), LEAVING_MS);
}
