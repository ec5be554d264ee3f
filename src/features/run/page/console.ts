/** What a program has said: all of it on a screen that takes keys too, and the end of it as text. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { linesOnScreen, sinceCleared, stripAnsiSequences } from '../../processes/output.ts';
import type { Screen } from '../../terminal/page/screen.ts';
import { loadScreens } from '../../terminal/page/session.ts';
import { refreshTree } from '../../workspace/page/tree.ts';
import type { ScreenSize } from '../channels.ts';

export interface Console {
  /** The last lines, without colours; empty until there is something. */
  readonly lastLines: ReadonlySignal<string>;
  /** The program draws all of the screen, as games do, and reads each key there. */
  readonly isFullScreen: ReadonlySignal<boolean>;
  /** The last line is unfinished, or ends like a question. */
  asks(): boolean;
  /** Begins anew with a line of our own. */
  begin(line: string): void;
  /** A line of our own below all that the program has said. */
  end(line: string, kind?: keyof typeof COLOURS): void;
  /** Resolves once the screen shows it. */
  write(output: string): Promise<void> | undefined;
  /** What is kept, as one reads it; of a long one its end is enough for most. */
  text(most?: number): string;
  fitInto(element: HTMLElement): Promise<void>;
  /** Scrolls by so many pages. */
  scroll(pages: number): void;
  focus(): void;
  /** Types for the program; "\r" is Enter. */
  type(text: string): void;
}

interface ConsoleOptions {
  readonly onInput: (text: string) => void;
  readonly onSize: (size: ScreenSize) => void;
  /** The path of the program that writes there. */
  readonly program?: () => string | undefined;
}

const MOST_KEPT = 1_000_000;
const MOST_ROWS = 20_000;
/** The last lines are looked for in so many characters. */
const END = 4_000;
const LAST_LINES = 12;

/** Clears the screen and what can be scrolled back to. */
const CLEAR = '\x1bc';
/** With "h" a program takes all of the screen, with "l" it gives that back. */
const FULL_SCREEN = '\x1b[?1049';
const PLAIN_KEYS = '\x1b[?1l';
const HIDE_CURSOR = '\x1b[?25l';
const COLOURS = { plain: '\x1b[90m', text: '', good: '\x1b[32m', bad: '\x1b[31m' };

export function createConsole({ onInput, onSize, program }: ConsoleOptions): Console {
  const lastLines = signal('');
  const isFullScreen = signal(false);
  let kept = '';
  let end = '';
  let screen: Screen | undefined;

  function write(output: string): Promise<void> | undefined {
    kept += output;
    // Not with each piece: it is long.
    if (kept.length > 2 * MOST_KEPT) kept = kept.slice(-MOST_KEPT);
    end = (end + output).slice(-END);
    const turn = end.lastIndexOf(FULL_SCREEN);
    if (turn >= 0) isFullScreen.value = end[turn + FULL_SCREEN.length] === 'h';
    lastLines.value = textIn(end).trimEnd().split('\n').slice(-LAST_LINES).join('\n');
    return screen?.write(output);
  }

  const own = (line: string, colour: string) =>
    void write(`${colour}${line.replace(/\r?\n/g, '\r\n')}\x1b[0m\r\n`);

  return {
    lastLines,
    isFullScreen,
    asks: () => !isWrittenOver(end) && (/\S[^\n]*$/.test(textIn(end)) || /[:?]$/.test(lastLines.peek())),
    begin(line) {
      kept = end = '';
      isFullScreen.value = false;
      void write(CLEAR);
      own(line, COLOURS.plain);
      // For the links in what comes.
      void refreshTree();
    },
    end(line, kind = 'plain') {
      // One that was ended has given back neither the screen nor the keys, and no chord would reach the workbench from there.
      if (isFullScreen.peek()) void write(`${FULL_SCREEN}l${PLAIN_KEYS}`);
      own(line, COLOURS[kind]);
      void write(HIDE_CURSOR);
    },
    write,
    text: (most = MOST_KEPT) => textIn(sinceCleared(kept.slice(-most))),
    async fitInto(element) {
      const createScreen = await loadScreens();
      if (!screen) {
        screen = createScreen({
          onInput,
          onSize: (cols, rows) => onSize({ cols, rows }),
          scrollback: MOST_ROWS,
          isToRead: true,
          program,
        });
        void screen.write(kept.slice(-MOST_KEPT));
      }
      screen.fitInto(element);
    },
    scroll: (pages) => screen?.scroll(pages),
    focus: () => screen?.focus(),
    type: onInput,
  };
}

/** Titles and links that programs set, sets of signs, and what clears the screen. */
const OTHER_SEQUENCES = /\x1b(?:\][^\x07\x1b]*(?:\x07|\x1b\\)|[()]\w|[c=>78])/g;

/** Another way back to the start of a line. */
const TO_START = /\x1b\[1?G/g;

const plain = (output: string): string => stripAnsiSequences(output.replace(OTHER_SEQUENCES, ''));

/** npm takes its last sign of progress away so. */
const ERASE = /\x1b\[0?K/g;

/** What is erased at the end of a line counts as written over, with nothing. */
const textIn = (output: string): string =>
  linesOnScreen(plain(output.replace(TO_START, '\r').replace(ERASE, '\0'))).join('\n');

/** After an answer the line editor of many languages goes back to the start of a line that is free. */
const AFTER_ANSWER = /\x1b\[\?2004l\r/g;

/**
 * Whether the last line is written over and over, as a progress bar is: that asks nothing, however long it stands. A question that
 * is drawn anew stays the same.
 */
function isWrittenOver(output: string): boolean {
  const texts = plain(output.replace(AFTER_ANSWER, '')).split('\n').at(-1)!.split('\r');
  return texts[0]!.trim() !== texts.at(-1)!.trim();
}
