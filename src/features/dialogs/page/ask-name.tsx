/** Asks for a name and checks it while it is typed. */
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Field } from '../../../ui/controls.tsx';
import { openDialog } from './dialogs.tsx';

export interface NameQuestion {
  readonly title: string;
  /** What to enter. */
  readonly text: string;
  readonly value?: string;
  readonly placeholder?: string;
  /** What the name may hold. */
  readonly hint?: ComponentChildren;
  readonly confirmLabel: string;
  /** What is wrong with a name, in words for the user; empty when it will do. */
  readonly check: (value: string) => string;
}

/** The trimmed name; empty when the question was dismissed. */
export async function askName(question: NameQuestion): Promise<string> {
  return (await openDialog<string>((close) => <NameForm question={question} onClose={close} />)) ?? '';
}

interface NameFormProps {
  readonly question: NameQuestion;
  readonly onClose: (name?: string) => void;
}

function NameForm({ question, onClose }: NameFormProps) {
  const [value, setValue] = useState(question.value ?? '');
  const input = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    const { length } = question.value ?? '';
    // The ending of a file's name mostly stays.
    const ending = question.value?.lastIndexOf('.') ?? 0;
    input.current?.focus();
    input.current?.setSelectionRange(0, ending > 0 ? ending : length);
  }, [question]);

  const problem = question.check(value);
  return (
    <form
      method="dialog"
      onSubmit={(event) => {
        event.preventDefault();
        if (!problem) onClose(value.trim());
      }}
    >
      <h2>{question.title}</h2>
      {/* An empty field needs no telling off. */}
      <Field label={question.text} hint={question.hint} problem={value && problem}>
        {(ids) => (
          <input
            {...ids}
            ref={input}
            type="text"
            value={value}
            placeholder={question.placeholder}
            autocomplete="off"
            spellcheck={false}
            aria-invalid={value !== '' && problem !== ''}
            onInput={(event) => setValue(event.currentTarget.value)}
          />
        )}
      </Field>
      <footer>
        <button type="button" onClick={() => onClose()}>
          Cancel
        </button>
        <button type="submit" class="primary" disabled={problem !== ''}>
          {question.confirmLabel}
        </button>
      </footer>
    </form>
  );
}
