/** Ctrl+K in a terminal: a command in words, which comes back at the prompt and waits there for Enter. */
import { computed, signal } from '@preact/signals';
import { type Ask, createAsk } from '../../ask/page/ask.ts';
import { AskBar } from '../../ask/page/ask-bar.tsx';
import { showStatus } from '../../status/page/status.ts';
import type { Terminal } from '../../terminal/page/session.ts';
import { activeTerminal, openTerminal, showTerminal, terminals } from '../../terminal/page/terminals.ts';
import { commandPrompt, extractTerminalCommand, takeCommands } from '../command.ts';

interface Asked {
  readonly terminal: Terminal;
  readonly ask: Ask;
}

const asked = signal<Asked | undefined>(undefined);
/** It belongs to its terminal, and shows with it. */
export const shownAsk = computed(() =>
  asked.value?.terminal === activeTerminal.value ? asked.value : undefined,
);

const INPUT = 'terminalCommandInput';

export function openTerminalCommand(): void {
  const shown = showTerminal();
  const terminal = takeCommands(shown.programs.peek()) ? shown : openTerminal();
  if (shownAsk.peek()) return document.getElementById(INPUT)?.focus();
  asked.peek()?.ask.end();
  asked.value = { terminal, ask: createAsk('Shell command') };
}

/** An Enter that comes so soon after a command, in ms, was on its way before anybody could read it. */
const UNREAD = 300;

function ignoreEnter(): void {
  const signal = AbortSignal.timeout(UNREAD);
  const ignore = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('keydown', ignore, { capture: true, signal });
}

export function CommandBar({ terminal, ask }: Asked) {
  /** Tells whether the keyboard went to the terminal: whoever types elsewhere by now goes on there. */
  const close = () => {
    const wasHere = document.activeElement?.closest('.terminal-foot') !== null;
    if (wasHere) terminal.focus();
    ask.end();
    asked.value = undefined;
    return wasHere;
  };
  return (
    <AskBar
      ask={ask}
      label="Shell command"
      inputId={INPUT}
      placeholder="Describe command to generate..."
      onAccept={async () => {
        const command = await generate(ask);
        if (!command || !terminals.peek().includes(terminal)) return;
        if (!takeCommands(terminal.programs.peek()))
          return ask.fail('Failed', 'By now another program runs in this terminal.');
        if (close()) ignoreEnter();
        terminal.type(command);
        showStatus('Command generated. Press Enter to run.', 5000);
      }}
      onEscape={close}
      onCancel={close}
    />
  );
}

/** Of a longer one, in characters, a small terminal shows only the end. */
const MOST_IN_VIEW = 500;

async function generate(ask: Ask): Promise<string> {
  const request = ask.text.peek().trim();
  if (!request) return '';
  const answer = await ask.answer({ prompt: commandPrompt(request) }, 'Failed to generate terminal command');
  if (answer === undefined) return '';
  const command = extractTerminalCommand(answer);
  if (command && command.length <= MOST_IN_VIEW) return command;
  ask.fail('Failed — try again', command ? 'Too long to be read in the terminal' : 'No command returned');
  return '';
}
