/** The screen of one terminal: the terminal component with the workbench's colours, keys and clipboard. */
import '@xterm/xterm/css/xterm.css';
import { effect } from '@preact/signals';
import { FitAddon } from '@xterm/addon-fit';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { type ILink, type ITheme, Terminal } from '@xterm/xterm';
import { copyText, readClipboard } from '../../../ui/clipboard.ts';
import { openMenu } from '../../../ui/menu.tsx';
import { hasScreenReader } from '../../../ui/screen-reader.ts';
import { theme, themeColors } from '../../../ui/theme.ts';
import { knowOutput } from '../../composer/page/composer.ts';
import { notePasted } from '../../composer/page/pasted.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { openOutside, openServer } from '../../preview/page/preview.ts';
import { serversIn } from '../../preview/servers.ts';
import { showStatus } from '../../status/page/status.ts';
import { SAID } from '../../workbench/page/focus.ts';
import { refreshTree } from '../../workspace/page/tree.ts';
import { blinkCursor } from './blink.ts';
import { fileLinksIn } from './file-links.ts';
import { lineAt, offerFind } from './find.tsx';
import { forShell, withoutControls } from './pasted.ts';

export { openFind } from './find.tsx';

export interface Screen {
  /** Resolves once the text is on the screen. */
  write(text: string): Promise<void>;
  /** Moves the screen into an element, or takes over a new size of the one it is in. */
  fitInto(element: HTMLElement): void;
  /** Scrolls by so many pages. */
  scroll(pages: number): void;
  /** Takes the keyboard; a screen that does not show cannot. */
  focus(): void;
  hasFocus(): boolean;
  /**
   * Types a text between marks, where the program wants them: then no line of it runs before Enter. What could run unread the
   * person sees first.
   */
  paste(text: string): Promise<void>;
  marksPasted(): boolean;
  close(): void;
}

export interface ScreenEvents {
  /** Keys, pasted text and what programs hear of the mouse. `isBinary`: each character is one byte. */
  readonly onInput: (data: string, isBinary: boolean) => void;
  /** Gets what the person pastes, and calls `paste`. */
  readonly onPaste?: (text: string) => void;
  readonly onSize: (cols: number, rows: number) => void;
  /** So many rows can be scrolled back to. */
  readonly scrollback?: number;
  /** No commands are typed here: whoever presses a link wants to go there. */
  readonly isToRead?: boolean;
  /** The program that writes there, or its folder, where that is known: of files with the same name it means the nearest. */
  readonly program?: () => string | undefined;
}

export interface ScreenLink {
  /** Where its text begins in the line. */
  readonly index: number;
  readonly length: number;
  /** `isAsked`: the person wants to go there, and not only to see it. */
  readonly open: (isAsked: boolean) => unknown;
}

/** Where no program reads it, a chord is for the files: the number after a lost Ctrl+G would land in the text. */
const isForFiles = ({ ctrlKey, metaKey, target }: KeyboardEvent): boolean =>
  (ctrlKey || metaKey) && (target as Element).matches(SAID);

/** What the component's types leave out. */
interface Core {
  readonly _core: { readonly _bufferService: { isUserScrolling: boolean } };
}

/** In a wider terminal fewer rows may bring somebody back to the end who had scrolled up: the component does not notice. */
function followAtEnd(terminal: Terminal): void {
  const { viewportY, baseY } = terminal.buffer.active;
  if (viewportY === baseY) (terminal as unknown as Core)._core._bufferService.isUserScrolling = false;
}

/** By what has the keyboard in them. */
const opened = new WeakMap<Element, Terminal>();
knowOutput(() => {
  const terminal = opened.get(document.activeElement!);
  const text = terminal?.getSelection().trim() ?? '';
  notePasted(text);
  terminal?.clearSelection();
  return text;
});

