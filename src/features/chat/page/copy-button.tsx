/*
 * A button that fetches its text only when pressed, hands it to the clipboard and reads "Copied"
 * until a timer sets the label back.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { copyText } from '../../../ui/clipboard.ts';
import { showStatus } from '../../status/page/status.ts';

const SAYS_SO_MS = 900;

/** Copies a text, and says so for a moment. */
export function CopyButton({ text, tip }: { text: () => string; tip?: string }) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = async () => {
    const wanted = text();
    if (!wanted.trim()) return;
    if (!(await copyText(wanted))) return showStatus('Clipboard copy failed');
    setCopied(true);
    // A second press while "Copied" shows starts the 900 ms anew; the earlier timer would cut them
    // short.
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(false), SAYS_SO_MS);
  };
  return (
    <button
      type="button"
      class="reply-button"
      data-copied={copied || undefined}
      data-tip={tip}
      onClick={copy}
    >
      {copied ? 'Copied' : 'Copy'}
    </button>
  );
}
