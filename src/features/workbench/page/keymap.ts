/**
 * Which chord runs which command, and where. This is the only table of chords: menus, tips and the empty editor show
 * what stands here. A row whose command nobody has added does nothing.
 */
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { isMac } from '../../../ui/mac.ts';
import { FIELD } from '../../../ui/typing.ts';
import {
  type BindingName,
  chordOf as chordPressed,
  DEFAULT_KEYBINDINGS,
  isShortcutPressed,
} from '../../preferences/chords.ts';
import { settings } from '../../preferences/page/settings.ts';
import { isKeyboardLed } from './focus.ts';
import { assistantOpen } from './layout.ts';

export interface KeyRow {
  readonly command: string;
  /** The chord, or the name under which the settings keep one that the person can change. */
  readonly chord?: string;
  readonly binding?: BindingName;
  /** Seen before the control that has the focus, which then gets nothing of the key. */
  readonly isFirst?: boolean;
  /** Asked when the key is pressed. */
  readonly where?: Where;
  /** Acts on the file that one works in, or leads on from it: for one that is still on its way it waits, in its turn. */
  readonly isOfFile?: boolean;
  /** What the status line says. */
  readonly says?: string;
}

type Where = (event: KeyboardEvent) => boolean;

const inside =
  (places: string): Where =>
  ({ target }) =>
    target instanceof Element && target.closest(places) !== null;
const outside =
  (places: string): Where =>
  (event) =>
    !inside(places)(event);

const EDITOR = '.monaco-editor';
/** A terminal marks itself so while one program fills it: an editor there has its own chord for saving. */
const FULL_SCREEN = '[data-full-screen]';
/** And so while a program reads single keys beside what was said before, as git's pager and `top` do. */
const PAGED = `${FULL_SCREEN}, [data-pager]`;
/** Also what a program has said: no shell is there that would have a use for the chords. */
const SCREEN = '.xterm';
/** The last one holds the keys for a terminal that still loads. */
const TERMINAL = `${SCREEN}:not(.output *), ${FULL_SCREEN}, #terminalSessionStage, #terminalSessionList, .early-keys[aria-label="Terminal"]`;
/** Holds the keys for a text. */
const WAITING = '.early-keys[aria-label="Editor"]';

/** The bar over an editor has Ctrl+K to itself. */
export const isInlineEditOpen = (): boolean =>
  document.querySelector('.inline-edit')?.checkVisibility() ?? false;
const isInPlainField: Where = (event) => inside(`${FIELD}, select`)(event) && outside(EDITOR)(event);

const shouldHandleAssistantChatTabShortcuts: Where = (event) =>
  assistantOpen.peek() && outside(`${EDITOR}, ${TERMINAL}`)(event);
const shouldHandleGlobalAssistantShortcut: Where = (event) =>
  outside(TERMINAL)(event) && !isInPlainField(event);

/** The live preview has nothing to show of such a file, and may go on showing another page beside it. */
const isAtMarkdown: Where = (event) =>
  !isInPlainField(event) && document.querySelector('.markdown-mode') !== null && outside('.preview')(event);

/** On a Mac these move by words. */
const mayLeadBack: Where = (event) => inside('.panes')(event) && !isMac;

/** Not where the keyboard has only come by itself; who has just chosen a terminal in the list is there on purpose. */
const isAtWorkInTerminal: Where = (event) =>
  inside(TERMINAL)(event) && (!isKeyboardLed() || isKeyboardLed('.bottom-panel'));

/** A shell clears its screen with Ctrl+L, and has no use for Cmd. Who has marked something there wants to ask about it. */
const leadsToPrompt: Where = (event) =>
  outside(TERMINAL)(event) ||
  (isMac && event.metaKey) ||
  (event.target as Element).closest('.xterm')?.querySelector('.xterm-selection div') != null;

/** At a shell's prompt these only write signs that nobody wants, or run what stands there. */
const ALSO_AT_PROMPT = { isFirst: true, where: outside(PAGED) } as const;
/** What runs there was started here: a game that knows no end has one. */
const ALSO_AT_GAME = { isFirst: true, where: outside(`:is(${PAGED}):not(.output *)`) } as const;

