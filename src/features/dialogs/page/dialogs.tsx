/**
 * Questions to the person at this window, one at a time: a later one waits until the earlier is answered, so
 * no answer ever reaches the wrong question.
 */
import { signal } from '@preact/signals';
import type { ComponentChildren, TargetedEvent } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Field } from '../../../ui/controls.tsx';
import { isPopoverOpen } from '../../../ui/escape.ts';
import { FIELD, fieldAt, whenNobodyTypes } from '../../../ui/typing.ts';
import { Plain } from '../../../ui/whole-text.tsx';

/**
 * `question`: waits its turn. `window`: something to work in, like the settings; questions show over it.
 * `over`: belongs to the dialog that is open, like a folder picker behind its "Browse" button, and shows at once.
 */
type Kind = 'question' | 'window' | 'over';

interface Open {
  readonly key: number;
  readonly kind: Kind;
  readonly id: string | undefined;
  readonly label: string | undefined;
  readonly className: string | undefined;
  readonly draw: () => ComponentChildren;
  readonly mayDismiss: (() => Promise<boolean>) | undefined;
  readonly dismiss: () => void;
}

const all = signal<readonly Open[]>([]);
let lastKey = 0;

interface DialogOptions {
  readonly signal?: AbortSignal;
  /** Default `question`. */
  readonly kind?: Kind;
  /** Of its element. */
  readonly id?: string;
  /** Its name for those who hear it, where no heading says it. */
  readonly label?: string;
  /** For a style sheet of the caller's. */
  readonly className?: string;
  /** Asked before Escape or a press beside it dismisses it: where something could be lost. */
  readonly mayDismiss?: () => Promise<boolean>;
}

/**
 * Shows a dialog that the caller draws and gives back what it is closed with; undefined when it is dismissed
 * (Escape, or a press beside it) or `signal` calls it off. It opens when the person pauses in their typing.
 */
export function openDialog<T>(
  draw: (close: (result?: T) => void) => ComponentChildren,
  { signal: calledOff, kind = 'question', id, label, className, mayDismiss }: DialogOptions = {},
): Promise<T | undefined> {
  return new Promise((resolve) => {
    const key = ++lastKey;
    const close = (result?: T) => {
      all.value = all.peek().filter((open) => open.key !== key);
      resolve(result);
    };
    if (calledOff?.aborted) return resolve(undefined);
    calledOff?.addEventListener('abort', () => close(), { once: true });
    const looks = { id, label, className, draw: () => draw(close) };
    whenNobodyTypes(() => {
      if (calledOff?.aborted) return;
      all.value = [...all.peek(), { key, kind, ...looks, mayDismiss, dismiss: () => close() }];
    });
  });
}

/** The buttons that answer a question. A click that comes together with it is no answer: it was meant for what stood there before. */
export const Answers = ({ children }: { children: ComponentChildren }) => (
  <footer class="answers">{children}</footer>
);

/** Names and reasons in it may come from anywhere. */
export const Message = ({ children }: { children: ComponentChildren }) => (
  <div class="dialog-message">{typeof children === 'string' ? <Plain text={children} /> : children}</div>
);

interface FormProps {
  readonly title: string;
  readonly unasked?: Confirmation['unasked'];
  readonly onSubmit: (event: TargetedEvent<HTMLFormElement, SubmitEvent>) => void;
  readonly buttons: ComponentChildren;
  readonly children: ComponentChildren;
}

/** Who has had so long, in ms, has seen what is asked. */
const TO_READ = 1_000;

/** The shape of every question: heading, text or fields, buttons. */
export function Form({ title, unasked, onSubmit, buttons, children }: FormProps) {
  const since = useRef(performance.now());
  const press = (event: TargetedEvent<HTMLElement, KeyboardEvent>) => {
    const isRead = unasked === 'until read' && performance.now() - since.current > TO_READ;
    if (!isRead || event.key !== 'Enter' || event.repeat) return;
    // Else it also reaches where the keyboard goes back to: a shell runs what was pasted without its end.
    event.preventDefault();
    event.currentTarget.closest('form')!.requestSubmit();
  };
  return (
    <form
      method="dialog"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit(event);
      }}
    >
      <h2 tabIndex={-1} autofocus={Boolean(unasked)} class="dialog-title" onKeyDown={press}>
        <Plain text={title} />
      </h2>
      {children}
      <Answers>{buttons}</Answers>
    </form>
  );
}