/** Its font must be there: the component measures it. */
export function createScreen({
  onInput,
  onPaste,
  onSize,
  scrollback = 5000,
  isToRead = false,
  program,
}: ScreenEvents): Screen {
  const terminal = new Terminal({
    allowProposedApi: true,
    cursorBlink: true,
    fontFamily: themeColors('mono').mono,
    fontSize: 13,
    linkHandler: { activate: (_, address) => void openNamed(new URL(address)) },
    minimumContrastRatio: 4.5,
    scrollback,
  });
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = '11';
  const stopFollowing = effect(() => {
    void theme.value;
    terminal.options.theme = colours();
    terminal.options.screenReaderMode = hasScreenReader.value;
  });
  let hasBegunLine = false;
  terminal.onData((data) => {
    hasBegunLine = !/[\r\x03\x04]$/.test(data);
    onInput(data, false);
  });
  terminal.onBinary((data) => onInput(data, true));
  terminal.onWriteParsed(() => markUse(terminal));
  terminal.onResize(({ cols, rows }) => {
    // Else other text shows as selected, also after a copy, where Ctrl+C ends the program again.
    terminal.clearSelection();
    followAtEnd(terminal);
    onSize(cols, rows);
  });
  const paste = async (text: string) => {
    const isMarked = terminal.modes.bracketedPasteMode;
    const isInEditor = isMarked && terminal.buffer.active.type === 'alternate';
    const wanted = isInEditor ? text : await forShell(text, isMarked);
    if (wanted) terminal.paste(wanted);
  };
  const take = (text: string) => (onPaste ?? paste)(withoutControls(text));
  terminal.attachCustomKeyEventHandler((event) => {
    markMove(terminal, event);
    const isTaken = [isHeldFromBefore, movesText, takesBack].some((takes) => takes(terminal, event));
    return !isTaken && !usesClipboard(terminal, event, take) && !isForFiles(event);
  });
  const linksIn = (line: string) => [...fileLinksIn(line, program?.()), ...serverLinksIn(line)];
  terminal.registerLinkProvider({
    async provideLinks(row, show) {
      const find = () => linksAt(terminal, row - 1, linksIn, isToRead);
      // It may name a file that is new. Who presses what is known already does not wait for that.
      if (!find().length) await refreshTree();
      show(find());
    },
  });

  return {
    write: (text) => new Promise((resolve) => terminal.write(text, resolve)),
    fitInto(element) {
      if (!terminal.element) {
        terminal.open(element);
        opened.set(terminal.textarea!, terminal);
        blinkCursor(terminal);
        offerFind(terminal);
        terminal.element!.addEventListener(
          'contextmenu',
          (event) => openClipboardMenu(terminal, event, take),
          true,
        );
        // The middle button's, which the browser brings.
        terminal.element!.addEventListener(
          'paste',
          (event) => {
            event.preventDefault();
            event.stopPropagation();
            take(event.clipboardData?.getData('text/plain') ?? '');
          },
          true,
        );
      } else if (terminal.element.parentElement !== element) element.append(terminal.element);
      // What somebody writes there the shell wraps anew. What a program has left without an end would be cut off.
      terminal.options.reflowCursorLine = !hasBegunLine;
      fit.fit();
    },
    scroll: (pages) => terminal.scrollPages(pages),
    focus: () => terminal.focus(),
    hasFocus: () => terminal.textarea !== undefined && document.activeElement === terminal.textarea,
    paste,
    marksPasted: () => terminal.modes.bracketedPasteMode,
    close() {
      stopFollowing();
      terminal.dispose();
    },
  };
}

/** Marks that the last key has led back into the line: the shell shows it only later. */
function markMove({ element }: Terminal, { type, key, ctrlKey, altKey }: KeyboardEvent): void {
  if (type !== 'keydown' || /^(?:Control|Shift|Alt|Meta)$/.test(key)) return;
  const isBack = /^(?:Home|ArrowLeft)$/.test(key) || ((ctrlKey || altKey) && /^[ab]$/i.test(key));
  element?.toggleAttribute('data-led-back', isBack);
}

