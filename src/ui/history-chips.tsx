/** What was used last, on one line that scrolls sideways; a press uses it again. */
interface HistoryChipsProps {
  readonly label: string;
  readonly values: readonly string[];
  /** What a chip shows; by default the value. */
  readonly nameOf?: (value: string) => string;
  readonly onChoose: (value: string) => void;
}

export const HistoryChips = ({ label, values, nameOf = (value) => value, onChoose }: HistoryChipsProps) => (
  <div class="history-chips strip" role="group" aria-label={label}>
    {values.map((value) => (
      <button
        key={value}
        type="button"
        class="history-chip"
        dir="auto"
        data-tip={nameOf(value) === value ? undefined : value}
        onClick={() => onChoose(value)}
      >
        {nameOf(value)}
      </button>
    ))}
  </div>
);
