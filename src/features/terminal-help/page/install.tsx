/** The AI beside the terminals: a command from words, and help with one that failed, in the line below them. */
import './terminal-help.css';
import { Sparkles, TriangleAlert, X } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { send } from '../../agent/page/send.ts';
import { addCommands, attempt, chordText } from '../../workbench/page/commands.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { addTerminalItem } from '../../workbench/page/places.ts';
import type { ShellError } from '../shell-errors.ts';
import { CommandBar, openTerminalCommand, shownAsk } from './command-bar.tsx';
import { dismissError, type FoundError, shownError, watchOutput } from './errors.ts';
import { buildTerminalErrorAgentPrompt } from './fix-prompt.ts';

/**
 * Connects the watcher, the line below the terminals and the command. The error bar depends on the
 * watcher: nothing else ever sets a found error.
 */
export function installTerminalHelp(): void {
  watchOutput();
  addTerminalItem({ id: 'terminal-help', label: 'Help in the terminal', order: 10, view: TerminalHelp });
  addCommands({
    id: 'open-terminal-command',
    label: 'Generate Shell Command',
    run: openTerminalCommand,
  });
}

/**
 * An open command bar goes before an error, which stays found meanwhile and can show once the bar
 * closes. Both values are computed for the active terminal, so switching terminals changes this
 * line too.
 */
function TerminalHelp() {
  if (shownAsk.value) return <CommandBar {...shownAsk.value} />;
  if (shownError.value) return <ErrorBar error={shownError.value} />;
  return (
    <p class="terminal-hint">
      <span>In terminal: {chordText('open-terminal-command')} generates a shell command</span>
      <span> · {chordText('toggle-terminal')} toggles this panel</span>
    </p>
  );
}

/**
 * Keyed by the error's kind, so a new kind does not compile until it has a sentence here.
 */
const MESSAGES: Readonly<Record<ShellError, string>> = {
  permission: 'Permission denied detected in terminal. Use AI Suggestion for chmod/ownership/path guidance.',
  not_found: 'Command not found in terminal PATH. Use AI Suggestion to fix install or PATH.',
};

function ErrorBar({ error }: { error: FoundError }) {
  return (
    <section class="terminal-error row" aria-label="Terminal error">
      <TriangleAlert size={14} />
      <p class="cut" role="status" data-tip={MESSAGES[error.kind]}>
        {MESSAGES[error.kind]}
      </p>
      <button id="terminalFixWithAiBtn" type="button" onClick={() => attempt(() => askForFix(error))}>
        <Sparkles size={14} />
        AI Suggestion
      </button>
      <IconButton icon={X} label="Dismiss" size={14} onClick={() => dismissError(error)} />
    </section>
  );
}

/**
 * The prompt is built first, which waits for the file tree and the named files; if that throws,
 * the panel is not opened and nothing is sent. Asking does not dismiss the error: it goes with the
 * X, or when later output of that terminal no longer shows one.
 */
async function askForFix(error: FoundError): Promise<void> {
  const prompt = await buildTerminalErrorAgentPrompt(error);
  setAssistantPanelOpen(true);
  // What is being written there stays for the next prompt.
  await send(prompt, { subject: { kind: 'terminal' } });
}