/** Of two rows that fit a key the upper one takes it. */
const KEYMAP: readonly KeyRow[] = [
  // Wherever one is: who presses these believes that the files are saved.
  { command: 'save', binding: 'save', isOfFile: true, isFirst: true, where: outside(FULL_SCREEN) },
  { command: 'save-all', isOfFile: true, chord: 'Alt+Ctrl+S', isFirst: true },
  { command: 'toggle-primary-sidebar', binding: 'toggleSidebar', isFirst: true, where: outside(TERMINAL) },
  { command: 'toggle-markdown-preview', binding: 'markdownPreview', isOfFile: true, isFirst: true },
  { command: 'new-chat', chord: 'Ctrl+T', isFirst: true, where: shouldHandleAssistantChatTabShortcuts },
  // Elsewhere it closes the file.
  { command: 'close-chat', chord: 'Ctrl+W', isFirst: true, where: inside('.assistant') },
  { command: 'new-ai-chat', chord: 'Ctrl+Shift+L', isFirst: true, says: 'New AI chat (Ctrl/Cmd+Shift+L)' },
  { command: 'maximize-ai-panel', chord: 'Ctrl+Alt+E', isFirst: true, where: outside(TERMINAL) },
  // These two lead there, and never away: who presses them types on at once.
  { command: 'focus-ai', chord: 'Ctrl+L', isFirst: true, where: leadsToPrompt },
  { command: 'focus-explorer', chord: 'Ctrl+Shift+E', isFirst: true },
  { command: 'write-commit-message', chord: 'Ctrl+Shift+G', isFirst: true },
  { command: 'focus-left-editor', chord: 'Ctrl+1', isFirst: true },
  { command: 'focus-right-editor', chord: 'Ctrl+2', isFirst: true },
  { command: 'toggle-screen-reader', chord: 'Shift+Alt+F1', isFirst: true },
  // Text and terminals have a use for Tab.
  { command: 'next-part', chord: 'F6', ...ALSO_AT_PROMPT },
  { command: 'previous-part', chord: 'Shift+F6', ...ALSO_AT_PROMPT },
  // No other key leads from one terminal to the next: each has a use for Tab.
  { command: 'next-terminal', chord: 'Ctrl+PageDown', isFirst: true, where: inside(TERMINAL) },
  { command: 'previous-terminal', chord: 'Ctrl+PageUp', isFirst: true, where: inside(TERMINAL) },
  // What one types next would go to the program that runs there.
  { command: 'split-terminal', chord: 'Ctrl+Shift+5', isFirst: true },
  { command: 'split-terminal', chord: 'Ctrl+Shift+Digit5', isFirst: true },
  { command: 'editor-used-before', isOfFile: true, chord: 'Ctrl+Tab', ...ALSO_AT_PROMPT },
  { command: 'editor-used-after', isOfFile: true, chord: 'Ctrl+Shift+Tab', ...ALSO_AT_PROMPT },
  { command: 'next-editor', isOfFile: true, chord: 'Ctrl+PageDown', ...ALSO_AT_PROMPT },
  { command: 'previous-editor', isOfFile: true, chord: 'Ctrl+PageUp', ...ALSO_AT_PROMPT },

  // Before the editor, which takes the key of some keyboards for another one.
  { command: 'toggle-split', isOfFile: true, chord: 'Ctrl+\\', isFirst: true, where: outside(TERMINAL) },
  // Before the editor, which would list suggestions. In a terminal it is the tabulator.
  { command: 'choose-composer-mode', chord: 'Ctrl+I', isFirst: true, where: outside(TERMINAL) },
  // In the editor it deletes a line.
  {
    command: 'generate-feature',
    chord: 'Ctrl+Shift+K',
    where: shouldHandleGlobalAssistantShortcut,
    says: 'Generate feature ready (Ctrl/Cmd+Shift+K)',
  },
  // Before the terminal, which would send it to the shell. An editor there cuts a line with it, and so does the shell
  // where something stands behind the cursor.
  {
    command: 'open-terminal-command',
    chord: 'Ctrl+K',
    isFirst: true,
    where: (event) =>
      inside(TERMINAL)(event) && outside(`${PAGED}, [data-within-line], [data-led-back]`)(event),
  },
  // What one looks for would run in the shell.
  {
    command: 'terminal-find',
    chord: 'Ctrl+F',
    isFirst: true,
    where: (event) => inside(`${SCREEN}, ${TERMINAL}`)(event) && outside(PAGED)(event),
  },
  // Before the editor, which would wait for a second key after it.
  { command: 'inline-edit', chord: 'Ctrl+K', isFirst: true, where: inside('.pane') },
  { command: 'suggest-next', chord: 'Ctrl+Alt+.' },
  { command: 'suggest-next', chord: 'Ctrl+Alt+Period' },
  {
    command: 'generate-feature',
    chord: 'Ctrl+K',
    where: (event) =>
      !isInlineEditOpen() &&
      outside(`${EDITOR}, #aiComposer`)(event) &&
      shouldHandleGlobalAssistantShortcut(event),
    says: 'Generate feature ready (Ctrl/Cmd+Shift+K for Generate; Ctrl/Cmd+K for inline edit)',
  },
  // From a prompt no other key leads to a file, and the shell has the arrow up for its own.
  { command: 'quick-open', binding: 'quickOpen', ...ALSO_AT_PROMPT },
  { command: 'open-command-palette', chord: 'Ctrl+Shift+P' },
  { command: 'open-command-palette', chord: 'Ctrl+Alt+Shift+P' },
  { command: 'focus-search', binding: 'search' },
  // What somebody types after these, as they do in other editors, would land in the text.
  { command: 'open-command-palette', chord: 'F1', where: outside(TERMINAL) },
  { command: 'focus-search', chord: 'Ctrl+Shift+H' },
  { command: 'focus-search', chord: 'Ctrl+T', where: inside(EDITOR) },
  // In the text of a Mac, Ctrl leads to the end of the line.
  {
    command: 'quick-open',
    chord: 'Ctrl+E',
    where: (event) => outside(TERMINAL)(event) && !(isMac && event.ctrlKey),
  },
  // Before the terminal: where the sign of the chord waits for a letter, as "^" on a German keyboard, that would take the next key
  // for one, and neither Ctrl+C nor an arrow would reach the shell. What one types next is meant for the text that one has come from.
  { command: 'toggle-terminal', binding: 'terminal', isFirst: true, where: isAtWorkInTerminal },
  // From wherever one is: who hides the panel and is led into it instead types on in a shell, and Ctrl+Z stops what runs there.
  {
    command: 'toggle-terminal',
    binding: 'showTerminal',
    ...ALSO_AT_PROMPT,
    says: 'Terminal panel (Ctrl/Cmd+J)',
  },
  {
    command: 'new-terminal',
    binding: 'newTerminal',
    isFirst: true,
    says: 'New terminal (Ctrl/Cmd+Shift+`)',
  },
  // From elsewhere it leads there: the command that follows would land in the text.
  { command: 'show-terminal', binding: 'terminal', isFirst: true },
  // The shell would write it out.
  { command: 'toggle-terminal', chord: 'Alt+F12', isFirst: true, where: isAtWorkInTerminal },
  { command: 'show-terminal', chord: 'Alt+F12', isFirst: true },

  // What one types next would run in the shell.
  { command: 'new-text-file', isOfFile: true, chord: 'Ctrl+N', ...ALSO_AT_PROMPT },
  { command: 'new-window', chord: 'Ctrl+Shift+N' },
  { command: 'open-file', chord: 'Ctrl+O', ...ALSO_AT_PROMPT },
  { command: 'open-workspace', chord: 'Ctrl+Alt+O', isFirst: true },
  { command: 'save-as', isOfFile: true, chord: 'Ctrl+Shift+S' },
  { command: 'open-settings-panel', chord: 'Ctrl+,' },
  { command: 'close-editor', isOfFile: true, chord: 'Ctrl+W' },
  // Other terminals open another one with it: the command that follows would land in a file.
  { command: 'new-terminal', chord: 'Ctrl+Shift+T', where: inside(TERMINAL) },
  { command: 'reopen-chat', chord: 'Ctrl+Shift+T', where: inside('.assistant') },
  { command: 'reopen-editor', isOfFile: true, chord: 'Ctrl+Shift+T' },
  // Other terminals close one of theirs with it.
  { command: 'close-terminal', chord: 'Ctrl+Shift+W', where: inside(TERMINAL) },
  { command: 'close-folder', chord: 'Ctrl+Shift+W' },
  { command: 'close-window', chord: 'Alt+F4', isFirst: true },
  { command: 'quit', chord: 'Ctrl+Q' },
  { command: 'editor-find', isOfFile: true, chord: 'Ctrl+F' },
  { command: 'editor-replace', isOfFile: true, chord: 'Ctrl+H' },
  // The editor has these itself. Who has just clicked a file in the tree means that one.
  { command: 'find-next', isOfFile: true, chord: 'F3' },
  { command: 'find-previous', isOfFile: true, chord: 'Shift+F3' },
  { command: 'go-to-line', isOfFile: true, chord: 'Ctrl+G' },
  // What the editor leaves of it would open the engine's developer tools.
  { command: 'go-to-definition', chord: 'F12', where: inside(EDITOR) },
  { command: 'go-back', chord: 'Alt+ArrowLeft', where: mayLeadBack },
  { command: 'go-forward', chord: 'Alt+ArrowRight', where: mayLeadBack },
  { command: 'toggle-markdown-preview', isOfFile: true, chord: 'Ctrl+Shift+V', where: isAtMarkdown },
  // In a field it pastes.
  {
    command: 'toggle-live-preview',
    isOfFile: true,
    chord: 'Ctrl+Shift+V',
    where: (event) => !isInPlainField(event),
  },
  { command: 'toggle-word-wrap', isOfFile: true, chord: 'Alt+Z' },
  { command: 'toggle-breakpoint', isOfFile: true, chord: 'F9' },
  // While a program is debugged; else F5 runs the file.
  { command: 'debug-continue', chord: 'F5', ...ALSO_AT_PROMPT },
  { command: 'debug-step-over', chord: 'F10', ...ALSO_AT_PROMPT },
  { command: 'debug-step-into', chord: 'F11', ...ALSO_AT_PROMPT },
  { command: 'debug-step-out', chord: 'Shift+F11', ...ALSO_AT_PROMPT },
  // Who reads a page means the page: no program starts or ends by it, and no file closes.
  ...['F5', 'Ctrl+F5', 'Shift+F5', 'Ctrl+R', 'Ctrl+Shift+R'].map((chord) => {
    return { command: 'reload-live-preview', chord, isFirst: true, where: inside('.preview') } as const;
  }),
  { command: 'toggle-live-preview', chord: 'Ctrl+W', isFirst: true, where: inside('.preview') },
  { command: 'stop-debugging', chord: 'Shift+F5', ...ALSO_AT_GAME },
  { command: 'stop-run', chord: 'Shift+F5', ...ALSO_AT_GAME },
  // Whoever has set a breakpoint in a file would see its program run past it.
  { command: 'debug-current-file', isOfFile: true, chord: 'F5', ...ALSO_AT_PROMPT },
  { command: 'run-current-file', isOfFile: true, chord: 'F5', ...ALSO_AT_PROMPT },
  { command: 'open-tasks-panel', chord: 'Ctrl+Shift+B' },
];

