/** The newer of result and plan, in full: chips, summary, steps and the record itself. */
import type { ComponentChildren } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { Chip, Fold, type Tone } from '../../../ui/controls.tsx';
import { type RoboticsErAnalysis, readAnalysis, safetyRank } from '../../inspection/analysis.ts';
import {
  frames,
  heldPlan,
  isAnalyzing,
  isWatching,
  plantName,
  shownRecord,
} from '../../inspection/page/inspection.ts';
import { type RoboticsErTaskPlan, readPlan } from '../../inspection/plan.ts';

export function Details() {
  const shown = shownRecord.value;
  const place = useRef<HTMLElement>(null);
  const plan = heldPlan.value;
  // A new plan may lie below all that was found.
  useEffect(() => {
    if (plan) place.current?.scrollIntoView({ block: 'nearest' });
  }, [plan]);
  if (!shown) return null;
  return (
    <section
      ref={place}
      class="inspection-details"
      aria-label="Result"
      data-stale={(isAnalyzing.value && !isWatching.value) || undefined}
    >
      {shown.kind === 'plan' ? <Plan plan={shown.record} /> : <Result result={shown.record} />}
      <Fold title="Structured result" open={false}>
        <pre id="roboticsErJson">{JSON.stringify(shown.record, null, 2)}</pre>
      </Fold>
    </section>
  );
}

function Result({ result }: { result: RoboticsErAnalysis }) {
  const { summary, status, hazards, readings, objects, plantName: plant } = readAnalysis(result);
  const count = Number(result.frame_count) || frames.value.length;
  return (
    <>
      <Chips>
        <About plant={plant} status={status} />
        <Chip>{counted(readings.length, 'reading')}</Chip>
        <Chip>{counted(objects.length, 'object')}</Chip>
        {count > 1 && <Chip>{count} frames</Chip>}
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

function Plan({ plan }: { plan: RoboticsErTaskPlan }) {
  const { summary, status, plantName: plant, steps, handoff } = readPlan(plan);
  return (
    <>
      <Chips>
        <Chip tone="info">task plan</Chip>
        <About plant={plant} status={status} />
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
  <div class="inspection-chips" id="roboticsErChips">
    {children}
  </div>
);

/** By how bad it is. */
const TONES: readonly Tone[] = ['muted', 'warn', 'danger'];

function About({ plant, status }: { plant: string; status: string }) {
  const name = plant || plantName.value.trim();
  const tone = status.toLowerCase() === 'compliant' ? 'ok' : TONES[safetyRank(status)];
  return (
    <>
      {name && <Chip tone="accent">{name}</Chip>}
      <Chip tone={tone!}>{status}</Chip>
    </>
  );
}
