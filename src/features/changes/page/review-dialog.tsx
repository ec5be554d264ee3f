/** The dialog in which the user looks at proposed changes, hunk by hunk. */
import { openDialog } from '../../dialogs/page/dialogs.tsx';
import type { PreviewedChange } from './preview.ts';

/** All changes, or those with these action indices. */
export type AiDiffDecision = 'all' | ReadonlySet<number>;

/** Undefined when the user cancels. */
export const askWhatToApply = (changes: readonly PreviewedChange[]): Promise<AiDiffDecision | undefined> =>
  openDialog<AiDiffDecision>((close) => (
    <form method="dialog" onSubmit={() => close('all')}>
      <h2>Review & Apply</h2>
      {changes.map((change) => (
        <details key={change.actionIndex}>
          <summary>{change.summary}</summary>
          <pre>{change.body}</pre>
        </details>
      ))}
      <footer>
        <button type="button" onClick={() => close()}>
          Cancel
        </button>
        <button type="submit" class="primary">
          Apply
        </button>
      </footer>
    </form>
  ));
