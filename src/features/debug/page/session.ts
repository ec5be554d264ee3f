/** Debugging a file of the open folder: the form with its profiles, the session, and where the program stands. */
import { computed, effect, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { waitsFromNow } from '../../../ui/typing.ts';
import { type OutputQuestion, tailOf } from '../../agent/output-prompt.ts';
import { askQavAboutOutput } from '../../agent/page/ask-about-output.ts';
import { mode } from '../../composer/page/composer.ts';
import { mayStart } from '../../consent/page/ask.tsx';
import { showInFront } from '../../context/page/asked.ts';
import { addContextSource } from '../../context/page/sources.ts';
import { noteKeptBack } from '../../context/redact.ts';
import { followerOf, followLines } from '../../editor/follow-lines.ts';
import {
  currentDocument,
  documentAt,
  type OpenDocument,
  shownDocuments,
} from '../../editor/page/documents.ts';
import { onEdited } from '../../editor/page/events.ts';
import { freeFromNow, isInEditors, showLine } from '../../editor/page/hands.ts';
import { addLineMarks } from '../../editor/page/marks.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import type { RunTarget } from '../../run/channels.ts';
import { createConsole } from '../../run/page/console.ts';
import { openProgramForm } from '../../run/page/program-form.ts';
import { hasChanged, noteProgram, programBegun, programOf } from '../../run/page/program-of.ts';
import { addSession, answerWhenAsked, type Badge, openOutput, showOutput } from '../../run/page/sessions.ts';
import { wayToShow } from '../../run/page/shown-files.ts';
import { detectRuntimeFromPath, runtimeOf } from '../../run/runtimes.ts';
import { asksForSecret } from '../../secrets/texts.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { addCommands, chordText } from '../../workbench/page/commands.ts';
import { isIn } from '../../workbench/page/focus.ts';
import { showSection, sidebarSection, sidebarShown } from '../../workbench/page/layout.ts';
import { bottomPanel } from '../../workbench/page/panel.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, dirname, isSamePath, isWithin, relativePath } from '../../workspace/paths.ts';
import type { Breakpoint, DebugAction, DebugEvent, Stop } from '../channels.ts';
import { findDebugger } from '../debuggers.ts';
import { allBreakpoints, PROFILES, program } from './breakpoints.ts';

// ---- the form

export const isActive = signal(false);
export const profile = openProgramForm({
  prefix: PROFILES,
  kind: 'debug profile',
  noTarget: 'Debug target path is required',
  // The debugger shows where the program stands. What starts again is the program.
  isLed: () => isActive.peek(),
});

export function takeCurrentFile(): boolean {
  const isTaken = profile.takeCurrent();
  showStatus(isTaken ? 'Debug target set to current file' : 'No active file');
  return isTaken;
}

// ---- the session

type Ending = Pick<OutputQuestion, 'state' | 'exitCode'>;

/** What is known of a program from its start on. */
const begun = (home: string) => ({
  /** Whose program it is. It may go on while the person is at another project. */
  home,
  /** Of the line that answers it. */
  typed: '',
  ending: { state: 'ended' } as Ending,
  /** Files in which it has stood. */
  stood: new Set<string>(),
  /** A debugger stops before all else on the first line. */
  isAtStart: true,
  /** It has moved since it was last shown where. */
  isOnItsWay: true,
  /** Once for each session: who turns to something else in the side bar between two steps keeps that. */
  areVariablesShown: false,
  isAwaited: waitsFromNow(),
});
let last = begun('');

const IDLE: Badge = { tone: 'muted', label: 'Idle' };
const badge = signal(IDLE);
/** Where the program stands; undefined while it runs. */
export const stop = signal<Stop | undefined>(undefined);
/** What runs; choosing something else in the form does not change it. */
const session = signal({ runtime: 'node', targetPath: '' });
export const canPause = computed(
  () => isActive.value && !stop.value && findDebugger(session.value.runtime)?.canPause === true,
);

program.isPicked = profile.isPicked;
/**
 * Starts the program that somebody has picked, else that of the file: who goes on to another one means that. One without a breakpoint
 * just runs, with a terminal of its own, but for the one that has just `failed` in the debugger.
 */
export async function runToBreakpoint(
  document: OpenDocument | undefined,
  saving: Promise<boolean>,
  failed = '',
): Promise<unknown> {
  const run = await import('../../run/page/run.ts');
  if (!profile.isPicked()) {
    const own = document && !wayToShow(document.path) ? await programIn(document) : undefined;
    const isDebugged = own && findDebugger(own.runtime) && (await saving);
    if (!isDebugged || !(own.targetPath === failed || (await hasBreakpoint(own))))
      return run.runCurrentFileNow(document, saving);
    if (!profile.takeCurrent(document, own)) return undefined;
  }
  return (await run.makeRoom(profile.now.peek().targetPath)) && startDebugging(saving);
}

function programIn(document: OpenDocument) {
  const runtime = runtimeOf(document.path, document.read());
  return runtime ? programOf({ runtime, targetPath: document.path }) : programBegun();
}

const IS_TEST = /(?:^|[^a-z])(?:tests?|spec)(?:[^a-z]|$)/i;

/** In a file that it names, or in a folder below its own: what lies there many load without a name. Tests may come to any. */
async function hasBreakpoint({ runtime, targetPath: program }: RunTarget): Promise<boolean> {
  const home = dirname(program);
  const isTest = IS_TEST.test(relativePath(folder.peek(), program));
  for (const path of new Set(allBreakpoints().map(({ filePath }) => filePath))) {
    if (detectRuntimeFromPath(path) !== runtime) continue;
    const isBelow = isWithin(home, path) && !isSamePath(home, dirname(path));
    if (isTest || isBelow || (await desktopIDE.runHasPart({ program, path })).isPart) return true;
  }
  return false;
}

/** The program has asked for a password, for example: what the console shows goes along with prompts. */
let isSecret = false;
const output = createConsole({ onInput: type, onSize() {}, program: () => session.peek().targetPath });
export const shown = addSession({
  name: 'Debug',
  output,
  badge,
  tab: 'debug',
  program: {
    isActive,
    stop: stopDebugging,
    title: () => basename(session.peek().targetPath),
    isReading: async () => {
      const answer = await desktopIDE.debugIsReading();
      return answer.ok ? answer.isReading : undefined;
    },
    reader: computed(() => (stop.value ? 'debugger' : 'program')),
  },
  ask: askAboutDebugging,
});
export const openConsole = (): void => openOutput(shown);

/** The program has no terminal that would show what one types. */
function type(text: string): void {
  if (!isActive.peek()) return;
  if (!last.typed) isSecret = asksForSecret(output.lastLines.peek().split('\n').at(-1)!);
  // "Quit the server with CONTROL-C."
  if (text === '\x03' && !stop.peek()) return void stopDebugging();
  for (const key of text) {
    if (key === '\r') {
      void output.write('\r\n');
      desktopIDE.debugInput({ line: last.typed });
      last.typed = '';
    } else if (key === '\x7f') {
      if (last.typed) void output.write('\b \b');
      last.typed = last.typed.slice(0, -1);
    } else if (key >= ' ') {
      void output.write(isSecret ? '•' : key);
      last.typed += key;
    }
  }
}

/** Until it has stopped once: what starts, where another file is in front, a page for example. */
let notInFront = '';

/** `saving` is on its way since somebody has asked for it: what they have typed later does not run. */
export async function startDebugging(saving?: Promise<boolean>): Promise<void> {
  if (isActive.peek()) return showStatus('A debug session is already active');
  isFree = freeFromNow();
  if (!profile.now.peek().targetPath.trim() && !takeCurrentFile()) return;
  const { runtime, targetPath, args } = profile.toStart()!;
  const front = currentDocument.peek();
  const isOther = front && !isSamePath(front.path, targetPath);
  const why = profile.isPicked() ? ', as chosen under Debug' : '';
  notInFront = isOther ? `Debugging ${basename(targetPath)}${why}, not ${front.name}` : '';
  if (!(await (saving ?? saveForProgram(folder.peek())))) return;
  const isAllowed = await mayStart(() => desktopIDE.runMayStart({ runtime, targetPath }));
  if (!isAllowed) return showStatus('Not started');
  showOutput(shown);
  output.begin(['[debug]', runtime, targetPath, args].filter(Boolean).join(' '));
  session.value = { runtime, targetPath };
  const { stood } = (last = begun(folder.peek()));
  noteProgram({ runtime, targetPath, hasTold: (path) => stood.has(path) });
  edited.value = new Map();
  isActive.value = true;
  badge.value = { tone: 'info', label: 'Starting…' };
  answerWhenAsked(shown, { areSaved: true });
  const answer = await desktopIDE.debugStart({ runtime, targetPath, args, ...followed() });
  if (answer.ok) return showStatus(notInFront || 'Debug session started');
  isActive.value = false;
  output.end(`[error] ${answer.message}`, 'bad');
  badge.value = { tone: 'danger', label: 'Failed' };
  showFailure(answer.message, 'Debug start failed');
}

export async function stopDebugging(): Promise<void> {
  const answer = await desktopIDE.debugStop();
  if (answer.ok) end('[debug stopped by user]', 'Debug session stopped', { state: 'stopped' });
  else showStatus(answer.message || 'No active debug session');
}

function end(line: string, says: string, how: Ending): void {
  // It was another window's.
  if (isActive.peek()) {
    isActive.value = false;
    last.ending = how;
    setStop(undefined);
    output.end(`\n${line}`);
    badge.value = IDLE;
  }
  showStatus(says);
}

/** The host knows best whether the program is in a state for it. */
export async function act(action: DebugAction): Promise<void> {
  isFree = freeFromNow();
  answerWhenAsked(shown);
  const answer = await desktopIDE.debugCommand({ action });
  if (!answer.ok) showFailure(answer.message, 'Debug command failed');
  else if (action === 'pause')
    showStatus('Pausing — a program that waits stops once it does something', 8_000);
}

// ---- what it tells

/** Most steps take less: what stays then does not flicker. */
const STEP_MS = 120;
/** The person has left the editors alone since they let it go on. */
let isFree = freeFromNow();
let leaving: ReturnType<typeof setTimeout> | undefined;

/** What runs has these texts of files that have changed since. */
const edited = signal<ReadonlyMap<string, string>>(new Map());
onEdited(({ path, savedText }) => {
  if (isActive.peek() && !edited.peek().has(path))
    edited.value = new Map([...edited.peek(), [path, savedText]]);
});

const followers = computed(
  () =>
    new Map(
      Array.from(edited.value, ([path, before]) => {
        const document = documentAt(path);
        void document?.edits.value;
        return [path, followerOf(before, document?.read() ?? before)] as const;
      }),
    ),
);

/** Where a line of the program stands in its file by now. */
export const lineNow = (path: string, line: number): number => followers.value.get(path)?.(line) ?? line;

/** Breakpoints by the lines of the program; it has none that were typed since. */
const inProgram = (all: readonly Breakpoint[]): Breakpoint[] =>
  all.flatMap(({ filePath, line }) => {
    const before = edited.value.get(filePath);
    const now = before === undefined ? undefined : documentAt(filePath)?.read();
    const lines = now === undefined ? [line] : followLines([line], now, before!);
    return lines.map((line) => ({ filePath, line }));
  });

function setStop(to: Stop | undefined): void {
  clearTimeout(leaving);
  stop.value = to;
}

desktopIDE.onDebugEvent((event) => (isActive.peek() ? hear(event) : undefined));

function hear(event: DebugEvent): Promise<void> | undefined {
  switch (event.type) {
    case 'output':
      return output.write(event.chunk.replace(/\r?\n/g, '\r\n'));
    case 'running':
      last.isOnItsWay = true;
      clearTimeout(leaving);
      leaving = setTimeout(() => {
        setStop(undefined);
        badge.value = { tone: 'info', label: 'Debugging' };
      }, STEP_MS);
      return undefined;
    case 'paused':
      return pauseAt(event.stop);
    case 'exit': {
      const { code, stopped } = event;
      end(
        stopped ? '[debug stopped by user]' : code === null ? '[debug ended]' : `[debug exited: ${code}]`,
        'Debug session ended',
        stopped ? { state: 'stopped' } : { state: 'ended', exitCode: code ?? undefined },
      );
      return undefined;
    }
  }
}

/**
 * Whoever has set a breakpoint in such a program waits for that one, and not on the first line. Nobody waits on one of what runs
 * their tests.
 */
function isOnItsWayAtStart({ frames: [top] }: Stop): boolean {
  const { path, line: first } = top!;
  const { runtime, targetPath } = session.peek();
  if (runtime === 'python' && basename(path) !== basename(targetPath)) return true;
  const all = allBreakpoints().filter(
    ({ filePath }) => isSamePath(filePath, targetPath) || detectRuntimeFromPath(filePath) === runtime,
  );
  const lines = documentAt(path)?.read().split('\n') ?? [];
  /** What stands above the first line never runs, as a comment does, but for what is within a function. */
  const isMeant = (line: number) =>
    line === first || (line < first && !/^\s+[^\s*]/.test(lines[line - 1] ?? ''));
  return all.length > 0 && !all.some(({ filePath, line }) => isSamePath(filePath, path) && isMeant(line));
}

function pauseAt(to: Stop): undefined {
  for (const { path } of to.frames) last.stood.add(path);
  const isFirst = last.isAtStart;
  last.isAtStart = false;
  if (isFirst && isOnItsWayAtStart(to)) return void desktopIDE.debugCommand({ action: 'cont' });
  setStop(to);
  badge.value = { tone: 'warn', label: 'Paused' };
  // A server may stop while somebody goes through the files there, or writes a commit message.
  if (!last.areVariablesShown && (last.isAwaited() || !isIn('.sidebar'))) {
    last.areVariablesShown = true;
    showSection('debug');
  }
  // Another watch does not lead back to where one has looked away from.
  if (!last.isOnItsWay) return;
  last.isOnItsWay = false;
  void showPause(to);
}

async function showPause({ frames: [top], hasFailed }: Stop): Promise<void> {
  const { path, line } = top!;
  if (!path) return showStatus('Paused while it waits: none of your code runs — Cont available');
  // Who asks a server something from a terminal looks for where it has stopped.
  const isShown = await showLine(path, lineNow(path, line), () => isFree() || !isInEditors());
  const name = basename(path);
  if (edited.peek().has(path)) {
    showStatus(
      `${name} has changed since the program began: start it again to run it as it stands now`,
      8_000,
    );
  } else if (hasFailed)
    showStatus(
      `${name} failed on line ${line} — Cont ends it, ${chordText('debug-continue')} starts it again`,
      8_000,
    );
  else if (isShown) showStatus(`${notInFront || 'Paused at breakpoint'} — Cont / Step available`);
  else showStatus(`Paused in ${name} on line ${line} — Cont / Step available`, 8_000);
  notInFront = '';
}

program.lineIn = (path) => {
  const top = stop.value?.frames[0];
  return top && isSamePath(path, top.path) ? lineNow(path, top.line) : undefined;
};
addLineMarks(({ path }) => {
  const line = program.lineIn(path);
  return line ? [{ line, behind: 'debug-paused-line', number: 'debug-paused-number' }] : [];
});

// ---- watches

const MOST_WATCHES = 30;
/** The newest first. */
export const watches = signal<readonly string[]>([]);

export function addWatch(text: string): void {
  const expression = text.replace(/\r?\n/g, ' ').trim();
  const others = watches.peek().filter((one) => one !== expression);
  if (expression) watches.value = [expression, ...others].slice(0, MOST_WATCHES);
}

export const removeWatch = (expression: string): void =>
  void (watches.value = watches.peek().filter((one) => one !== expression));

const followed = () => ({ breakpoints: inProgram(allBreakpoints()), watches: watches.value });
effect(() => {
  const now = followed();
  if (isActive.peek()) desktopIDE.debugFollow(now);
});

// ---- commands, and the agent

/**
 * While the program runs there is nothing to continue: who has changed it since means it as it is now. Where it has failed it would
 * only end: who looks at another one by now means that.
 */
async function goOn(): Promise<unknown> {
  const hasFailed = stop.peek()?.hasFailed;
  if (stop.peek() && !hasFailed) return act('cont');
  const saving = saveForProgram(folder.peek());
  if (hasFailed || (await hasChanged(session.peek().targetPath, edited.peek()))) {
    await stopDebugging();
    const front = currentDocument.peek();
    const runtime = hasFailed && front && runtimeOf(front.path, front.read());
    return runtime ? runToBreakpoint(front, saving, session.peek().targetPath) : startDebugging(saving);
  }
  const name = basename(session.peek().targetPath);
  showStatus(`${name} is still being debugged — Shift+F5 ends it`, 5_000);
  answerWhenAsked(shown);
}

export const STEPS = {
  cont: { id: 'debug-continue', label: 'Continue' },
  over: { id: 'debug-step-over', label: 'Step Over' },
  into: { id: 'debug-step-into', label: 'Step Into' },
  out: { id: 'debug-step-out', label: 'Step Out' },
};
const enabled = () => isActive.value;
addCommands(
  { ...STEPS.cont, enabled, run: goOn },
  { ...STEPS.over, enabled, run: () => act('over') },
  { ...STEPS.into, enabled, run: () => act('into') },
  { ...STEPS.out, enabled, run: () => act('out') },
  { id: 'stop-debugging', label: 'Stop Debugging', enabled, run: stopDebugging },
);

/** Characters; the agent gets the last of them. */
const MOST_ASKED = 50_000;

export function askAboutDebugging(): Promise<void> {
  const top = stop.peek()?.frames[0];
  return askQavAboutOutput({
    kind: 'debug',
    ...(isActive.peek() ? { state: top ? 'paused' : 'running' } : last.ending),
    output: output.text(MOST_ASKED),
    ...session.peek(),
    paused: top?.path ? { file: top.path, line: top.line } : undefined,
  });
}

/** At the next stop it is another one: that may hold anybody's data. */
const stateNow = () => JSON.stringify(stop.peek() ?? '');
const isOn = () => isActive.peek() || output.text(MOST_ASKED).trim() !== '';
const SHOWN = 'what the debugger shows';
showInFront(SHOWN, () => {
  const place = stop.peek()?.frames[0]?.path;
  const isInText = shownDocuments.peek().some(({ path }) => place && isSamePath(path, place));
  const isBeside = isActive.peek() && sidebarShown.peek() && sidebarSection.peek() === 'debug';
  const isInView = isInText || isBeside || bottomPanel.peek() === shown.tab || mode.peek() === 'debug';
  return isInView && isOn() ? stateNow() : '';
});

addContextSource('debug session', async ({ run }) => {
  if (last.home && last.home !== folder.peek()) return undefined;
  const console_tail = tailOf(output.text(MOST_ASKED));
  // What a program holds and says may be anybody's data: it goes along where the person had it in front as they asked.
  const isInDebugMode = run.mode === 'debug' && run.audit.said.get(SHOWN) !== '';
  const isWanted = isInDebugMode || (isOn() && run.audit.said.get(SHOWN) === stateNow());
  if (!isWanted && isActive.peek()) noteKeptBack(run.audit, 'What the debugger shows', 'unasked');
  if (!isWanted) return undefined;
  const { frames = [], variables = [], watches = [] } = stop.peek() ?? {};
  const inFolder = (path: string) => relativePath(folder.peek(), path);
  // Before the first session it is what would be debugged.
  const { runtime, targetPath } = session.peek().targetPath ? session.peek() : profile.now.peek();
  return {
    // Where it stands, and where it began: the person may look at a third one.
    files: [frames[0]?.path ?? '', targetPath].filter(Boolean),
    fields: {
      debug_session: {
        active: isActive.peek(),
        paused: frames.length > 0,
        runtime: targetPath ? runtime : null,
        target_path: targetPath ? inFolder(targetPath) : null,
        paused_file: frames[0]?.path ? inFolder(frames[0].path) : null,
        paused_line: frames[0]?.path ? frames[0].line : null,
        breakpoints: allBreakpoints()
          .slice(0, 40)
          .map(({ filePath, line }) => ({ path: inFolder(filePath), line })),
        stack: frames
          .slice(0, 15)
          .map(({ name, path, line }) => ({ label: `${name} ${inFolder(path)}:${line}`.slice(0, 240) })),
        variables: [...watches, ...variables]
          .slice(0, 25)
          .map(({ name, value }) => ({ name: name.slice(0, 80), value: value.slice(0, 400) })),
        console_tail: console_tail || null,
      },
    },
  };
});
