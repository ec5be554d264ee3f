/** Key chords as text ("Ctrl+Shift+F"), how a pressed key matches one, and the chords that can be changed. */

const SHORTCUT_BACKTICK_KEY = '`';

export const DEFAULT_KEYBINDINGS = {
  save: 'Ctrl+S',
  quickOpen: 'Ctrl+P',
  search: 'Ctrl+Shift+F',
  terminal: `Ctrl+${SHORTCUT_BACKTICK_KEY}`,
  newTerminal: `Ctrl+Shift+${SHORTCUT_BACKTICK_KEY}`,
  showTerminal: 'Ctrl+J',
  toggleSidebar: 'Ctrl+B',
  markdownPreview: 'Ctrl+Shift+M',
};

export type BindingName = keyof typeof DEFAULT_KEYBINDINGS;
export type Keybindings = Readonly<Record<BindingName, string>>;

/** The chords that the settings dialog offers for change, with their labels. */
export const CHANGEABLE_BINDINGS: readonly (readonly [BindingName, string])[] = [
  ['save', 'Save'],
  ['quickOpen', 'Quick Open'],
  ['search', 'Search'],
  ['terminal', 'Toggle terminal panel'],
  ['toggleSidebar', 'Primary sidebar'],
];

/** Stored chords over the defaults; what is no text counts as not stored. */
export function readKeybindings(stored: unknown): Keybindings {
  const record = (typeof stored === 'object' && stored) || {};
  const chords = Object.entries(record).filter(
    ([name, chord]) => Object.hasOwn(DEFAULT_KEYBINDINGS, name) && typeof chord === 'string',
  );
  return { ...DEFAULT_KEYBINDINGS, ...Object.fromEntries(chords) };
}

/** One form for all ways to write a chord: lower case, no blanks, Cmd and Control as "ctrl". */
const normalizeShortcut = (chord: string): string =>
  chord
    .toLowerCase()
    .replace(/\s+/g, '')
    .replace('cmdorctrl', 'ctrl')
    .replace('cmd', 'ctrl')
    .replace('control', 'ctrl')
    .replace('backtick', SHORTCUT_BACKTICK_KEY)
    .replace('backquote', SHORTCUT_BACKTICK_KEY);

/** What matching needs to know of a key event. */
export interface KeyPress {
  readonly key: string;
  readonly code: string;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
  readonly altKey: boolean;
}

export function isShortcutPressed(event: KeyPress, chord: string): boolean {
  const parts = normalizeShortcut(chord).split('+').filter(Boolean);
  const key = parts.pop() ?? '';
  const isShifted = event.shiftKey && !(key === SHORTCUT_BACKTICK_KEY && isShiftedBacktick(event));
  return (
    (event.ctrlKey || event.metaKey) === parts.includes('ctrl') &&
    isShifted === parts.includes('shift') &&
    event.altKey === parts.includes('alt') &&
    shortcutKeyTokenMatchesEvent(event, key)
  );
}

/** In Japan the backtick is typed with Shift; from Switzerland to Norway too, and there it waits for the letter below it. */
const isShiftedBacktick = ({ key, code, shiftKey }: KeyPress): boolean =>
  shiftKey && ((key === '`' && code !== 'Backquote') || (key === 'Dead' && code === 'Equal'));

/** The chord that a press stands for; empty for keys that write or move, and while only modifiers are held. */
export function chordOf(event: KeyPress): string {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event;
  const isFunctionKey = /^F\d+$/.test(key);
  if (!(ctrlKey || metaKey || altKey || isFunctionKey) || /^(Control|Meta|Alt|Shift|AltGraph)$/.test(key)) {
    return '';
  }
  const name = code === 'Backquote' ? SHORTCUT_BACKTICK_KEY : key.length === 1 ? key.toUpperCase() : key;
  const held = [(ctrlKey || metaKey) && 'Ctrl', altKey && 'Alt', shiftKey && 'Shift'];
  return [...held, name].filter(Boolean).join('+');
}

function shortcutKeyTokenMatchesEvent(event: KeyPress, token: string): boolean {
  const key = event.key.toLowerCase();
  // With Shift many keyboards report the character above the backtick. In Spain it stands right of the P, and waits for a letter.
  if (token === SHORTCUT_BACKTICK_KEY) {
    const isAtP = key === 'dead' && event.code === 'BracketLeft';
    return key === '`' || key === '~' || event.code === 'Backquote' || isAtP || isShiftedBacktick(event);
  }
  // In France digits are typed with Shift, which nobody holds for a chord.
  const isDigit = !event.shiftKey && event.code === `Digit${token}`;
  if (token.length < 2) return token !== '' && (key === token || isDigit);
  return key === token || event.code.toLowerCase() === token;
}

/** Any other chord is a letter that could no longer be typed: "Strg+S" would be the S alone. */
const WRITES_NOTHING = /(?:^|\+)(?:(?:ctrl|alt)\+|f\d+$)/;

/** The first thing wrong with a set of chords, in words for the user; empty when it is sound. */
export function validateShortcutConflicts(chords: Readonly<Record<string, string>>): string {
  const taken = new Set<string>();
  for (const [name, chord] of Object.entries(chords)) {
    const normal = normalizeShortcut(chord);
    if (!normal) return `Shortcut for ${name} is empty`;
    if (!WRITES_NOTHING.test(normal)) return `Shortcut for ${name} needs Ctrl or Alt: ${chord}`;
    if (taken.has(normal)) return `Shortcut conflict: ${chord}`;
    taken.add(normal);
  }
  return '';
}

/** As menus show a chord. */
export const formatShortcutHint = (chord: string): string =>
  chord
    .trim()
    .replace(/\s*\+\s*/g, '+')
    .replace(/cmdorctrl/i, 'Ctrl');

/** As the empty editor shows a chord. */
export const editorEmptyStateFormatChord = (chord: string): string =>
  chord.trim().replace(/\s*\+\s*/g, ' + ');
