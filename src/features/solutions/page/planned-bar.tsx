/** How far something has come, in front of what was planned. */

/** In percent, a whole number, at most 100. */
export const barWidth = (value: number, most: number): number =>
  Math.max(0, Math.min(100, Math.round((value / Math.max(most, 1)) * 100)));

interface PlannedBarProps {
  readonly value: number;
  readonly plan?: number;
  /** The longest bar beside it. */
  readonly most: number;
}

export const PlannedBar = ({ value, plan, most }: PlannedBarProps) => (
  <span class="business-bar">
    {plan !== undefined && <i data-mark="target" style={{ width: `${barWidth(plan, most)}%` }} />}
    <i data-mark="actual" style={{ width: `${barWidth(value, most)}%` }} />
  </span>
);
