/** Gives the composer's prompts to the agent, and follows what happens around its runs. */
import { onSend, onStop } from '../../composer/page/composer.ts';
import { addComposerItem, addOverlay } from '../../workbench/page/places.ts';
import { beforeFolderChange } from '../../workspace/page/folder.ts';
import { hold, letGo, watchNetwork } from './attempts.ts';
import { isPickingFolder } from './changes.ts';
import { endWork, stop } from './control.ts';
import { listenToAgent } from './events.ts';
import { followHistory } from './history.ts';
import { HoldBanner } from './hold-banner.tsx';
import { PromptQueue } from './prompt-queue.tsx';
import { emptyQueue, takeQueuedPrompt } from './queue.ts';
import { currentRun, onRunEnd } from './run.ts';
import { send } from './send.ts';

export function installAgent(): void {
  followHistory();
  listenToAgent();
  onSend(send);
  onStop((status) => {
    letGo();
    stop(status);
  });
  onRunEnd((_, how) => {
    if (how !== 'stopped') setTimeout(runNextPrompt);
  });
  beforeFolderChange(leaveFolder);
  addOverlay({
    id: 'connection-hold',
    label: 'Connection',
    order: 5,
    view: () => <HoldBanner onDismiss={runNextPrompt} />,
  });
  addComposerItem({ id: 'prompt-queue', label: 'Queued prompts', order: 10, view: PromptQueue });
  void watchNetwork();
}

/** One for each run that ends by itself. A held request is to be decided on first: the next would replace it. */
function runNextPrompt(): void {
  const next = !currentRun.peek() && !hold.peek() && takeQueuedPrompt();
  if (next) void send(next, { fromQueue: true });
}

/** Runs, waiting prompts and proposed changes belong to the folder that they began in. */
function leaveFolder(): void {
  if (isPickingFolder()) return;
  endWork();
  letGo();
  emptyQueue();
}
