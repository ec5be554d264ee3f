/** The plan in the editors' place, hunk by hunk, as its files stand now. */
import { useEffect, useState } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { expandActionsToHunks } from '../../changes/hunks.ts';
import { buildAiActionsPreview, type PreviewedChange } from '../../changes/page/preview.ts';
import { aiReviewApplyInFlight } from '../../changes/page/review.tsx';
import { Review } from '../../changes/page/review-dialog.tsx';
import { attempt } from '../../workbench/page/commands.ts';
import { applyPlan, discardPlan, openPlan, type Plan } from './plan.ts';

export function ComposerReview() {
  const plan = openPlan.value;
  const isBusy = aiReviewApplyInFlight.value;
  const [found, setFound] = useState<{ plan: Plan; changes: readonly PreviewedChange[] }>();
  useEffect(() => {
    if (!plan || isBusy) return;
    const preview = newest(() => buildAiActionsPreview(expandActionsToHunks(plan.actions)));
    const look = async () => {
      const changes = await preview();
      if (changes) setFound({ plan, changes });
    };
    void look();
    return desktopIDE.onFilesChanged(look);
  }, [plan, isBusy]);
  if (!plan || found?.plan !== plan) return null;
  return (
    <Review
      key={found.plan.actions}
      title="Composer review"
      changes={found.changes}
      offer={found.plan.actions}
      words={{ leave: 'Discard all', apply: 'Apply all' }}
      ids={{ leave: 'aiComposerDiscardAllBtn', apply: 'aiComposerApplyAllBtn' }}
      onLeave={discardPlan}
      onApply={(decision) => void attempt(() => applyPlan(decision, found.changes))}
      isBusy={isBusy}
    >
      <p class="review-summary">{plan.summary}</p>
    </Review>
  );
}