export interface Confirmation {
  readonly title: string;
  readonly message: ComponentChildren;
  /** Between the message and the buttons. */
  readonly below?: ComponentChildren;
  /** Default "OK". */
  readonly confirmLabel?: string;
  /** Default "Cancel". */
  readonly cancelLabel?: string;
  /** Something is lost with a yes. */
  readonly danger?: boolean;
  /** It may come while people type: no key that is meant for their text answers it; Enter does with "until read", later. */
  readonly unasked?: boolean | 'until read' | undefined;
}

let withdrawn = new AbortController();
/** Answers all open questions with no: what they are about is out of sight, and a yes would count for what has taken its place. */
export function withdrawQuestions(): void {
  withdrawn.abort();
  withdrawn = new AbortController();
}

/** A yes or no; dismissing it means no. What is asked may follow signals; `id` is its element's. */
export async function confirm(question: Confirmation | (() => Confirmation), id?: string): Promise<boolean> {
  const answer = await openDialog<boolean>(
    (close) => {
      const asked = typeof question === 'function' ? question() : question;
      return (
        <Form
          title={asked.title}
          unasked={asked.unasked}
          onSubmit={() => close(true)}
          buttons={
            <>
              <button type="button" onClick={() => close(false)}>
                {asked.cancelLabel ?? 'Cancel'}
              </button>
              <button type="submit" class={asked.danger ? 'danger' : 'primary'} autofocus={!asked.unasked}>
                {asked.confirmLabel ?? 'OK'}
              </button>
            </>
          }
        >
          <Message>{asked.message}</Message>
          {asked.below}
        </Form>
      );
    },
    { id, signal: withdrawn.signal },
  );
  return answer ?? false;
}

export interface TextQuestion {
  /** What the ids of the dialog and its buttons begin with. */
  readonly id?: string;
  readonly fieldId?: string;
  readonly title: string;
  readonly label: string;
  readonly value?: string;
  /** How many characters of the value are selected, for typing to replace them. Default: all. With 0 it goes on behind them. */
  readonly selected?: number;
  readonly placeholder?: string;
  /** A line under the field, until there is a problem to show. */
  readonly hint?: ComponentChildren;
  readonly secret?: boolean;
  /** For a text of several lines. */
  readonly rows?: number;
  readonly confirmLabel?: string;
  /** What is wrong with a value, in words; empty when nothing is. Until then it cannot be confirmed. */
  readonly check?: (value: string) => string;
  /** A further button, like "Browse", that can fill the field; undefined leaves it as it is. */
  readonly helper?: { readonly label: string; readonly run: () => Promise<string | undefined> };
}

/** A line of text; undefined when dismissed. */
export const askText = (question: TextQuestion): Promise<string | undefined> =>
  openDialog<string>((close) => <TextForm question={question} close={close} />, {
    id: question.id && `${question.id}Modal`,
  });

function TextForm({ question, close }: { question: TextQuestion; close: (text?: string) => void }) {
  const [value, setValue] = useState(question.value ?? '');
  const [isTouched, setTouched] = useState(false);
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    const { selected = value.length } = question;
    field.current!.setSelectionRange(selected ? 0 : value.length, selected || value.length);
  }, []);
  const problem = question.check?.(value) ?? '';
  const idOf = (control: string) => question.id && question.id + control;
  const help = async () => {
    const filled = await question.helper!.run().catch(() => undefined);
    if (filled !== undefined) setValue(filled);
    field.current?.focus();
  };
  return (
    <Form
      title={question.title}
      onSubmit={() => !problem && close(value)}
      buttons={
        <>
          {question.helper && (
            <button type="button" id={idOf('AuxBtn')} class="quiet dialog-helper" onClick={() => void help()}>
              {question.helper.label}
            </button>
          )}
          <button type="button" id={idOf('CancelBtn')} onClick={() => close()}>
            Cancel
          </button>
          <button type="submit" id={idOf('ConfirmBtn')} class="primary" disabled={problem !== ''}>
            {question.confirmLabel ?? 'OK'}
          </button>
        </>
      }
    >
      <Field
        id={question.fieldId}
        label={question.label}
        hint={question.hint}
        problem={isTouched ? problem : ''}
      >
        {(ids) => {
          const common = {
            ...ids,
            ref: field,
            name: 'answer',
            value,
            onInput(event: TargetedEvent<HTMLInputElement | HTMLTextAreaElement>) {
              setValue(event.currentTarget.value);
              setTouched(true);
            },
            placeholder: question.placeholder,
            spellcheck: false,
            autofocus: true,
          };
          if (question.rows) return <textarea {...common} rows={question.rows} />;
          return (
            <input {...common} type={(question.secret ? 'password' : 'text') as 'text'} autocomplete="off" />
          );
        }}
      </Field>
    </Form>
  );
}

