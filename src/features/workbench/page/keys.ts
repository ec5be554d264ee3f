/**
 * Which chord runs which command, and where. A key acts once: the first row that fits takes it, and what the
 * page or a field has used never runs a menu's chord too. Nothing that is left over reaches the browser, which
 * would save the page, reload it or open windows.
 */

import { type BindingName, isShortcutPressed } from '../../preferences/chords.ts';
import { showStatus } from '../../status/page/status.ts';
import { COMMAND_ROWS } from '../menus.ts';
import { chordOfRow, commands, findCommand, isEnabled } from './commands.ts';
import { assistantOpen } from './layout.ts';

interface KeyRow {
  readonly command: string;
  readonly chord?: string;
  readonly binding?: BindingName;
  /** Asked when the key is pressed. */
  readonly where?: (event: KeyboardEvent) => boolean;
  /** What the status line says. */
  readonly says?: string;
  readonly argument?: unknown;
}

const isIn = (event: KeyboardEvent, places: string) =>
  event.target instanceof Element && event.target.closest(places) !== null;

const FIELD =
  'input, textarea, select, [contenteditable]:not([contenteditable="false"]), .native-edit-context';
const EDITOR = '.monaco-editor';
const TERMINAL = '.xterm, #terminalSessionStage, #terminalSessionList';

/** Quick open and the palette mark themselves with `data-picker`. */
const isPicking = () => document.querySelector('[data-picker]') !== null;
const isInField = (event: KeyboardEvent) => isIn(event, FIELD);
const isInPlainField = (event: KeyboardEvent) => isInField(event) && !isIn(event, EDITOR);
const isInTerminal = (event: KeyboardEvent) => isIn(event, TERMINAL);

const shouldHandleAssistantChatTabShortcuts = (event: KeyboardEvent) =>
  !isPicking() && assistantOpen.peek() && !isIn(event, EDITOR) && !isInTerminal(event);
const shouldHandleGlobalAssistantShortcut = (event: KeyboardEvent) =>
  !isPicking() && !isInTerminal(event) && !isInField(event);

/** Seen before the control that has the focus, which then gets nothing of the key. */
const BEFORE: readonly KeyRow[] = [
  { command: 'save', binding: 'save', where: (event) => !isPicking() && !isInPlainField(event) },
  {
    command: 'toggle-primary-sidebar',
    binding: 'toggleSidebar',
    where: (event) => !isPicking() && !isInPlainField(event) && !isIn(event, `#terminalPanel, ${TERMINAL}`),
  },
  { command: 'toggle-markdown-preview', binding: 'markdownPreview', where: () => !isPicking() },
  { command: 'new-chat', chord: 'Ctrl+T', where: shouldHandleAssistantChatTabShortcuts },
  { command: 'close-chat', chord: 'Ctrl+W', where: shouldHandleAssistantChatTabShortcuts },
  {
    command: 'new-ai-chat',
    chord: 'Ctrl+Shift+L',
    where: shouldHandleGlobalAssistantShortcut,
    says: 'New AI chat (Ctrl/Cmd+Shift+L)',
  },
  { command: 'maximize-ai-panel', chord: 'Ctrl+Alt+E', where: shouldHandleGlobalAssistantShortcut },
];

