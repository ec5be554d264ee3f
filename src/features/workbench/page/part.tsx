/** The parts of the workbench that features draw: when one fails, the rest goes on. */
import { CircleAlert } from 'lucide-preact';
import type { ComponentType } from 'preact';
import { useErrorBoundary } from 'preact/hooks';
import { Empty, IconButton } from '../../../ui/controls.tsx';
import type { Place } from './places.ts';

interface PartProps {
  readonly view: ComponentType;
  /** What it is, as in "The editor". */
  readonly label: string;
  /** It stands in a row with others, where a message has no room. */
  readonly isSmall?: boolean;
}

export function Part({ view: View, label, isSmall }: PartProps) {
  // Reported like any other failure that nobody caught.
  const [error, tryAgain] = useErrorBoundary((failure) => reportError(failure));
  if (!error) return <View />;
  const problem = `${label} stopped working.`;
  if (isSmall) return <IconButton icon={CircleAlert} label={`${problem} Try again`} onClick={tryAgain} />;
  return (
    <Empty icon={CircleAlert} title={problem}>
      <button type="button" onClick={tryAgain}>
        Try again
      </button>
    </Empty>
  );
}

/** All that features have put into a place, in their order. */
export function Places({ of: places, isSmall }: { of: readonly Place[]; isSmall?: boolean }) {
  return places.map(({ id, label, view }) => <Part key={id} view={view} label={label} isSmall={isSmall} />);
}
