/** Yes-or-no questions whose answer can be remembered, so that the same question is not asked again. */
import { readText, writeText } from '../../../ui/storage.ts';
import { showReason } from '../../status/page/status.ts';
import { type Confirmation, confirm } from './dialogs.tsx';

const DIALOG_SUPPRESS_PREFIX = 'kuv_ide_dialog_suppress_';
/** Keys of an earlier form, forgotten with the others. */
const EARLIER_PREFIX = 'kuv_ide_suppress_';

/**
 * Asks a question, or answers it from memory. `key` names the question, for example
 * `explorer_delete_confirm`; with an empty one nothing is remembered.
 */
export async function confirmWithRemember(
  title: string,
  message: string,
  key: string,
  options: Pick<Confirmation, 'danger' | 'unasked'> = {},
): Promise<boolean> {
  const id = key.trim();
  const stored = readSuppressedDialogChoice(id);
  // A button that does nothing any more looks broken.
  if (stored === false)
    showReason(`${title}: “Cancel” is remembered. Reset it in Settings → General → Don’t ask again dialogs.`);
  if (stored !== undefined) return stored;

  // Read when the question closes, however it closes.
  let isTicked = false;
  const isYes = await confirm(
    {
      title: title.trim() || 'Confirm',
      message,
      below: id && (
        <label class="dialog-remember">
          <input type="checkbox" onChange={(event) => (isTicked = event.currentTarget.checked)} />
          Remember my choice (reset via Settings → General → Don’t ask again dialogs)
        </label>
      ),
      ...options,
    },
    'rememberConfirmModal',
  );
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
