/** "Ask QAV" beside the output of a run or a debug session: a chat of its own, and a run in the mode that suits the case. */
import { activeChat, newChat } from '../../chat/page/chats.ts';
import { chatNameOf, type OutputSubject } from '../../prompt/subject.ts';
import { showStatus } from '../../status/page/status.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { buildAskQavPromptFromOutput, type OutputQuestion, subjectOf } from '../output-prompt.ts';
import { currentRun } from './run.ts';
import { send } from './send.ts';

/**
 * Both checks come before anything changes, so a refused click leaves the chat and the panel as
 * they were.
 */
export async function askQavAboutOutput(question: OutputQuestion): Promise<void> {
  if (!question.output.trim()) return showStatus(`No ${question.kind} output to send`);
  // `peek` reads the signal without subscribing to it.
  if (currentRun.peek()) {
    return showStatus('Stop the current QAV Agent run first, then click Ask QAV again');
  }
  const subject = subjectOf(question);
  // The new chat becomes the active one before `send` is called, so the question does not start
  // out in the chat that was open.
  activeChat.value = newChat([], { name: chatNameOf(subject) });
  setAssistantPanelOpen(true);
  showStatus(whatHappens(subject));
  await send(buildAskQavPromptFromOutput(question), { subject });
}

/**
 * Asks in the same order as the choice of the prompt, failure before state, so that the status
 * fits what is sent. Running and stopped share the last text.
 */
function whatHappens({ kind, state, hasFailed }: OutputSubject): string {
  if (hasFailed) {
    return kind === 'debug'
      ? 'Ask QAV (Debug): diagnosing failure — Review & Apply for targeted fixes…'
      : 'Ask QAV: diagnosing failure (Agent can edit files)…';
  }
  if (state === 'paused') return 'Ask QAV (Debug): explaining this pause with live session context…';
  return state === 'ended'
    ? 'Ask QAV: summarizing success (Ask mode — no file edits)…'
    : 'Ask QAV: looking at this run (Ask mode — no file edits)…';
}
