/** What the agent did on the way to its reply. */
import { ChevronRight } from 'lucide-preact';
import { counted } from '../../../text.ts';
import { Plain } from '../../../ui/whole-text.tsx';
import type { RunLine } from '../activity.ts';
import { inOneLine, type ReplyTree } from '../markup.ts';
import { narrativeParts } from '../narrative.ts';

interface RunLinesProps {
  readonly lines: readonly RunLine[];
  /**
   * While set, the list stands unfolded and its new lines are read out politely; once it is false,
   * the same list goes into a fold.
   */
  readonly isLive: boolean;
  /**
   * Concerns the last line alone: it is the one that is shown as still at work.
   */
  readonly isWaiting: boolean;
}

/** What the agent did, one plain line for each thing; folded once it is done and all went well. */
export function RunLines({ lines, isLive, isWaiting }: RunLinesProps) {
  // Both forms below share this list. A line is keyed by its text, so one whose text changes is
  // mounted anew instead of being patched.
  const list = (
    <div class="run-lines aside" aria-live={isLive ? 'polite' : undefined}>
      <ul>
        {lines.map((line, at) => (
          <LineView key={line.text} line={line} isAtWork={isWaiting && at === lines.length - 1} />
        ))}
      </ul>
    </div>
  );
  // After this, the fold starts open when any outcome contains "failed" or "skipped", so that
  // trouble is not hidden behind the count.
  if (isLive) return list;
  return (
    <details class="fold-line run-steps" open={lines.some(({ outcome }) => /failed|skipped/.test(outcome))}>
      <summary>{counted(lines.length, 'step')}</summary>
      {list}
    </details>
  );
}

/**
 * A line with printed output becomes the summary of its own fold; without any, it stands bare in
 * the list item.
 */
function LineView({ line, isAtWork }: { readonly line: RunLine; readonly isAtWork: boolean }) {
  const { text, outcome, printed } = line;
  // Only the agent's own words have its marks for code and the like.
  const told = <Plain text={(outcome === 'said' && inOneLine(text)) || text} />;
  // A last line at work shows "open" in place of "done" or "said", while "failed" stays "failed".
  // Printed text loses blank lines at its start and white space at its end, but keeps the indent
  // of its first line: "\n  a\n" becomes "  a".
  return (
    <li data-outcome={isAtWork && /done|said/.test(outcome) ? 'open' : outcome}>
      {printed ? (
        <details class="fold-line run-printed">
          <summary>
            <span>
              {told}
              <ChevronRight size={14} />
            </span>
          </summary>
          <pre>{printed.replace(/^\s*\n|\s+$/g, '')}</pre>
        </details>
      ) : (
        told
      )}
    </li>
  );
}

/** What the agent tells of its work in markers, above what it says. */
export function Narrative({
  statuses,
  fixes,
  isLive,
}: Pick<ReplyTree, 'statuses' | 'fixes'> & { isLive: boolean }) {
  return (
    <>
      {statuses.map(({ summary, details }, at) => {
        // Of three statuses in a live reply only the one at index 2 spins and stands open; when a
        // fourth arrives, or the reply ends, it folds.
        const isAtWork = isLive && at === statuses.length - 1;
        const told = (
          <>
            <NarrativeText text={summary} />
            {isAtWork && <span class="spinner" aria-hidden="true" />}
          </>
        );
        // Without details there is nothing to unfold, so a plain div takes the place of the fold.
        return details.length ? (
          <details key={at} class="fold-line status-line aside" open={isAtWork}>
            <summary>{told}</summary>
            <Points lines={details} />
          </details>
        ) : (
          <div key={at} class="status-line aside">
            {told}
          </div>
        );
      })}
      {fixes.map(({ title, bullets }, at) => (
        <section key={at} class="fix">
          <h4>{title ? <NarrativeText text={title} /> : FIXED}</h4>
          <Points lines={bullets} />
        </section>
      ))}
    </>
  );
}

const Points = ({ lines }: { lines: readonly string[] }) => (
  <ul>
    {lines.map((line, at) => (
      <li key={at}>
        <NarrativeText text={line} />
      </li>
    ))}
  </ul>
);

const NarrativeText = ({ text }: { text: string }) => (
  <span>
    {narrativeParts(text).map((part, at) =>
      typeof part === 'string' ? part : <code key={at}>{part.code}</code>,
    )}
  </span>
);

/**
 * Stands in for a missing title of a fix, here and in the text that the reply's copy button gives,
 * so that both read alike.
 */
export const FIXED = 'What I changed';
