/*
 * Draws the signals of status.ts as one output element, which changes with them and repeats a text
 * of over 60 characters as its tip.
 */
import { failureText, isNews, statusText } from './status.ts';

/** The message area of the status bar. */
export function StatusLine() {
  return (
    <output
      class="status-message"
      aria-live={isNews.value ? 'polite' : 'off'}
      data-failed={statusText.value === failureText.value ? '' : undefined}
      data-tip={statusText.value.length > 60 ? statusText.value : undefined}
    >
      {statusText.value}
    </output>
  );
}
