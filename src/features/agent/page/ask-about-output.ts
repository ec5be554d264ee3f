/** "Ask QAV" beside the output of a run or a debug session: a chat of its own, in the mode that suits the case. */
import { activeChat, newChat } from '../../chat/page/chats.ts';
import { setMode } from '../../composer/page/composer.ts';
import { showStatus } from '../../status/page/status.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { buildAskQavPromptFromOutput, hasFailed, type OutputQuestion } from '../output-prompt.ts';
import { currentRun } from './run.ts';
import { send } from './send.ts';

const SAYS = {
  debug: {
    failed: 'Ask QAV (Debug): diagnosing failure — Review & Apply for targeted fixes…',
    fine: 'Ask QAV (Debug): explaining this pause with live session context…',
  },
  run: {
    failed: 'Ask QAV: diagnosing failure (Agent can edit files)…',
    fine: 'Ask QAV: summarizing success (Ask mode — no file edits)…',
  },
};

/** A successful run is only summarised: that changes no file. */
export async function askQavAboutOutput(question: OutputQuestion): Promise<void> {
  const { kind, output } = question;
  if (!output.trim()) return showStatus(`No ${kind} output to send`);
  if (currentRun.peek()) {
    return showStatus('Stop the current QAV Agent run first, then click Ask QAV again');
  }
  const how = hasFailed(question) ? 'failed' : 'fine';
  activeChat.value = newChat();
  setMode(kind === 'debug' ? 'debug' : how === 'failed' ? 'agent' : 'ask');
  setAssistantPanelOpen(true);
  showStatus(SAYS[kind][how]);
  await send(buildAskQavPromptFromOutput(question), {
    fromQueue: true,
    forceReadOnly: kind === 'run' && how === 'fine',
  });
}
