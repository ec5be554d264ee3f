/**
 * Questions to the person at this window, one at a time: a later one waits until the earlier is answered, so
 * no answer ever reaches the wrong question.
 */
import { signal } from '@preact/signals';
import { type ComponentChildren, Fragment } from 'preact';
import { useEffect, useRef } from 'preact/hooks';

interface Question {
  readonly key: number;
  readonly draw: () => ComponentChildren;
  readonly dismiss: () => void;
}

const waiting = signal<readonly Question[]>([]);
let lastKey = 0;

/**
 * Shows a dialog that the caller draws and gives back what it is closed with; undefined when it is dismissed
 * (Escape, or a click beside it) or `signal` calls it off.
 */
export function openDialog<T>(
  draw: (close: (result?: T) => void) => ComponentChildren,
  options: { readonly signal?: AbortSignal } = {},
): Promise<T | undefined> {
  return new Promise((resolve) => {
    const key = ++lastKey;
    const close = (result?: T) => {
      waiting.value = waiting.peek().filter((question) => question.key !== key);
      resolve(result);
    };
    if (options.signal?.aborted) return resolve(undefined);
    options.signal?.addEventListener('abort', () => close(), { once: true });
    waiting.value = [...waiting.peek(), { key, draw: () => draw(close), dismiss: () => close() }];
  });
}

export interface Confirmation {
  readonly title: string;
  readonly message: ComponentChildren;
  /** Default "OK". */
  readonly confirmLabel?: string;
  /** Default "Cancel". */
  readonly cancelLabel?: string;
  readonly danger?: boolean;
  readonly signal?: AbortSignal;
}

/** A yes or no; dismissing it means no. */
export async function confirm(question: Confirmation): Promise<boolean> {
  const answer = await openDialog<boolean>(
    (close) => (
      <form method="dialog" onSubmit={() => close(true)}>
        <h2>{question.title}</h2>
        <div class="dialog-message">{question.message}</div>
        <footer>
          <button type="button" onClick={() => close(false)}>
            {question.cancelLabel ?? 'Cancel'}
          </button>
          <button type="submit" class={question.danger ? 'danger' : 'primary'} autofocus>
            {question.confirmLabel ?? 'OK'}
          </button>
        </footer>
      </form>
    ),
    question.signal ? { signal: question.signal } : {},
  );
  return answer ?? false;
}

export interface TextQuestion {
  readonly title: string;
  readonly label: string;
  readonly value?: string;
  readonly placeholder?: string;
  readonly secret?: boolean;
  readonly confirmLabel?: string;
}

/** A line of text; undefined when dismissed. */
export function askText(question: TextQuestion): Promise<string | undefined> {
  return openDialog<string>((close) => {
    const submit = (event: SubmitEvent) => {
      const field = (event.currentTarget as HTMLFormElement).elements.namedItem('answer');
      close((field as HTMLInputElement).value);
    };
    return (
      <form method="dialog" onSubmit={submit}>
        <h2>{question.title}</h2>
        <label>
          {question.label}
          <input
            name="answer"
            type={(question.secret ? 'password' : 'text') as 'text'}
            defaultValue={question.value ?? ''}
            placeholder={question.placeholder}
            autocomplete="off"
            spellcheck={false}
            autofocus
          />
        </label>
        <footer>
          <button type="button" onClick={() => close()}>
            Cancel
          </button>
          <button type="submit" class="primary">
            {question.confirmLabel ?? 'OK'}
          </button>
        </footer>
      </form>
    );
  });
}

/** What to do with text that was never saved; dismissing it keeps everything open. */
export async function askUnsaved(name: string): Promise<'save' | 'discard' | 'cancel'> {
  const answer = await openDialog<'save' | 'discard'>((close) => (
    <form method="dialog" onSubmit={() => close('save')}>
      <h2>Unsaved changes</h2>
      <div class="dialog-message">{name} has changes that were not saved.</div>
      <footer>
        <button type="button" onClick={() => close()}>
          Cancel
        </button>
        <button type="button" class="danger" onClick={() => close('discard')}>
          Don't Save
        </button>
        <button type="submit" class="primary" autofocus>
          Save
        </button>
      </footer>
    </form>
  ));
  return answer ?? 'cancel';
}

/** The question whose turn it is. */
export function Dialogs() {
  const question = waiting.value[0];
  return question ? <Shown key={question.key} question={question} /> : <Fragment />;
}

function Shown({ question }: { question: Question }) {
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => dialog.current?.showModal(), []);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape dismisses it by keyboard
    <dialog
      ref={dialog}
      onCancel={(event) => {
        event.preventDefault();
        question.dismiss();
      }}
      onClick={(event) => event.target === dialog.current && question.dismiss()}
    >
      <div class="dialog-body">{question.draw()}</div>
    </dialog>
  );
}
