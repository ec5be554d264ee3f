import { statusText } from './status.ts';

/** The message area of the status bar. */
export function StatusLine() {
  return (
    <output class="status-message" data-tip={statusText.value.length > 60 ? statusText.value : undefined}>
      {statusText}
    </output>
  );
}
