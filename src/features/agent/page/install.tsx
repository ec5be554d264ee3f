/** Gives the composer's prompts to the agent, and follows what happens around its runs. */
import { effect, untracked } from '@preact/signals';
import { holdWindow } from '../../../shell/page/window.ts';
import { onSignedOut } from '../../account/page/account.ts';
import { onUndone } from '../../changes/page/apply.ts';
import { shortTitle } from '../../chat/page/chats.ts';
import { keepUnsent } from '../../chat/page/keeping.ts';
import { onTurnRead } from '../../chat/page/kept-transcript.ts';
import { isAsking } from '../../chat/page/question.tsx';
import { onSend, onStop } from '../../composer/page/composer.ts';
import { refreshSystemHealthUi } from '../../health/page/health-footer.tsx';
import { showFailure } from '../../status/page/status.ts';
import { markAssistant } from '../../workbench/page/layout.ts';
import { addComposerItem } from '../../workbench/page/places.ts';
import { beforeFolderChange, folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import { hold, letGo, watchNetwork } from './attempts.ts';
import { isPickingFolder, offerWhatIsLeft, reviewChanges, runOf } from './changes.ts';
import { endWork, stop } from './control.ts';
import { listenToAgent, noteCommands } from './events.ts';
import { earlierTurnsAreDone, finish, keepInHistory, onTurnDone } from './finish.ts';
import { followUp } from './follow-ups.ts';
import { HoldBanner } from './hold-banner.tsx';
import { NamedNote } from './named-note.tsx';
import { PromptQueue } from './prompt-queue.tsx';
import { takeBack, unsentIn } from './queue.ts';
import { addQuickPrompts } from './quick-prompts.ts';
import { currentRun, onRunEnd } from './run.ts';
import { send, sendNext } from './send.ts';

export function installAgent(): void {
  listenToAgent();
  onTurnRead((turn) => {
    if (turn.prompt) turn.review.value = (proposal) => reviewChanges(runOf(turn), proposal);
  });
  keepUnsent(unsentIn);
  onSend((prompt) => send(prompt, { isWritten: true }));
  onStop((status) => {
    letGo();
    stop(status);
  });
  onRunEnd((run, how) => {
    run.turn.review.value = (proposal) => reviewChanges(run, proposal);
    if (how !== 'finished') {
      finish(offerWhatIsLeft(run));
      if (run.toolsAsked.has('shell')) void noteCommands(run.turn);
      // Before it was sent it goes back to where it was written.
      if (run.request) keepInHistory(run);
    }
    // After a failure the next prompt would fail as well, or go without what it builds on.
    if (how === 'finished') setTimeout(sendNext);
  });
  // The agent may still be at work on what somebody has just taken back.
  onUndone((_, { restored }) => {
    for (const path of restored) currentRun.peek()?.errand.declined.add(relativePath(folder.peek(), path));
  });
  onTurnDone((run) => {
    void followUp(run)
      .catch(showFailure)
      .finally(() => run.given.forget());
  });
  beforeFolderChange(() => (isPickingFolder() ? undefined : leaveWork()));
  onSignedOut(leaveWork);
  holdWindow({ withoutFolder: whatWouldStop, end: stopInTime });
  addComposerItem({
    id: 'connection-hold',
    label: 'Connection',
    order: 5,
    view: () => <HoldBanner onDismiss={sendNext} />,
  });
  addComposerItem({ id: 'prompt-queue', label: 'Queued prompts', order: 10, view: PromptQueue });
  addComposerItem({ id: 'named-texts', label: 'Texts that go along', order: 20, view: NamedNote });
  addQuickPrompts();
  void watchNetwork();
  effect(() => {
    if (isAsking.value) markAssistant('The agent waits for your answer');
    else markAssistant(hold.value ? 'A prompt waits to be sent again' : '');
  });
  // What was lost, or is there again, shows in the window's foot as well.
  let isHeld = false;
  effect(() => {
    if ((hold.value !== null) === isHeld) return;
    isHeld = !isHeld;
    void untracked(refreshSystemHealthUi);
  });
}

function whatWouldStop(): string[] {
  const run = currentRun.peek();
  return run && !isPickingFolder() ? [`The agent would stop its work on “${shortTitle(run.prompt)}”.`] : [];
}

/** What the agent has ready stays with its chat. */
async function stopInTime(): Promise<void> {
  endWork();
  await earlierTurnsAreDone();
}

/** Runs and waiting prompts belong to the folder and the account that they began in; what was written there is not lost. */
async function leaveWork(): Promise<void> {
  letGo();
  takeBack();
  await stopInTime();
}
