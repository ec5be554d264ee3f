/** What the agent did on the way to its reply. */
import { ChevronRight } from 'lucide-preact';
import { counted } from '../../../text.ts';
import { Plain } from '../../../ui/whole-text.tsx';
import { inOneLine, type ReplyTree } from '../markup.ts';
import { narrativeParts } from '../narrative.ts';

/** What the agent did, one plain line for each thing; folded once it is done and all went well. */
export function RunLines({ lines, printed, isLive, isWaiting }: RunLinesProps) {
  const list = (
    <div class="run-lines" aria-live={isLive ? 'polite' : undefined}>
      <ul>
        {lines.map((line, at) => (
          <RunLine
            key={line}
            text={line}
            printed={printed[line]}
            isAtWork={isWaiting && at === lines.length - 1}
          />
        ))}
      </ul>
    </div>
  );
  if (isLive) return list;
  return (
    <details class="fold-line run-steps" open={lines.some((line) => /^[✗–]/.test(line))}>
      <summary>
        <ChevronRight size={14} />
        {counted(lines.length, 'step')}
      </summary>
      {list}
    </details>
  );
}

interface RunLinesProps {
  readonly lines: readonly string[];
  /** What its commands have printed, by line. */
  readonly printed: Readonly<Record<string, string>>;
  readonly isLive: boolean;
  readonly isWaiting: boolean;
}

const OUTCOMES: Partial<Record<string, string>> = { '✗': 'failed', '–': 'skipped', '“': 'said' };

interface RunLineProps {
  readonly text: string;
  readonly printed: string | undefined;
  readonly isAtWork: boolean;
}

function RunLine({ text, printed, isAtWork }: RunLineProps) {
  const known = OUTCOMES[text[0]!] ?? 'done';
  const outcome = isAtWork && /done|said/.test(known) ? 'open' : known;
  const line = text.replace(/^[✓✗–“]\s*/, '');
  // Only the agent's own words have its marks for code and the like.
  const told = (known === 'said' && inOneLine(line)) || line;
  if (!printed)
    return (
      <li data-outcome={outcome}>
        <Plain text={told} />
      </li>
    );
  return (
    <li data-outcome={outcome}>
      <details class="fold-line run-printed">
        <summary>
          <span>
            <Plain text={told} />
          </span>
          <ChevronRight size={14} />
        </summary>
        <pre>{printed}</pre>
      </details>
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
        const isAtWork = isLive && at === statuses.length - 1;
        const mark = isAtWork ? <Spinner /> : null;
        return details.length ? (
          <details key={at} class="fold-line status-line" open={isAtWork}>
            <summary>
              <ChevronRight size={14} />
              <NarrativeText text={summary} />
              {mark}
            </summary>
            <ul>
              {details.map((detail, line) => (
                <li key={line}>
                  <NarrativeText text={detail} />
                </li>
              ))}
            </ul>
          </details>
        ) : (
          <div key={at} class="status-line">
            <NarrativeText text={summary} />
            {mark}
          </div>
        );
      })}
      {fixes.map(({ title, bullets }, at) => (
        <section key={at} class="fix">
          <h4>{title ? <NarrativeText text={title} /> : FIXED}</h4>
          {bullets.length > 0 && (
            <ul>
              {bullets.map((bullet, line) => (
                <li key={line}>
                  <NarrativeText text={bullet} />
                </li>
              ))}
            </ul>
          )}
        </section>
      ))}
    </>
  );
}

const NarrativeText = ({ text }: { text: string }) => (
  <span>
    {narrativeParts(text).map((part, at) =>
      typeof part === 'string' ? part : <code key={at}>{part.code}</code>,
    )}
  </span>
);

const Spinner = () => <span class="spinner" aria-hidden="true" />;

export const FIXED = 'What I changed';
