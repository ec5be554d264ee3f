/** The card that offers what the agent wants to change, or to take back what it has changed. */
import { FileCheck2, FileDiff } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { aiReviewApplyInFlight } from '../../changes/page/review.tsx';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { type ProposedChanges as Changes, clearChanges, proposedChanges } from './changes.ts';

/** How many files the title names. */
const NAMED_FILES = 3;

export const ProposedChanges = () => proposedChanges.value && <Card changes={proposedChanges.value} />;

function Card({ changes }: { changes: Changes }) {
  const { state, count, files } = changes;
  const [atWork, setAtWork] = useState(false);
  const isApplied = state === 'applied';
  const Icon = isApplied ? FileCheck2 : FileDiff;
  const what = `${isApplied ? `Applied ${count}` : `${count} proposed`} file change${count === 1 ? '' : 's'}`;
  const names = files.slice(0, NAMED_FILES).map(({ name }) => name);
  const sum = (side: 'plus' | 'minus') => files.reduce((lines, file) => lines + file[side], 0);

  const run = async (action: () => Promise<unknown>) => {
    setAtWork(true);
    await action().catch((error) => showFailure(error));
    setAtWork(false);
  };
  const dismiss = () => {
    clearChanges();
    showStatus(isApplied ? 'Applied changes hidden' : 'Proposed changes dismissed');
  };
  return (
    <section class="changes-card" data-state={state} aria-label={what}>
      <header>
        <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
        <h3>
          {what}
          {names.length > 0 && <span> · {names.join(', ')}</span>}
        </h3>
        <span class="line-counts">
          {sum('plus') > 0 && <ins>+{sum('plus')}</ins>}
          {sum('minus') > 0 && <del>-{sum('minus')}</del>}
        </span>
      </header>
      <footer>
        <button type="button" class="quiet" onClick={dismiss}>
          Dismiss
        </button>
        {changes.state === 'applied' ? (
          <button type="button" disabled={atWork} onClick={() => run(changes.undo)}>
            Undo
          </button>
        ) : (
          <button
            type="button"
            class="primary"
            disabled={aiReviewApplyInFlight.value}
            onClick={() => run(changes.review)}
          >
            Review &amp; Apply
          </button>
        )}
      </footer>
    </section>
  );
}