/** What to do with text that was never saved; dismissing it keeps everything open. */
export async function askUnsaved(
  name: string,
  { canSave = true } = {},
): Promise<'save' | 'discard' | 'cancel'> {
  const answer = await openDialog<'save' | 'discard'>(
    (close) => (
      <Form
        title="Unsaved changes"
        onSubmit={() => close(canSave ? 'save' : undefined)}
        buttons={
          <>
            <button
              type={canSave ? 'button' : 'submit'}
              id="closeTabCancelBtn"
              autofocus={!canSave}
              onClick={() => close()}
            >
              Cancel
            </button>
            <button type="button" id="closeTabDiscardBtn" onClick={() => close('discard')}>
              Discard
            </button>
            {canSave && (
              <button type="submit" id="closeTabSaveBtn" class="primary" autofocus>
                Save
              </button>
            )}
          </>
        }
      >
        <Message>{`"${name}" has unsaved changes. What do you want to do?`}</Message>
      </Form>
    ),
    { id: 'closeTabModal' },
  );
  return answer ?? 'cancel';
}

/** What is open now: every window, and the question whose turn it is. */
export function Dialogs() {
  const question = all.value.find(({ kind }) => kind === 'question');
  // A window that comes while a question shows waits too: it would cover the question.
  const isShown = (open: Open) =>
    open === question ||
    open.kind === 'over' ||
    (open.kind === 'window' && !(question && open.key > question.key));
  return all.value.filter(isShown).map((open) => <Shown key={open.key} open={open} />);
}

/** The browser gives the focus back without the caret, and then nothing can be typed in a field, or pasted in an editor. */
function takeCaretAlong(): void {
  const element = document.activeElement as HTMLElement;
  element.blur();
  element.focus({ preventScroll: true });
}

/** Longer than between the letters of somebody who types, in ms. */
const PAUSE_MS = 1000;
let lastLetterAt = Number.NEGATIVE_INFINITY;

/** Who types a text at a question has not seen it yet: no space and no Enter of that text answers it. */
function isOfText({ key, target, timeStamp, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if ((target as Element).matches(FIELD) || ctrlKey || metaKey) return false;
  const isWithin = timeStamp - lastLetterAt < PAUSE_MS;
  if (/^\S$/.test(key) || (key === ' ' && isWithin)) lastLetterAt = timeStamp;
  return isWithin && /^(?: |Enter)$/.test(key) && (target as Element).matches('button, summary');
}

/** Its buttons take no press that comes together with it, and such a one beside it is no answer either. */
function takesAnswers(dialog: HTMLElement): boolean {
  const answers = dialog.querySelector('.answers');
  return !answers || getComputedStyle(answers).pointerEvents !== 'none';
}

function Shown({ open }: { open: Open }) {
  const dialog = useRef<HTMLDialogElement>(null);
  const isPressedBeside = useRef(false);
  const left = useRef<MouseEvent | undefined>(undefined);
  useLayoutEffect(() => {
    const element = dialog.current!;
    const heading = element.querySelector('h2');
    if (heading && !open.label) {
      heading.id = `dialog-${open.key}`;
      element.setAttribute('aria-labelledby', heading.id);
    }
    const message = element.querySelector('.dialog-message');
    if (message) {
      message.id = `dialog-message-${open.key}`;
      element.setAttribute('aria-describedby', message.id);
    }
    element.showModal();
    return () => {
      // Closed before it is taken away: only then does the focus go back to where it was.
      element.close();
      // Who has pressed beside it, where one types, types there next.
      if (left.current) fieldAt(left.current)?.focus();
      takeCaretAlong();
    };
  }, []);
  const leave = async (press?: MouseEvent) => {
    if (open.mayDismiss && !(await open.mayDismiss())) return;
    left.current = press;
    open.dismiss();
  };
  return (
    <dialog
      ref={dialog}
      id={open.id}
      class={open.className}
      aria-label={open.label}
      onClose={open.dismiss}
      onKeyDown={(event) => {
        if (isOfText(event)) return event.preventDefault();
        // Left to itself the dialog would close before anyone can be asked, and the next key be lost.
        if (event.key !== 'Escape' || event.defaultPrevented || isPopoverOpen()) return;
        event.preventDefault();
        void leave();
      }}
      // A selection that ends beside the dialog must not dismiss it, nor a press reach what lies behind.
      onPointerDown={(event) => {
        isPressedBeside.current = event.target === dialog.current && takesAnswers(dialog.current!);
      }}
      // Enter clicks a button, too.
      onClick={(event) => {
        if (isPressedBeside.current && event.target === dialog.current) void leave(event);
      }}
    >
      <div class="dialog-body">{open.draw()}</div>
    </dialog>
  );
}
