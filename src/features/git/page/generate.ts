/** Drafts the subject of the next commit with the AI. Nothing is committed: the person reads it first. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { FIELD, waitsFromNow } from '../../../ui/typing.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { keptHere } from '../../workspace/page/kept-here.ts';
import { refreshTree } from '../../workspace/page/tree.ts';
import { buildGitCommitMessagePrompt, cleanAiCommitMessage } from '../commit-subject.ts';
import { commitMessage, saveTyped, writeCommitMessage } from './actions.ts';
import { changedFiles } from './state.ts';

const busy = signal(false);
export const isGenerating: ReadonlySignal<boolean> = busy;

export async function generateAiCommitMessage(field: HTMLTextAreaElement): Promise<void> {
  if (busy.peek()) return;
  busy.value = true;
  showStatus('Generating commit message…', 0);
  try {
    await generate(field);
  } catch (error) {
    showFailure(error, 'Commit message generation failed');
  } finally {
    busy.value = false;
  }
}

async function generate(field: HTMLTextAreaElement): Promise<void> {
  const [from, written, isWaiting] = [folder.peek(), commitMessage.peek(), waitsFromNow()];
  // Git would tell what somebody has deleted in an editor. "Stage All" is next, and saves it as well.
  if (!(await saveTyped(changedFiles.peek()))) return;
  await refreshTree();
  const context = await desktopIDE.gitCommitContext({ ruledOut: keptHere() });
  if (!context.ok) return showFailure(context.message, 'No git changes to summarize');
  if (context.usedUnstaged) showStatus('No staged files — summarizing unstaged changes…', 0);
  const answer = await desktopIDE.aiPrompt({
    prompt: buildGitCommitMessagePrompt(context),
    mode: 'commit_message',
    commit_message: true,
  });
  if (!answer.ok) return showFailure(answer.message, 'Could not generate commit message');
  const subject = cleanAiCommitMessage(answer.text);
  if (!subject) {
    return showStatus('The AI sent no usable commit message — try Generate again', 5000);
  }
  // Somebody who has gone on writing keeps their own words, and the keyboard where they write.
  const now = document.activeElement as HTMLElement;
  // What they press in a page of the preview is not heard here.
  const isInPage = now.matches('iframe');
  const elsewhere = (isWaiting() && !isInPage) || now === field ? undefined : now;
  const isWriting = isInPage || elsewhere?.matches(FIELD);
  if (folder.peek() !== from || commitMessage.peek() !== written || (isWriting && written)) {
    return showStatus(`Suggested: ${subject}`, 8000);
  }
  if (isWriting) writeCommitMessage(subject);
  else {
    field.focus();
    field.select();
    // Typed in their place, so that Undo brings back what stood there.
    if (!document.execCommand?.('insertText', false, subject)) writeCommitMessage(subject);
    field.select();
    elsewhere?.focus();
  }
  showStatus(
    context.usedUnstaged
      ? 'Commit message drafted from unstaged changes — stage before Commit'
      : 'Commit message generated',
  );
}
