/** A part of the workbench that a feature draws: when it fails, the rest goes on. */
import { CircleAlert } from 'lucide-preact';
import type { ComponentType } from 'preact';
import { useErrorBoundary } from 'preact/hooks';
import { Empty } from '../../../ui/controls.tsx';

export function Part({ view: View, label }: { view: ComponentType; label: string }) {
  // Reported like any other failure that nobody caught.
  const [error, tryAgain] = useErrorBoundary((failure) => reportError(failure));
  if (!error) return <View />;
  return (
    <Empty icon={CircleAlert} title={`${label} stopped working.`}>
      <button type="button" onClick={tryAgain}>
        Try again
      </button>
    </Empty>
  );
}
