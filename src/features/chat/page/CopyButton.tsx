/*
 * Copies at a click and lets the button itself say so for 900 ms. The text is a function that is
 * called at the click, so it need not be ready when the button is drawn. Blank text is ignored,
 * and a failed copy shows in the status instead.
 */
import { Check, Copy } from 'lucide-preact';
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
    // A second click within the 900 ms starts them anew; the timer of the first would else end the
    // message too soon.
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(false), SAYS_SO_MS);
  };
  const Icon = copied ? Check : Copy;
  return (
    <button type="button" class="copy-button" data-tip={tip} onClick={copy}>
      <Icon size={13} aria-hidden="true" />
      {copied ? 'Copied' : 'Copy'}
    </button>
  );
}
