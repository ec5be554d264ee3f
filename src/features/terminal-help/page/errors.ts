/** Watches what the terminals say for a command that was not found or not permitted, until the next one is entered. */
import { computed, signal } from '@preact/signals';
import { sinceCleared, stripAnsiSequences } from '../../processes/output.ts';
import type { Terminal } from '../../terminal/page/session.ts';
import { activeTerminal, onTerminalOutput } from '../../terminal/page/terminals.ts';
import { type ShellError, shellErrorIn } from '../shell-errors.ts';

export interface FoundError {
  readonly terminal: Terminal;
  readonly kind: ShellError;
  /** What the terminal said last, without escape sequences. */
  readonly output: string;
}

const KEPT = 16_000;
/** The line that the last Enter has ended, and what came since. */
const outputs = new WeakMap<Terminal, { readonly said: string; readonly enteredAt: number }>();
const found = signal<FoundError | undefined>(undefined);

/** In the terminal on show. */
export const shownError = computed(() =>
  found.value?.terminal === activeTerminal.value ? found.value : undefined,
);

const shownOf = (said: string): string => stripAnsiSequences(sinceCleared(said));

export function watchOutput(): void {
  onTerminalOutput((terminal, chunk) => {
    const enteredAt = terminal.enteredAt();
    const before = outputs.get(terminal) ?? { said: '\n', enteredAt };
    const kept = before.enteredAt === enteredAt ? before.said : before.said.replace(/^.*\n/s, '');
    // With what came before, as a sequence may arrive in pieces.
    const said = (kept + chunk).slice(-KEPT);
    outputs.set(terminal, { said, enteredAt });
    // What one types there, now or before that Enter, is no error.
    const kind = shellErrorIn(shownOf(said.slice(said.indexOf('\n') + 1, said.lastIndexOf('\n') + 1)));
    if (!kind) {
      if (found.peek()?.terminal === terminal) found.value = undefined;
    } else if (terminal === activeTerminal.peek()) found.value = { terminal, kind, output: shownOf(said) };
  });
}

/** The person has seen it: only what the terminal says from now on counts. */
export function dismissError({ terminal }: FoundError): void {
  outputs.delete(terminal);
  found.value = undefined;
}
