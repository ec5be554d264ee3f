/** One terminal: its screen, and the shell that runs behind it from when it first shows. */
import { computed, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { onceDrawn } from '../../../ui/drawn.ts';
import { type HeldKeys, holdKeys } from '../../../ui/early-keys.ts';
import { themeColors } from '../../../ui/theme.ts';
import { folder } from '../../workspace/page/folder.ts';
import { labelForProfile } from '../profiles.ts';
import { marked, partsOf } from './pasted.ts';
import type { createScreen, Screen } from './screen.ts';

export interface Terminal {
  /** "t-1", "t-2" … */
  readonly id: string;
  readonly profile: string;
  /** The program that runs in it, else the folder where its shell is. */
  readonly label: ReadonlySignal<string>;
  /** The command lines of what runs in it besides its shell. */
  readonly programs: ReadonlySignal<readonly string[]>;
  readonly isRunning: ReadonlySignal<boolean>;
  /** When Enter or Ctrl+D was sent last, in ms since the page began. */
  enteredAt(): number;
  /** Types a text as the person would; "\r" is Enter. */
  type(text: string): void;
  /** Takes the keyboard, at once or when it next shows. */
  focus(): void;
  /** Shows its screen in an element and takes over the element's size. */
  fitInto(element: HTMLElement): void;
}

/** What only the list of terminals does with one. */
export interface Session extends Terminal {
  /** Number of its shell; 0 until it has had one. */
  run(): number;
  hasFocus(): boolean;
  /** Nobody waits for it to show any more; what was typed for it meanwhile is its own. */
  releaseKeyboard(): void;
  /** What was entered before it could show runs, though another one shows by now. */
  beginUnseen(): void;
  /** Its shell has begun in this folder, or would. */
  isOf(folder: string): boolean;
  /** Something was typed, so that more than the shell may run by now. */
  isUsed(): boolean;
  /** More than the shell ran a moment after the last Enter, or that moment is not over. What came later it misses. */
  isBusy(): boolean;
  /** Resolves once the screen shows it. */
  show(output: string): Promise<void> | undefined;
  /** The shell has ended; tells whether what was entered last has done it. */
  onShellEnd(): { isMeant: boolean };
  /** Says that the shell has ended; Enter starts another. */
  waitForEnter(): void;
  close(): void;
}

const create = signal<typeof createScreen | undefined>(undefined);
export const canShowTerminals = computed(() => create.value !== undefined);

let find = () => {};
/** Opens the search on the screen that has the keyboard: the very next key is for it. */
export const findOnScreen = (): void => find();

/** The terminal component is large: it comes with the first terminal. */
export async function loadScreens(): Promise<typeof createScreen> {
  const loaded = create.peek();
  if (loaded) return loaded;
  const font = document.fonts.load(`13px ${themeColors('mono').mono}`);
  const screens = await import('./screen.ts');
  await font.catch(() => {});
  find = screens.openFind;
  create.value = screens.createScreen;
  return screens.createScreen;
}

/** A shell that ends sooner after Enter or Ctrl+D, in ms, was told to. */
const UNTIL_IT_ENDS = 5000;

/** A shell that has shown nothing by then, in ms, gets what was typed all the same. */
const UNTIL_IT_READS = 1500;

/** A program that was typed in runs by then, in ms. */
const UNTIL_IT_RUNS = 400;

/** And by then one for which a version manager has looked. */
const UNTIL_IT_IS_FOUND = 2000;

let mayStart = async (): Promise<boolean> => true;
/** Takes what says whether a shell may start in the open folder, and asks the person where that has to be. */
export const askBeforeShells = (ask: typeof mayStart): void => void (mayStart = ask);

/** Ctrl and a letter edit a line as the shell does: a field would select all of it, and lose it to the next key. */
function signForShell(event: KeyboardEvent | ClipboardEvent): string {
  if (event instanceof ClipboardEvent) return marked(event.clipboardData?.getData('text/plain') ?? '');
  if (!event.ctrlKey || event.altKey || event.shiftKey) return '';
  return /^[a-uw-z]$/i.test(event.key) ? String.fromCharCode(event.key.charCodeAt(0) & 31) : '';
}

/** Counts every shell that this page starts. */
let lastRun = 0;

export function createSession(sessionId: string, profile: string): Session {
  const isRunning = signal(false);
  let screen: Screen | undefined;
  /** Where it shows, or did last. */
  let stage: HTMLElement | undefined;
  /** Takes what is typed for it until it shows. */
  let releaseKeys: (() => HeldKeys) | undefined;
  let size = { cols: 80, rows: 24 };
  let run = 0;
  let startedIn: string | undefined;
  const place = signal(folder.peek());
  let enteredAt = Number.NEGATIVE_INFINITY;
  let isTypedInto = false;
  const programs = watchPrograms(sessionId, place);
  /** Typed before the shell reads: it would show twice, and lines that were pasted would run. */
  const unsent: { data: string; isBinary?: boolean; isPasted?: boolean }[] = [];
  /** The shell has shown its prompt, or takes long to. */
  let isReading = false;

  function start(): void {
    run = ++lastRun;
    startedIn = place.value = folder.peek();
    isTypedInto = unsent.length > 0;
    enteredAt = Number.NEGATIVE_INFINITY;
    isRunning.value = true;
    isReading = false;
    void begin(run, folder.peek());
  }

  async function begin(started: number, place: string): Promise<void> {
    const isAllowed = !place || (await mayStart().catch(() => false));
    if (run !== started) return;
    if (!isAllowed || folder.peek() !== place) {
      isRunning.value = false;
      unsent.length = 0;
      return void screen?.write('No shell has started in this folder. Press Enter to start one.\r\n');
    }
    desktopIDE.startTerminal({ sessionId, profile, run, folder: place });
    desktopIDE.resizeTerminal({ sessionId, ...size });
    setTimeout(() => run === started && read(), UNTIL_IT_READS);
  }

  function read(): void {
    isReading = true;
    for (const { data, isBinary = false, isPasted } of unsent.splice(0)) {
      if (isPasted) void screen?.paste(data);
      else send(data, isBinary);
    }
  }

  /** With its prompt a shell says that it tells pasted text from keys, if it does. */
  function readOnceMarked(): void {
    if (isReading || !isRunning.peek()) return;
    if (screen?.marksPasted() || !unsent.some(({ isPasted }) => isPasted)) read();
  }

  function send(data: string, isBinary: boolean): void {
    if (!isReading) return void unsent.push({ data, isBinary });
    desktopIDE.sendTerminalInput({ sessionId, data, isBinary });
    if (/[\r\x04]/.test(data)) enteredAt = performance.now();
    if (data.includes('\r')) programs.lookSoon();
  }

  function onInput(data: string, isBinary: boolean): void {
    // A sequence may be the terminal's own answer to what a program asks of it.
    isTypedInto ||= !data.startsWith('\x1b');
    if (isRunning.peek()) send(data, isBinary);
    else if (data === '\r') start();
  }

  function takePasted(text: string): void {
    if (isRunning.peek() && isReading) void screen?.paste(text);
    else unsent.push({ data: text, isPasted: true });
  }
  const onPaste = (text: string): void => void (isRunning.peek() && takePasted(text));

  function onSize(cols: number, rows: number): void {
    size = { cols, rows };
    if (isRunning.peek()) desktopIDE.resizeTerminal({ sessionId, ...size });
  }

  /** Its shell has gone into a folder of the project: files that programs name there lie in that one. */
  const program = () =>
    place.peek().startsWith(`${folder.peek()}/`) && folder.peek() ? `${place.peek()}/` : undefined;

  function takeHeld(): HeldKeys | undefined {
    const held = releaseKeys?.();
    releaseKeys = undefined;
    for (const [at, part] of partsOf(held?.text ?? '').entries()) {
      if (at % 2) takePasted(part);
      else if (part) session.type(part.replaceAll('\n', '\r'));
    }
    return held;
  }

  const session: Session = {
    id: sessionId,
    profile,
    programs: programs.now,
    label: computed(() => programs.now.value[0] ?? labelForProfile(profile, place.value)),
    isRunning,
    enteredAt: () => enteredAt,
    run: () => run,
    type(text) {
      if (isRunning.peek()) onInput(text, false);
      else unsent.push({ data: text, isBinary: false });
    },
    focus() {
      screen?.focus();
      if (session.hasFocus()) return;
      takeHeld();
      const release = holdKeys('Terminal', signForShell);
      releaseKeys = release;
      // Hidden and shown again at once it stands where it stood, and comes to no new place.
      onceDrawn(() => {
        if (releaseKeys === release && stage?.checkVisibility() && takeHeld()?.isInUse) screen!.focus();
      });
    },
    hasFocus: () => screen?.hasFocus() ?? false,
    releaseKeyboard: () => void takeHeld(),
    beginUnseen() {
      takeHeld();
      if (run > 0 || !unsent.some(({ data }) => data.includes('\r'))) return;
      screen ??= create.peek()!({ onInput, onPaste, onSize, program });
      start();
    },
    isOf: (folder) => (startedIn ?? folder) === folder,
    isUsed: () => isRunning.peek() && isTypedInto,
    isBusy: programs.mayRun,
    fitInto(element) {
      stage = element;
      screen ??= create.peek()!({ onInput, onPaste, onSize, program });
      screen.fitInto(element);
      const held = takeHeld();
      if (run === 0) start();
      if (held?.isInUse) screen.focus();
    },
    show(output) {
      // A prompt ends no line: what ran before it may be over.
      if (programs.now.peek().length && !output.endsWith('\n')) programs.lookSoon();
      const written = screen?.write(output);
      if (!isReading) void written?.then(readOnceMarked);
      return written;
    },
    onShellEnd() {
      isRunning.value = false;
      programs.forget();
      return { isMeant: performance.now() - enteredAt < UNTIL_IT_ENDS };
    },
    waitForEnter: () => void screen?.write('\r\nShell ended\r\nPress Enter to start a new one.\r\n'),
    close() {
      run = -1;
      releaseKeys?.();
      programs.forget();
      desktopIDE.stopTerminal({ sessionId, silent: true });
      screen?.close();
    },
  };
  return session;
}

/** What runs in a terminal besides its shell, as one sees it when one looks a moment after each Enter. */
function watchPrograms(sessionId: string, place: Signal<string>) {
  const now = signal<readonly string[]>([]);
  let look: ReturnType<typeof setTimeout> | undefined;
  const lookSoon = (delay = UNTIL_IT_RUNS): void => {
    clearTimeout(look);
    const own = setTimeout(async () => {
      const answer = await desktopIDE.getTerminalPrograms({ sessionId });
      now.value = answer.ok ? answer.programs : [];
      if (answer.ok && answer.place) place.value = answer.place;
      // The program has said more meanwhile, and the next look is on its way.
      if (look !== own) return;
      look = undefined;
      if (now.peek().length && delay === UNTIL_IT_RUNS) lookSoon(UNTIL_IT_IS_FOUND);
    }, delay);
    look = own;
  };
  return {
    now,
    lookSoon: () => lookSoon(),
    /** Also until one has looked. */
    mayRun: () => now.peek().length > 0 || look !== undefined,
    forget(): void {
      clearTimeout(look);
      look = undefined;
      now.value = [];
    },
  };
}

/** Command lines of what runs in a terminal besides its shell. */
export async function runningPrograms(sessionId: string): Promise<string[]> {
  const answer = await desktopIDE.getTerminalPrograms({ sessionId });
  return answer.ok ? answer.programs : [];
}
