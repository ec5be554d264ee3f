/**
 * The one table of commands. Menus, key chords, the palette and the empty editor's hints all read it;
 * each feature adds its own commands when the page starts.
 */
import { signal } from '@preact/signals';
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { asPressed } from '../../../ui/mac.ts';
import { isWhole, whenWhole } from '../../../ui/whole-page.ts';
import { formatShortcutHint } from '../../preferences/chords.ts';
import { showFailure } from '../../status/page/status.ts';
import { chordOf } from './keymap.ts';

export interface Command {
  /** Lower-case words joined by hyphens, as in `save-all`. */
  readonly id: string;
  /** What menus and the palette show; a function where it follows some state. */
  readonly label: string | (() => string);
  readonly enabled?: () => boolean;
  /** Works on the person's machine: there is no such command in a tab of the platform's website. */
  readonly needsDesktop?: boolean;
  readonly run: (argument?: unknown) => unknown;
}

const added = signal<ReadonlyMap<string, Command>>(new Map());

export function addCommands(...more: Command[]): void {
  const usable = more.filter((command) => hasDesktop || !command.needsDesktop);
  added.value = new Map([...added.peek(), ...usable.map((command) => [command.id, command] as const)]);
}

/** While the page still loads any command is taken to be there: menus and buttons are whole from the first. */
export const findCommand = (id: string): Command | undefined =>
  added.value.get(id) ?? (isWhole.value ? undefined : { id, label: '', run() {} });

export const isEnabled = (command: Command): boolean => command.enabled?.() ?? true;

export const labelOf = ({ label }: Command): string => (typeof label === 'string' ? label : label());

export function canRun(id: string): boolean {
  const command = added.peek().get(id);
  return command !== undefined && isEnabled(command);
}

/**
 * Runs a command by id, the one way to do so, and tells whether it went well; one that cannot run does nothing, and one
 * that still loads runs once it is there.
 */
export async function runCommand(id: string, argument?: unknown): Promise<boolean> {
  const run = () => canRun(id) && attempt(() => findCommand(id)!.run(argument));
  return added.peek().has(id) ? run() : whenWhole(run);
}

/** Does what a person has asked for. Whatever it fails with is told and reported here. */
export async function attempt(run: () => unknown): Promise<boolean> {
  try {
    await run();
    return true;
  } catch (error) {
    reportError(error);
    showFailure(error, 'Action failed');
    return false;
  }
}

/** What stands on the key left of "1": "^" on a German keyboard. */
const backtickKey = signal('`');
const { keyboard } = navigator as { keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> } };
void keyboard?.getLayoutMap().then((keys) => (backtickKey.value = keys.get('Backquote') ?? '`'));

/** The chord of a command as it is shown; empty when it has none. */
export const chordText = (id: string): string =>
  asPressed(formatShortcutHint(chordOf(id))).replace(/`$/, () => backtickKey.value);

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
