/**
 * The one table of commands. Menus, key chords, the palette and the empty editor's hints all read it;
 * each feature adds its own commands when the page starts.
 */
import { computed, signal } from '@preact/signals';
import { DEFAULT_KEYBINDINGS, formatShortcutHint } from '../../preferences/chords.ts';
import { settings } from '../../preferences/page/settings.ts';
import { COMMAND_ROWS, type CommandRow } from '../menus.ts';

export interface Command {
  /** Lower-case words joined by hyphens, as in `save-all`. */
  readonly id: string;
  /** What menus and the palette show; a function where it follows some state. */
  readonly label: string | (() => string);
  /** The default chord, as in `CmdOrCtrl+Shift+P`, unless the menus or `keys.ts` already give it one. */
  readonly chord?: string;
  readonly enabled?: () => boolean;
  /** A check mark beside the label. */
  readonly checked?: () => boolean;
  readonly run: (argument?: unknown) => unknown;
}

const added = signal<ReadonlyMap<string, Command>>(new Map());

export const commands = computed(() => [...added.value.values()]);

export function addCommands(...more: Command[]): void {
  added.value = new Map([...added.peek(), ...more.map((command) => [command.id, command] as const)]);
}

export const findCommand = (id: string): Command | undefined => added.value.get(id);

export const isEnabled = (command: Command): boolean => command.enabled?.() ?? true;

export const labelOf = ({ label }: Command): string => (typeof label === 'string' ? label : label());

/** Runs a command by id; one that is unknown or cannot run now does nothing. */
export function runCommand(id: string, argument?: unknown): void {
  const command = added.peek().get(id);
  if (command && isEnabled(command)) command.run(argument);
}

/** The chord in force for a row of the menus; empty when it has none. */
export function chordOfRow({ binding, chord = '' }: Pick<CommandRow, 'binding' | 'chord'>): string {
  return binding ? settings.value.keybindings[binding].trim() || DEFAULT_KEYBINDINGS[binding] : chord;
}

/** Chords of commands that stand in no menu. */
const OTHER_CHORDS: Readonly<Record<string, Pick<CommandRow, 'binding' | 'chord'>>> = {
  'quick-open': { binding: 'quickOpen' },
  'new-ai-chat': { chord: 'Ctrl+Shift+L' },
  'focus-ai': { chord: 'Ctrl+L' },
  'maximize-ai-panel': { chord: 'Ctrl+Alt+E' },
};

const chordRow = (id: string) =>
  COMMAND_ROWS.find((row) => row.id === id && (row.binding || row.chord)) ?? OTHER_CHORDS[id];

/** Whether the chord of a command is one of those that settings keep. */
export const hasBinding = (id: string): boolean => chordRow(id)?.binding !== undefined;

/** The chord of a command as it is shown; empty when it has none. */
export function chordText(id: string): string {
  const row = chordRow(id);
  return formatShortcutHint(row ? chordOfRow(row) : (findCommand(id)?.chord ?? ''));
}

/** Rows that a feature loads each time their menu opens, for example the folders opened last. */
export interface LiveRows {
  /** Shown until the rows are there. */
  readonly loading: string;
  /** Shown when there are none. */
  readonly empty: string;
  readonly load: () => Promise<readonly LiveRow[]>;
}

export interface LiveRow {
  readonly label: string;
  /** A second line, and the row's tip. */
  readonly detail?: string;
  readonly run: () => unknown;
}

const live = signal<ReadonlyMap<string, LiveRows>>(new Map());
export const liveRows = (id: string): LiveRows | undefined => live.value.get(id);

/** Fills the menu that opens beside the row `id`, for example `open-recent-first`. */
export function addLiveRows(id: string, rows: LiveRows): void {
  live.value = new Map([...live.peek(), [id, rows]]);
}
