/** Offers a plan that was interrupted when its folder opens again. */
import { effect, untracked } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { wordsOf } from '../../../json.ts';
import { counted } from '../../../text.ts';
import { runOf } from '../../agent/page/changes.ts';
import { type FileActionRecord, isAiFileMutationAction, readKeptActions } from '../../changes/actions.ts';
import { expandActionsToHunks } from '../../changes/hunks.ts';
import { activeChat, turnsIn } from '../../chat/page/chats.ts';
import { isLoadingChats } from '../../chat/page/keeping.ts';
import { addNotes, dismiss, openIn, type Turn } from '../../chat/page/turn.ts';
import { demoRunning } from '../../composer/page/composer.ts';
import { openDialog } from '../../dialogs/page/dialogs.tsx';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { resumeQuestion, summaryIn } from '../checkpoint.ts';
import { addPlanTurn, forgetPlan, notOnDisk, openPlan, rememberBundle, takePlan, tellPlan } from './plan.ts';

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
  const planned = expandActionsToHunks(readKeptActions(doc.actions));
  const actions = (await notOnDisk(planned, doc.steps ?? [])).filter(isAiFileMutationAction);
  if (planned.length && !actions.length) return forgetPlan();

  const message = wordsOf(doc.message);
  const choice = await askToResume(message);
  if (folder.peek() !== opened || openPlan.peek()) return;
  const earlier = turnOf(message);
  if (choice === 'discard') {
    forgetPlan();
    if (earlier) dismiss(earlier);
    return showStatus('Composer checkpoint discarded.');
  }
  const { composerCacheId: id, bundleHash: hash } = doc;
  rememberBundle(id && hash ? { id, hash } : null);
  const turn = earlier ?? addPlanTurn(message);
  if (!earlier) tellPlan(turn, summaryIn(doc));
  const written = countFiles(planned) - countFiles(actions);
  // Its own turn tells what was written.
  if (written && !earlier) {
    addNotes(turn, `${counted(written, 'file')} written before it was interrupted`);
  }
  await takePlan(runOf(turn), actions, { isWaiting: choice !== 'resume' });
  if (choice === 'resume') showStatus('Restored Composer plan checkpoint.');
  else showStatus('The Composer plan waits in the AI column.', 5_000);
}

const countFiles = (actions: readonly FileActionRecord[]): number =>
  new Set(actions.map(({ path }) => path)).size;

/** The turn of the plan, if its chat is on show. */
const turnOf = (message: string): Turn | undefined =>
  turnsIn(activeChat.peek().bubbles.peek()).findLast((turn) => turn.prompt === message && openIn(turn));

/** Undefined when the person does not want to decide now: the plan then waits on its card. */
const askToResume = (message: string): Promise<'resume' | 'discard' | undefined> =>
  openDialog((close) => (
    <form
      method="dialog"
      onSubmit={(event) => {
        event.preventDefault();
        close('resume');
      }}
    >
      <h2 class="dialog-title">Resume Composer plan?</h2>
      <div class="dialog-message">{resumeQuestion(message)}</div>
      <footer>
        <button type="button" onClick={() => close('discard')}>
          Discard checkpoint
        </button>
        <button type="submit" class="primary" autofocus>
          Resume plan
        </button>
      </footer>
    </form>
  ));
