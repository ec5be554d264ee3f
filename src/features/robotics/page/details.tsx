/** The newer of result and plan: chips, summary and steps above the picture, and below it the record itself. */
import { TriangleAlert } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { Chip, Fold, type Tone } from '../../../ui/controls.tsx';
import { type RoboticsErAnalysis, readAnalysis, safetyRank } from '../../inspection/analysis.ts';
import {
  frames,
  isOutdated,
  isWatching,
  laterFailure,
  plantName,
  shownRecord,
} from '../../inspection/page/inspection.ts';
import { type RoboticsErTaskPlan, readPlan } from '../../inspection/plan.ts';
import { showNews } from '../../workbench/page/focus.ts';

/**
 * The hooks stand before the early return, because Preact needs the same hooks in the same order
 * at each render.
 */
export function Details() {
  const shown = shownRecord.value;
  const place = useRef<HTMLElement>(null);
  const failure = laterFailure.value;
  // In a low window it may lie below the fields. A watch brings news all the time.
  useEffect(() => {
    // The effect runs on mount and then for another record or failure; the start or end of a watch
    // is not among its dependencies. The ref is null while there is no record, as no section has
    // been rendered.
    if (!isWatching.peek()) showNews(place.current);
  }, [shown, failure]);
  if (!shown) return null;
  return (
    <section
      ref={place}
      class="inspection-details"
      aria-label="Result"
      data-watching={isWatching.value || undefined}
      data-stale={(isOutdated.value && !laterFailure.value) || undefined}
    >
      {shown.kind === 'plan' ? <Plan plan={shown.record} /> : <Result result={shown.record} />}
    </section>
  );
}

/**
 * Renders nothing until there is a record. The JSON has the same two-space form that "Copy JSON"
 * puts on the clipboard.
 */
export const StructuredResult = () =>
  shownRecord.value && (
    <Fold title="Structured result" open={false}>
      <pre id="roboticsErJson">{JSON.stringify(shownRecord.value.record, null, 2)}</pre>
    </Fold>
  );

/**
 * When a later attempt has failed, the older record stays on show: the alert comes first, the time
 * moves from the chips into it, and isSeen keeps the status from being shown as fine.
 */
function Result({ result }: { result: RoboticsErAnalysis }) {
  const { summary, status, hazards, readings, objects, plantName: plant } = readAnalysis(result);
  // A missing or unreadable frame_count gives NaN, and 0 is falsy as well; both fall back to the
  // number of frames loaded now.
  const count = Number(result.frame_count) || frames.value.length;
  const isSeen = !laterFailure.value;
  const time = timeOf(result.inspected_at);
  return (
    <>
      {!isSeen && (
        <div class="inspection-failure" role="alert">
          <TriangleAlert size={16} />
          <p>
            {laterFailure.value}
            <small>Found before, at {time}:</small>
          </p>
        </div>
      )}
      <Chips>
        <About plant={plant} status={status} isSeen={isSeen} />
        <Chip>{counted(readings.length, 'reading')}</Chip>
        <Chip>{counted(objects.length, 'object')}</Chip>
        {count > 1 && <Chip>{count} frames</Chip>}
        {isSeen && <time class="aside">{time}</time>}
      </Chips>
      <p id="roboticsErSummary">{summary}</p>
      {hazards.length > 0 && (
        <ul class="inspection-hazards">
          {hazards.map((hazard) => (
            <li key={hazard}>{hazard}</li>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * Compares local calendar days, not hours passed: at 00:10 a result from 23:50 gets its date too,
 * though it is 20 minutes old.
 */
function timeOf(utc = ''): string {
  const date = new Date(utc);
  const isToday = date.toDateString() === new Date().toDateString();
  return isToday ? date.toLocaleTimeString() : date.toLocaleString();
}

/**
 * Passes isSeen as false, so even a status of "compliant" does not get the fine tone here: a plan
 * is no observation. Steps are keyed by position, so two with the same title do not clash.
 */
function Plan({ plan }: { plan: RoboticsErTaskPlan }) {
  const { summary, status, plantName: plant, steps, handoff } = readPlan(plan);
  return (
    <>
      <Chips>
        <Chip tone="info">task plan</Chip>
        <About plant={plant} status={status} isSeen={false} />
        <Chip>{counted(steps.length, 'step')}</Chip>
        {handoff && <Chip tone="info">{handoff}</Chip>}
        <Chip>execution: not included</Chip>
      </Chips>
      <p id="roboticsErSummary">{summary}</p>
      <ol class="inspection-steps" id="roboticsErPlanSteps">
        {steps.map(({ title, description, by }, index) => (
          <li key={index}>
            <p>
              <b>{title}</b>
              {description && ` — ${description}`}
            </p>
            {by && <small>{by}</small>}
          </li>
        ))}
      </ol>
    </>
  );
}

const Chips = ({ children }: { children: ComponentChildren }) => (
  <div class="inspection-chips row" id="roboticsErChips">
    {children}
  </div>
);

/** By how bad it is. */
const TONES: readonly Tone[] = ['muted', 'warn', 'danger'];

/** Only what has been seen is shown as fine. */
function About({ plant, status, isSeen }: { plant: string; status: string; isSeen: boolean }) {
  // The name in the record wins over what the field holds now; if both are blank, the chip is left
  // out.
  const name = plant || plantName.value.trim();
  const isFine = isSeen && status.toLowerCase() === 'compliant';
  // The rank serves as an index into TONES, so safetyRank has to stay within 0 to 2. The "!" below
  // would hide a missing tone from the type check.
  const tone = isFine ? 'ok' : TONES[safetyRank(status)];
  return (
    <>
      <Chip tone={tone!}>{status}</Chip>
      {name && <Chip tone="accent">{name}</Chip>}
    </>
  );
}
