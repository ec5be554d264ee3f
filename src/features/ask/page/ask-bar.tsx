/**
 * The line in which one asks the AI for something where the answer will stand: Enter asks, and takes the answer;
 * Escape leaves at any moment.
 */
import './ask-bar.css';
import { Sparkles } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { Ask } from './ask.ts';

interface AskBarProps {
  readonly ask: Ask;
  readonly label: string;
  readonly placeholder: string;
  readonly inputId: string;
  readonly onAccept: () => unknown;
  readonly onEscape: () => void;
  readonly onCancel: () => void;
  /** The answer, to look at before it is taken. */
  readonly children?: ComponentChildren;
}

export function AskBar({
  ask,
  label,
  placeholder,
  inputId,
  onAccept,
  onEscape,
  onCancel,
  children,
}: AskBarProps) {
  const input = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => input.current!.focus(), [ask]);
  const accept = () => {
    if (ask.isBusy.peek()) return;
    // The button goes while it works, and would take the keyboard with it.
    input.current!.focus();
    onAccept();
  };
  return (
    <section
      class="ask-bar"
      aria-label={label}
      aria-busy={ask.isBusy}
      onKeyDown={(event) => {
        const { key, target } = event;
        if (key !== 'Enter' && key !== 'Escape') return;
        event.stopPropagation();
        keepUntilReleased(key);
        // On a button Enter presses it.
        if (key === 'Enter' && target !== input.current) return;
        event.preventDefault();
        if (key === 'Escape') onEscape();
        else if (!event.shiftKey) accept();
      }}
    >
      <div class="ask-bar-line row">
        {ask.isBusy.value ? <span class="spinner" /> : <Sparkles size={14} />}
        <input
          ref={input}
          id={inputId}
          type="text"
          autocomplete="off"
          spellcheck={false}
          aria-label={label}
          placeholder={placeholder}
          value={ask.text}
          // One that is disabled would lose the keyboard, and Escape with it.
          readOnly={ask.isBusy}
          onInput={(event) => (ask.text.value = event.currentTarget.value)}
        />
        <div class="ask-bar-end row">
          <span role="status">{ask.title}</span>
          <button type="button" class="primary" disabled={ask.isBusy} onClick={accept}>
            Accept
          </button>
          <button type="button" class="quiet" onClick={onCancel}>
            Cancel
          </button>
        </div>
      </div>
      {ask.problem.value && (
        <p class="ask-bar-problem" role="alert">
          {ask.problem}
        </p>
      )}
      {children}
    </section>
  );
}

/** A key held down repeats in whatever has the focus by then: a line break in the text, a command that runs. */
function keepUntilReleased(key: string): void {
  const released = new AbortController();
  const { signal } = released;
  const hear = (event: KeyboardEvent) => {
    if (event.key !== key) return;
    if (event.type === 'keyup' || !event.repeat) return released.abort();
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('keydown', hear, { capture: true, signal });
  addEventListener('keyup', hear, { capture: true, signal });
}
