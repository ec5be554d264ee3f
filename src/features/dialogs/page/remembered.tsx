/** Yes-or-no questions whose answer can be remembered, so that the same question is not asked again. */
import { readText, writeText } from '../../../ui/storage.ts';
import { Answers, Message, openDialog } from './dialogs.tsx';

const DIALOG_SUPPRESS_PREFIX = 'kuv_ide_dialog_suppress_';
/** Keys of an earlier form, forgotten with the others. */
const EARLIER_PREFIX = 'kuv_ide_suppress_';

/**
 * Asks a question, or answers it from memory. `key` names the question, for example
 * `explorer_delete_confirm`; with an empty one nothing is remembered. One that comes `unasked`, while people type, no key
 * meant for the text must answer.
 */
export async function confirmWithRemember(
  title: string,
  message: string,
  key: string,
  { unasked = false } = {},
): Promise<boolean> {
  const id = key.trim();
  const stored = readSuppressedDialogChoice(id);
  if (stored !== undefined) return stored;

  // Read when the question closes, however it closes.
  let isTicked = false;
  const answer = await openDialog<boolean>(
    (close) => (
      <form method="dialog" onSubmit={() => close(true)}>
        <h2 tabIndex={-1} autofocus={unasked} class="dialog-title">
          {title.trim() || 'Confirm'}
        </h2>
        <Message>{message}</Message>
        {id && (
          <label class="dialog-remember">
            <input type="checkbox" onChange={(event) => (isTicked = event.currentTarget.checked)} />
            Remember my choice (reset via Settings → General → Don’t ask again dialogs)
          </label>
        )}
        <Answers>
          <button type="button" onClick={() => close(false)}>
            Cancel
          </button>
          <button type="submit" class="primary" autofocus={!unasked}>
            OK
          </button>
        </Answers>
      </form>
    ),
    { id: 'rememberConfirmModal' },
  );
  const isYes = answer ?? false;
  if (isTicked) persistSuppressedChoiceForDialog(id, isYes);
  return isYes;
}

/** The remembered answer to a question; undefined when there is none. */
export function readSuppressedDialogChoice(id: string): boolean | undefined {
  const stored = id ? readText(DIALOG_SUPPRESS_PREFIX + id) : null;
  return stored === 'ok' ? true : stored === 'cancel' ? false : undefined;
}

export function persistSuppressedChoiceForDialog(id: string, isYes: boolean): void {
  if (id) writeText(DIALOG_SUPPRESS_PREFIX + id, isYes ? 'ok' : 'cancel');
}

/** Forgets every remembered answer; gives back how many there were, in words. */
export function clearRememberedChoices(): string {
  const keys = Object.keys(localStorage).filter(
    (key) => key.startsWith(DIALOG_SUPPRESS_PREFIX) || key.startsWith(EARLIER_PREFIX),
  );
  for (const key of keys) localStorage.removeItem(key);
  return keys.length
    ? `Restored ${keys.length} remembered choice(s).`
    : 'No suppressed prompts were stored locally.';
}
