/** Composer Agent: its command, the review in the editors' place, and plans that were interrupted. */
import { signal } from '@preact/signals';
import { holdWindow } from '../../../shell/page/window.ts';
import { lazy } from '../../../ui/lazy.tsx';
import { onSignedOut } from '../../account/page/account.ts';
import { demoRunning } from '../../composer/page/composer.ts';
import { onUncovered } from '../../editor/page/events.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addDocumentView } from '../../workbench/page/places.ts';
import { beforeFolderChange } from '../../workspace/page/folder.ts';
import { callOffPlan, runComposerAgent, step } from './ask.ts';
import { followPlan, hideReview, isReviewShown } from './plan.ts';
import { offerCheckpoints } from './resume.tsx';

export function installPlans(): void {
  addCommands(
    {
      id: 'composer-agent',
      // An empty step means that no plan is being made. Otherwise the button shows the step as its
      // label and cannot be pressed, while the stop command becomes available.
      label: () => step.value || 'Composer Agent',
      enabled: () => !step.value && !demoRunning.value,
      run: () => runComposerAgent(),
    },
    {
      id: 'stop-composer-agent',
      label: 'Stop Composer Agent',
      enabled: () => step.value !== '',
      run: callOffPlan,
    },
  );
  addDocumentView({
    id: 'composer-review',
    label: 'Composer review',
    order: 2,
    view: lazy(async () => (await import('./composer-review.tsx')).ComposerReview),
    isOpen: isReviewShown,
    // It is about many.
    file: signal(''),
    showText: hideReview,
  });
  // This only takes the review out of the editors' place. The plan stays in openPlan, so its card
  // can still bring it back.
  onUncovered(hideReview);
  beforeFolderChange(callOffPlan);
  onSignedOut(callOffPlan);
  // Peeked, as the question is put at one moment and need not follow the step. An empty list gives
  // no reason to hold the window.
  const withoutFolder = () => (step.peek() ? ['Composer Agent would stop.'] : []);
  holdWindow({ withoutFolder });
  // Its effect keeps and clears the checkpoint of whatever plan is open, including one that
  // offerCheckpoints brings back.
  followPlan();
  offerCheckpoints();
}
