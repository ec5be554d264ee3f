/**
 * The one table of commands. Menus, key chords, the palette and the empty editor's hints all read it;
 * each feature adds its own commands when the page starts.
 */
import { computed, signal } from '@preact/signals';

export interface Command {
  /** Lower-case words joined by hyphens, as in `save-all`. */
  readonly id: string;
  /** What menus and the palette show; a function where it follows some state. */
  readonly label: string | (() => string);
  /** The default chord, as in `CmdOrCtrl+Shift+P`. */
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

/** Runs a command by id; one that is unknown or cannot run now does nothing. */
export function runCommand(id: string, argument?: unknown): void {
  const command = added.peek().get(id);
  if (command && isEnabled(command)) command.run(argument);
}
