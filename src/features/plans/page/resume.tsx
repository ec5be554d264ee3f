/** Offers a plan that was interrupted when its folder opens again. */
import { effect, untracked } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { wordsOf } from '../../../json.ts';
import { counted } from '../../../text.ts';
import { runOf } from '../../agent/page/changes.ts';
import { readKeptActions } from '../../changes/actions.ts';
import { NO_FILE } from '../../changes/new-text.ts';
import { buildAiActionsPreview, changesNothing, type PreviewedChange } from '../../changes/page/preview.ts';
import { activeChat, turnsIn } from '../../chat/page/chats.ts';
import { isLoadingChats } from '../../chat/page/keeping.ts';
import { addNotes, dismiss, openIn, type Turn } from '../../chat/page/turn.ts';
import { demoRunning } from '../../composer/page/composer.ts';
import { Form, Message, openDialog } from '../../dialogs/page/dialogs.tsx';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { resumeQuestion, summaryIn } from '../checkpoint.ts';
import { addPlanTurn, forgetPlan, openPlan, rememberBundle, takePlan, tellPlan } from './plan.ts';

/**
 * Runs again whenever the folder changes or its chats have finished loading. The offer itself is
 * untracked, so signals read within it do not start it anew, and a failure just means that nothing
 * is offered.
 */
export function offerCheckpoints(): void {
  effect(() => {
    const opened = folder.value;
    // The plan is a turn of one of the folder's chats.
    if (opened && !isLoadingChats.value) untracked(() => void offerCheckpoint(opened).catch(() => {}));
  });
}

async function offerCheckpoint(opened: string): Promise<void> {
  if (demoRunning.peek()) return;
  const answer = await desktopIDE.composerCheckpointLoad();
  const doc = answer.ok && answer.needsPrompt ? answer.doc : null;
  if (!doc) return;
  // Previewed against the files as they are now, an action that was carried out shows up as one
  // that changes nothing. Of six files with three written, three are left.
  const planned = await buildAiActionsPreview(readKeptActions(doc.actions));
  const left = planned.filter((change) => !isWritten(change));
  // With everything written there is nothing to ask. An empty preview does not count as that, or
  // the checkpoint would go without a word.
  if (planned.length && !left.length) return forgetPlan();

  const message = wordsOf(doc.message);
  const choice = await askToResume(message);
  // The dialog may have stood open for long. If the folder or the open plan has changed meanwhile,
  // the answer no longer applies, and the checkpoint stays untouched.
  if (folder.peek() !== opened || openPlan.peek()) return;
  const earlier = turnOf(message);
  if (choice === 'discard') {
    forgetPlan();
    if (earlier) dismiss(earlier);
    return showStatus('Composer checkpoint discarded.');
  }
  const { composerCacheId: id, bundleHash: hash } = doc;
  // A bundle is of use only with both its id and its hash. With one of them absent, null also
  // clears what was remembered before.
  rememberBundle(id && hash ? { id, hash } : null);
  const turn = earlier ?? addPlanTurn(message);
  if (!earlier) tellPlan(turn, summaryIn(doc));
  // Counts files, not actions: two written changes to one path make one file.
  const written = new Set(planned.filter(isWritten).map(({ filePath }) => filePath)).size;
  // Its own turn tells what was written.
  if (written && !earlier) {
    addNotes(turn, `${counted(written, 'file')} written before it was interrupted`);
  }
  // Only what is left goes into the new offer, so no finished edit is made a second time.
  const actions = left.map(({ action }) => action);
  // Discard has returned above, so anything but resume is an undecided person, and the review
  // stays hidden.
  await takePlan(runOf(turn), actions, { isWaiting: choice !== 'resume' });
  if (choice === 'resume') showStatus('Restored Composer plan checkpoint.');
  else showStatus('The Composer plan waits in the AI column.', 5_000);
}

/** Before the plan was interrupted. */
const isWritten = (change: PreviewedChange): boolean =>
  changesNothing(change) || (change.action.type === 'delete_file' && change.problem === NO_FILE);

/** The turn of the plan, if its chat is on show. */
const turnOf = (message: string): Turn | undefined =>
  turnsIn(activeChat.peek().bubbles.peek()).findLast((turn) => turn.prompt === message && openIn(turn));

/** Undefined when the person does not want to decide now: the plan then waits on its card. */
const askToResume = (message: string): Promise<'resume' | 'discard' | undefined> =>
  openDialog((close) => (
    <Form
      title="Resume Composer plan?"
      onSubmit={() => close('resume')}
      buttons={
        <>
          <button type="button" onClick={() => close('discard')}>
            Discard checkpoint
          </button>
          <button type="submit" class="primary" autofocus>
            Resume plan
          </button>
        </>
      }
    >
      <Message>{resumeQuestion(message)}</Message>
    </Form>
  ));
