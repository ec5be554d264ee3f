/**
 * Holds what is typed for a part of the page that still loads. Without it the keys would go to whatever had the
 * focus before: a command meant for a terminal into the open file. `signOf` gives a key that writes nothing, or what is pasted, its place in the text.
 */
export function holdKeys(
  label: string,
  signOf?: (event: KeyboardEvent | ClipboardEvent) => string,
): () => HeldKeys {
  const field = document.createElement('textarea');
  field.className = 'early-keys';
  field.ariaLabel = label;
  const hold = (event: KeyboardEvent | ClipboardEvent) => {
    const sign = signOf?.(event);
    if (!sign) return;
    event.preventDefault();
    field.value += sign;
  };
  field.addEventListener('keydown', hold);
  field.addEventListener('paste', hold);
  field.addEventListener('compositionstart', () => {
    word = new Promise((resolve) => {
      // A field that is taken away hears of no end.
      for (const end of ['compositionend', 'blur']) field.addEventListener(end, () => resolve());
    });
  });
  document.body.append(field);
  field.focus();
  return () => {
    const held = { text: field.value, isInUse: document.activeElement === field };
    field.remove();
    return held;
  };
}

let word: Promise<void> | undefined;
/** Resolves once the word is whole that an input method composes in such a field: taken from there it would be cut in two. */
export const wordIsWhole = async (): Promise<void> => word;

/** Shorter than the time, in ms, in which somebody sees what has come and writes for it. */
const REST_MS = 400;

/** After what had the keyboard has gone: the keys that still come were meant for it, and only then comes the next. */
export function dropKeys(label: string, next: () => void): void {
  const release = holdKeys(label);
  const end = () => {
    removeEventListener('keydown', wait, true);
    if (release().isInUse) next();
  };
  let rest = setTimeout(end, REST_MS);
  function wait(): void {
    clearTimeout(rest);
    rest = setTimeout(end, REST_MS);
  }
  addEventListener('keydown', wait, true);
}

/** Of the field that holds them: these keys are for a dialog, which need not wait until they pause. */
export const FOR_DIALOG = '.early-keys[aria-label="Dialog"]';
let endAhead: (() => string) | undefined;

/**
 * For a dialog that only the host opens, and whose answer this is: what one types for it meanwhile goes there, in place of
 * into the text.
 */
export async function typeAhead<T>(answer: Promise<T>): Promise<T> {
  const before = document.activeElement as HTMLElement;
  const release = holdKeys('Dialog');
  let line: string | undefined;
  const end = () => {
    if (line !== undefined) return '';
    const { text, isInUse } = release();
    line = /^.*\n?/.exec(text)![0];
    if (isInUse) before.focus();
    // What follows its answer is for the text that waits behind it.
    if (before.matches('.early-keys')) (before as HTMLTextAreaElement).value += text.slice(line.length);
    return line;
  };
  endAhead = end;
  return answer.finally(end);
}

/** To be called by such a dialog when it opens: one line, ended by Enter or not. */
export const typedAhead = (): string => endAhead?.() ?? '';

/** What a key opens or changes is there by then, and no real key comes in between. */
export async function everySoon(): Promise<void> {
  for (let step = 0; step < 20; step++) await Promise.resolve();
}

export interface HeldKeys {
  readonly text: string;
  /** The person is still there, not somewhere else on the page. */
  readonly isInUse: boolean;
}