const chordOfRow = ({ binding, chord = '' }: KeyRow): string =>
  binding ? settings.value.keybindings[binding].trim() || DEFAULT_KEYBINDINGS[binding] : chord;

/** These a browser keeps to itself: no page in a tab hears of them. */
const OF_THE_BROWSER = /^Ctrl\+(Shift\+)?([NTW]|Tab)$/;

/** The chord in force for a command; empty when it has none. */
export function chordOf(command: string): string {
  const row = KEYMAP.find((row) => row.command === command);
  const chord = row ? chordOfRow(row) : '';
  return hasDesktop || !OF_THE_BROWSER.test(chord) ? chord : '';
}

/** Whether the settings keep the chord of a command. */
export const hasBinding = (command: string): boolean =>
  KEYMAP.some((row) => row.command === command && row.binding !== undefined);

/** The command whose chord the settings keep under a name. */
export const commandOf = (binding: BindingName): string =>
  KEYMAP.find((row) => row.binding === binding)!.command;

/** The rows that a key fits where it was pressed, the one that takes it first. None fits a key that writes. */
export const rowsFor = (event: KeyboardEvent, isFirst: boolean): readonly KeyRow[] =>
  chordPressed(event)
    ? KEYMAP.filter(
        (row) =>
          (row.isFirst ?? false) === isFirst &&
          !(row.isOfFile && inside(WAITING)(event)) &&
          isShortcutPressed(event, chordOfRow(row)) &&
          row.where?.(event) !== false,
      )
    : [];
