/** Watches what the terminals say for a command that was not found or not permitted, until the next one is entered. */
import { computed, signal } from '@preact/signals';
import { tailOf } from '../../agent/output-prompt.ts';
import { showInFront } from '../../context/page/asked.ts';
import { addContextSource } from '../../context/page/sources.ts';
import { linesOnScreen, sinceCleared, stripAnsiSequences } from '../../processes/output.ts';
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

/** The last command, what it has said, and the shell's next prompt; empty where it has said nothing. */
function lastCommand(): string {
  const { said = '' } = outputs.get(activeTerminal.peek()!) ?? {};
  const end = said.indexOf('\n') + 1;
  // "clear; cat members.csv" clears itself away.
  const [command = ''] = linesOnScreen(stripAnsiSequences(said.slice(0, end)));
  const lines = linesOnScreen(shownOf(said.slice(end))).filter(Boolean);
  return lines.length > 1 ? `${tailOf(command)}\n${tailOf(lines.join('\n'))}` : '';
}

/** Who goes from there to the prompt has it in front of them, until they click elsewhere. */
function showLastCommand(): void {
  const name = 'what the terminal says';
  showInFront(name, () => (bottomPanel.peek() === 'terminal' && cameFrom('.xterm') ? lastCommand() : ''));
  addContextSource('last command', async ({ prompt, run: { audit, noteStep } }) => {
    const output_tail = audit.said.get(name);
    if (!output_tail || prompt.includes(output_tail)) return undefined;
    noteStep('Sent with your prompt: what the last command in the terminal said');
    return { fields: { last_command: { output_tail } } };
  });
}

const shownOf = (said: string): string => stripAnsiSequences(sinceCleared(said));

export function watchOutput(): void {
  showLastCommand();
  onTerminalOutput((terminal, chunk) => {
    const enteredAt = terminal.enteredAt();
    const before = outputs.get(terminal) ?? { said: '\n', enteredAt };
    const kept = before.enteredAt === enteredAt ? before.said : before.said.replace(/^.*\n/s, '');
    // With what came before, as a sequence may arrive in pieces.
    const all = kept + chunk;
    // What is said may be long: the command tells what it is about.
    const said = all.length > KEPT ? all.slice(0, all.indexOf('\n') + 1) + all.slice(-KEPT) : all;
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