/** Marks for the chords what the program there has a use of its own for. */
function markUse({ element, buffer, modes }: Terminal): void {
  const { cursorX, cursorY, baseY } = buffer.active;
  element?.toggleAttribute('data-full-screen', buffer.active.type === 'alternate');
  // What a shell writes at the right edge is no part of the line.
  const behind = buffer.active.getLine(baseY + cursorY)?.translateToString(true, cursorX, cursorX + 2);
  element?.toggleAttribute('data-within-line', Boolean(behind?.trim()));
  // A shell that asks for such keys also asks for marks around what is pasted.
  element?.toggleAttribute('data-pager', modes.applicationCursorKeysMode && !modes.bracketedPasteMode);
}

/** A server shows in the live preview. */
const serverLinksIn = (line: string): ScreenLink[] =>
  serversIn(line).map(({ url, ...place }) => ({ ...place, open: (isAsked) => openServer(url, isAsked) }));

/** The words of such a link may say something else than its address. */
async function openNamed({ host, href }: URL): Promise<void> {
  const title = `Open a page of ${host} in your browser?`;
  if (await confirm({ title, message: href, confirmLabel: 'Open' })) await openOutside(href);
}

/** The links of the line that a row belongs to. */
function linksAt(
  { buffer: { active } }: Terminal,
  row: number,
  linksIn: (line: string) => readonly ScreenLink[],
  isToRead: boolean,
): ILink[] {
  const { text, cells } = lineAt(active, row);
  return linksIn(text).map(({ index, length, open }) => ({
    text: text.slice(index, index + length),
    range: { start: cells[index]!, end: cells[index + length - 1]! },
    activate: ({ ctrlKey, metaKey }) => void open(isToRead || ctrlKey || metaKey),
  }));
}

/** Where the last key went down. */
let pressedIn: Terminal | undefined;

/** A key that is still held down, like the Ctrl+D that has ended one shell, does nothing in the next. */
function isHeldFromBefore(terminal: Terminal, event: KeyboardEvent): boolean {
  if (event.type !== 'keydown') return false;
  if (!event.repeat) pressedIn = terminal;
  if (pressedIn === terminal) return false;
  event.preventDefault();
  return true;
}

/** With these terminals scroll; a shell would write a letter for each. */
const scrolls = ({ key, ctrlKey, shiftKey }: KeyboardEvent): boolean =>
  shiftKey && (ctrlKey ? /^Arrow(?:Up|Down)$/ : /^(?:Home|End)$/).test(key);

/** Where nobody answers a program the arrows and their like move what it has said, and Tab leads on as everywhere. */
function movesText(terminal: Terminal, event: KeyboardEvent): boolean {
  const { type, key, ctrlKey, metaKey, altKey } = event;
  const isSaid = terminal.textarea!.matches(SAID) && !ctrlKey;
  const isScrolled = scrolls(event) && terminal.buffer.active.type === 'normal';
  if ((!isSaid && !isScrolled) || metaKey || altKey) return false;
  if (key === 'Tab') return true;
  const page = terminal.rows - 1;
  const all = terminal.buffer.active.length;
  const steps = { ArrowUp: -1, ArrowDown: 1, PageUp: -page, PageDown: page, Home: -all, End: all };
  if (!Object.hasOwn(steps, key)) return false;
  if (type === 'keydown') terminal.scrollLines(steps[key as keyof typeof steps]);
  event.preventDefault();
  return true;
}

/**
 * What Ctrl and a key say to a program, where the component has another sign for it: with "/" shells undo, and with Backspace a
 * word goes, as in every text.
 */
const SIGNS: ReadonlyMap<string, string> = new Map([
  ['/', '\x1f'],
  ['Backspace', '\x17'],
]);

function takesBack(terminal: Terminal, event: KeyboardEvent): boolean {
  const sign = SIGNS.get(event.key);
  if (!sign || !event.ctrlKey || event.altKey || event.metaKey) return false;
  // To an editor the latter is a command: it would look for what one writes next, or cut the text.
  if (event.key === 'Backspace' && terminal.buffer.active.type === 'alternate') return false;
  event.preventDefault();
  if (event.type === 'keydown') terminal.input(sign);
  return true;
}

