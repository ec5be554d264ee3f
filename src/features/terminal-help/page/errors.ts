/** Watches what the terminals say for a command that was not found or not permitted, until the next one is entered. */
import { computed, signal } from '@preact/signals';
import { tailOf } from '../../agent/output-prompt.ts';
import { showInFront } from '../../context/page/asked.ts';
import { addContextSource } from '../../context/page/sources.ts';
import { linesOnScreen, seemsFailed, sinceCleared, stripAnsiSequences } from '../../processes/output.ts';
import { isSecretFile } from '../../secrets/files.ts';
import type { Terminal } from '../../terminal/page/session.ts';
import { activeTerminal, onTerminalOutput } from '../../terminal/page/terminals.ts';
import { cameFrom } from '../../workbench/page/focus.ts';
import { bottomPanel } from '../../workbench/page/panel.ts';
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

/** The shell's next prompt stands at its end. */
const lastCommand = (): string => {
  const { said = '' } = outputs.get(activeTerminal.peek()!) ?? {};
  return linesOnScreen(shownOf(said)).join('\n');
};

/** Who goes from there to the prompt has it in front, until they enter another one. */
const nameOfCommand = () => {
  const { id, enteredAt } = activeTerminal.peek() ?? {};
  return `what terminal ${id} says since ${enteredAt?.()}`;
};

function showFailedCommand(): void {
  showInFront(() => (bottomPanel.peek() === 'terminal' && cameFrom('.xterm') ? nameOfCommand() : ''));
  addContextSource('failed command', async ({ prompt, run: { audit, noteStep } }) => {
    const said = lastCommand();
    const output_tail = tailOf(said);
    if (!audit.shown.has(nameOfCommand()) || !seemsFailed(said) || prompt.includes(output_tail))
      return undefined;
    const [command = ''] = said.split('\n', 1);
    // "LOG_LEVEL=error" is no failure, and of such a file nothing ever goes.
    if (command.split(/[\s"'<;|&]+/).some(isSecretFile)) return undefined;
    noteStep('Sent with your prompt: what the last command in the terminal said');
    return { fields: { failed_command: { output_tail } } };
  });
}

const shownOf = (said: string): string => stripAnsiSequences(sinceCleared(said));

export function watchOutput(): void {
  showFailedCommand();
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
