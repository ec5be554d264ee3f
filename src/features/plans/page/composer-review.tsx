/** The plan in the editors' place, hunk by hunk, as its files stand now. */
import { useEffect, useState } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { changesIn } from '../../agent/page/waiting.ts';
import { expandActionsToHunks } from '../../changes/hunks.ts';
import { buildAiActionsPreview, type PreviewedChange } from '../../changes/page/preview.ts';
import { aiReviewApplyInFlight } from '../../changes/page/review.tsx';
import { Review } from '../../changes/page/review-dialog.tsx';
import { openIn } from '../../chat/page/turn.ts';
import { attempt } from '../../workbench/page/commands.ts';
import { applyPlan, discardPlan, openPlan } from './plan.ts';

export function ComposerReview() {
  const plan = openPlan.value;
  const offer = plan ? openIn(plan) : undefined;
  const isBusy = aiReviewApplyInFlight.value;
  const [found, setFound] = useState<{ offer: object; changes: readonly PreviewedChange[] }>();
  // The first look runs at once, and each file change the host reports runs another. While an
  // apply is in flight there is none, and the end of it starts the effect again, so the review
  // then shows the files as just written.
  useEffect(() => {
    if (!plan || !offer || isBusy) return;
    const preview = newest(() => buildAiActionsPreview(expandActionsToHunks(changesIn(plan, offer))));
    const look = async () => {
      const changes = await preview();
      // A look without a result leaves the last preview on show.
      if (changes) setFound({ offer, changes });
    };
    void look();
    return desktopIDE.onFilesChanged(look);
  }, [offer, isBusy]);
  // After the offer changes, the preview found for the earlier one is held back until its own is
  // built, so a decision is not matched with changes of another offer.
  if (!plan || !offer || found?.offer !== offer) return null;
  // The key is the offer: a refreshed preview keeps what was ticked, a new offer starts afresh.
  return (
    <Review
      key={found.offer}
      title="Composer review"
      changes={found.changes}
      words={{ leave: 'Discard all', apply: 'Apply all' }}
      ids={{ leave: 'aiComposerDiscardAllBtn', apply: 'aiComposerApplyAllBtn' }}
      onLeave={discardPlan}
      onApply={(decision) => void attempt(() => applyPlan(decision, found.changes))}
      isBusy={isBusy}
    >
      <p class="review-summary">{plan.raw}</p>
    </Review>
  );
}
