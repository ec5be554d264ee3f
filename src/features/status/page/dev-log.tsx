/** The developer log: an overlay with the technical side of what failed in this window. */
import './dev-log.css';
import { signal } from '@preact/signals';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { DevLogEntry } from '../../../bridge/channels.ts';
import { devLog } from './status.ts';

const isOpen = signal(false);

const toggleIdeDeveloperLogOverlay = (): void => void (isOpen.value = !isOpen.peek());

/** "[2024-05-01 13:45:09] ipc_blocked · channel", then the message. */
const entryText = ({ ts, category, channel, message }: Required<DevLogEntry>) =>
  `[${new Date(ts).toISOString().slice(0, 19).replace('T', ' ')}] ${category}${channel && ` · ${channel}`}\n${message}`;

/**
 * The overlay is mounted anew on each opening, so its effects run once more each time.
 */
export const DevLog = () => (isOpen.value ? <Overlay /> : null);

function Overlay() {
  const dialog = useRef<HTMLDialogElement>(null);
  const text = useRef<HTMLPreElement>(null);
  // Reading the signal here makes lines that arrive while the log is open appear at once.
  const shown = devLog.value.map(entryText).join('\n---\n');
  useLayoutEffect(() => {
    const element = dialog.current!;
    element.showModal();
    // Esc and the button close the dialog first; its close event then clears isOpen and unmounts
    // it. Closing it a second time here does nothing.
    return () => element.close();
  }, []);
  // Has to come after the effect above: a dialog that is not open has no layout, and its
  // scrollHeight would be 0. It runs again whenever the text changes, to keep the newest entry in
  // view.
  useLayoutEffect(() => text.current!.scrollTo(0, text.current!.scrollHeight), [shown]);
  return (
    <dialog ref={dialog} class="dev-log" aria-label="Developer Log" onClose={() => (isOpen.value = false)}>
      <header class="row">
        <h2>Developer Log</h2>
        <button type="button" onClick={() => (devLog.value = [])}>
          Clear
        </button>
        <button type="button" onClick={() => dialog.current!.close()}>
          Close · Esc
        </button>
      </header>
      <p class="aside">Ctrl+Shift+I · IPC/API failures from this window (most recent last).</p>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard */}
      <pre ref={text} tabIndex={0} autofocus>
        {shown}
      </pre>
    </dialog>
  );
}

export function installDevLogKey(): void {
  // Capturing at the window, this hears the key before any element does, even one that stops it.
  window.addEventListener(
    'keydown',
    (event) => {
      // With Shift held the key arrives as "I", hence the lower case.
      if (!event.ctrlKey || !event.shiftKey || event.altKey || event.key.toLowerCase() !== 'i') return;
      // Browsers may open their own developer tools on this chord.
      event.preventDefault();
      toggleIdeDeveloperLogOverlay();
    },
    { capture: true },
  );
}