const AGAIN_MS = 1000;
/** When the last chord has copied something, in ms. */
let copiedAt = Number.NEGATIVE_INFINITY;

function showsSelection(terminal: Terminal): boolean {
  const { start, end } = terminal.getSelectionPosition()!;
  const { viewportY } = terminal.buffer.active;
  return end.y >= viewportY && start.y < viewportY + terminal.rows;
}

/** Handles the clipboard's keys. What it takes reaches neither the shell nor the browser, which would paste too. */
function usesClipboard(terminal: Terminal, event: KeyboardEvent, take: Take): boolean {
  if (event.type !== 'keydown' || event.altKey) return false;
  const hasCtrl = event.ctrlKey || event.metaKey;
  const key = event.key.toLowerCase();
  if (hasCtrl && key === 'c') {
    // Who presses it twice to be sure of the copy does not mean to end the program.
    const isAgain = event.timeStamp - copiedAt < AGAIN_MS;
    // With Shift the browser would open its tools.
    if (event.shiftKey || isAgain || terminal.hasSelection()) event.preventDefault();
    if (!terminal.hasSelection()) return isAgain;
    const isSeen = showsSelection(terminal);
    void copySelection(terminal);
    // What has scrolled away nobody sees marked: they may have meant to end it, and then press again at once.
    if (isSeen) copiedAt = event.timeStamp;
    else terminal.clearSelection();
    return true;
  }
  if (key.length === 1) copiedAt = Number.NEGATIVE_INFINITY;
  if (hasCtrl && key === 'a' && terminal.textarea!.matches(SAID)) {
    event.preventDefault();
    terminal.selectAll();
    return true;
  }
  if (hasCtrl ? key !== 'v' : !(event.shiftKey && key === 'insert')) return false;
  // A program that fills the screen has its own use for it: it turns pages, or selects columns.
  if (hasCtrl && !event.shiftKey && terminal.buffer.active.type === 'alternate') return false;
  event.preventDefault();
  void pasteClipboard(take);
  return true;
}

function openClipboardMenu(terminal: Terminal, event: MouseEvent, take: Take): void {
  event.preventDefault();
  event.stopPropagation();
  const hasSelection = terminal.hasSelection();
  openMenu({ x: event.clientX, y: event.clientY }, [
    { id: 'termCtxCopyBtn', label: 'Copy', disabled: !hasSelection, run: () => copySelection(terminal) },
    { id: 'termCtxPasteBtn', label: 'Paste', run: () => pasteClipboard(take) },
  ]);
}

async function copySelection(terminal: Terminal): Promise<void> {
  const text = terminal.getSelection();
  if (!text) return;
  if (!(await copyText(text))) return showStatus('Terminal copy failed');
  // What has been marked meanwhile is for the next copy.
  if (terminal.getSelection() === text) terminal.clearSelection();
  showStatus('Copied terminal selection');
}

type Take = (text: string) => void;

async function pasteClipboard(take: Take): Promise<void> {
  const text = await readClipboard();
  if (text) take(text);
  else showStatus('Clipboard is empty');
}

const ANSI = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const;

function colours(): ITheme {
  const of = themeColors('panel', 'text', 'line-strong', 'text-faint', 'terminal-selection');
  const plain = themeColors(...ANSI.map((name) => `terminal-${name}` as const));
  const bright = themeColors(...ANSI.map((name) => `terminal-bright-${name}` as const));
  return {
    background: of.panel,
    foreground: of.text,
    cursor: of.text,
    cursorAccent: of.panel,
    selectionBackground: of['terminal-selection'],
    scrollbarSliderBackground: of['line-strong'],
    scrollbarSliderHoverBackground: of['text-faint'],
    scrollbarSliderActiveBackground: of['text-faint'],
    ...Object.fromEntries(
      ANSI.flatMap((name) => [
        [name, plain[`terminal-${name}`]],
        [`bright${name[0]!.toUpperCase()}${name.slice(1)}`, bright[`terminal-bright-${name}`]],
      ]),
    ),
  };
}
