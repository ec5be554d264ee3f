/** How a program is doing, where there is little room. */
import './run.css';
import { Chip } from '../../../ui/controls.tsx';
import { openOutput, type Session } from './sessions.ts';

export const SessionBadge = ({ of: { badge } }: { of: Session }) => (
  <Chip tone={badge.value.tone}>{badge.value.label}</Chip>
);

/** The end of what it says; leads to the whole of it. */
export const LastLines = ({ id, of, empty }: { id?: string; of: Session; empty: string }) =>
  of.output.lastLines.value ? (
    <button
      type="button"
      id={id}
      class="run-last"
      aria-label="Show the whole output"
      data-tip="Show the whole output"
      onClick={() => openOutput(of)}
    >
      {of.output.lastLines}
    </button>
  ) : (
    <p id={id} class="run-hint run-about">
      {empty}
    </p>
  );
