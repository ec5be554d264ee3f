import { failureText, statusText } from './status.ts';

/** The message area of the status bar. */
export function StatusLine() {
  return (
    <output
      class="status-message"
      data-failed={statusText.value === failureText.value ? '' : undefined}
      data-tip={statusText.value.length > 60 ? statusText.value : undefined}
    >
      {statusText}
    </output>
  );
}