/** Seen after the control that has the focus, when it let the key through. */
const AFTER: readonly KeyRow[] = [
  { command: 'open-terminal-command', chord: 'Ctrl+K', where: isInTerminal },
  {
    command: 'focus-ai',
    chord: 'Ctrl+L',
    where: shouldHandleGlobalAssistantShortcut,
    says: 'AI chat focused (Ctrl/Cmd+L)',
  },
  { command: 'suggest-next', chord: 'Ctrl+Alt+.' },
  { command: 'suggest-next', chord: 'Ctrl+Alt+Period' },
  {
    command: 'generate-feature',
    chord: 'Ctrl+Shift+K',
    where: shouldHandleGlobalAssistantShortcut,
    says: 'Generate feature ready (Ctrl/Cmd+Shift+K)',
  },
  {
    command: 'generate-feature',
    chord: 'Ctrl+K',
    where: (event) => !isIn(event, `${EDITOR}, #aiComposer`) && shouldHandleGlobalAssistantShortcut(event),
    says: 'Generate feature ready (Ctrl/Cmd+Shift+K for Generate; Ctrl/Cmd+K for inline edit)',
  },
  { command: 'quick-open', binding: 'quickOpen' },
  {
    command: 'open-suggestions',
    chord: 'Ctrl+Alt+S',
    where: (event) => !event.repeat && !isInField(event),
    says: 'Suggestions opened (Ctrl/Cmd+Alt+S)',
  },
  { command: 'open-command-palette', chord: 'Ctrl+Shift+P' },
  { command: 'open-command-palette', chord: 'Ctrl+Alt+Shift+P' },
  { command: 'focus-search', binding: 'search' },
  { command: 'toggle-terminal', binding: 'terminal' },
  { command: 'new-terminal', binding: 'newTerminal', says: 'New terminal (Ctrl/Cmd+Shift+`)' },
  { command: 'show-terminal', binding: 'showTerminal', says: 'Terminal panel (Ctrl/Cmd+J)' },
];

/** A menu's chords act wherever the rows above let the key pass, but these two mean nothing in a field. */
const NOT_IN_FIELDS = new Set(['save', 'toggle-primary-sidebar']);
const MENU: readonly KeyRow[] = COMMAND_ROWS.filter(({ id }) => !NOT_IN_FIELDS.has(id)).map((row) => ({
  ...row,
  command: row.id,
}));

const placed = new Set([...BEFORE, ...AFTER, ...MENU].map(({ command }) => command));
const ownChords = (): KeyRow[] =>
  commands
    .peek()
    .filter(({ id, chord }) => chord && !placed.has(id))
    .map(({ id, chord }) => ({ command: id, chord }));

/** Runs the first row that fits the key; tells whether there was one. */
function runFirst(rows: readonly KeyRow[], event: KeyboardEvent): boolean {
  // AltGr types characters; some systems report it as Ctrl and Alt.
  if (event.getModifierState('AltGraph')) return false;
  for (const row of rows) {
    const command = findCommand(row.command);
    if (!command || !isEnabled(command)) continue;
    if (!isShortcutPressed(event, chordOfRow(row)) || row.where?.(event) === false) continue;
    if (isQuestionOpen()) return false;
    event.preventDefault();
    command.run(row.argument);
    if (row.says) showStatus(row.says);
    return true;
  }
  return false;
}

const isQuestionOpen = () => document.querySelector(':modal:not([data-picker])') !== null;

const isMac = /mac/i.test(navigator.platform);

/** Keys that edit or move within text, which fields leave to the browser. */
function isTextKey(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (event.getModifierState('AltGraph')) return true;
  const moves = /^(Arrow(Left|Right|Up|Down)|Home|End|Backspace|Delete)$/.test(key);
  if (isMac && (moves || (altKey && !metaKey && !ctrlKey))) return true;
  if (isMac && ctrlKey && !metaKey && !altKey) return /^[abdefhknpty]$/i.test(key);
  if (altKey) return false;
  if (/^[acvxz]$/i.test(key)) return true;
  return moves || key === 'Insert' || (/^y$/i.test(key) && !shiftKey);
}

/** Developer tools, and the menu of what has the focus. */
const BROWSER_CHORDS = ['F12', 'Ctrl+Shift+I', 'Shift+F10'];
const isForBrowser = (event: KeyboardEvent) =>
  BROWSER_CHORDS.some((chord) => isShortcutPressed(event, chord)) || isTextKey(event);

export function installKeys(): void {
  window.addEventListener(
    'keydown',
    (event) => {
      if (runFirst(BEFORE, event)) event.stopPropagation();
    },
    { capture: true },
  );
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || runFirst(AFTER, event)) return;
    if (runFirst(MENU, event) || runFirst(ownChords(), event)) return;
    const isChord = event.ctrlKey || event.metaKey || event.altKey || /^F\d+$/.test(event.key);
    if (isChord && !isForBrowser(event)) event.preventDefault();
  });
}
