/** The person's own key for the models. The page hands it over once and from then on only knows whether there is one. */
import { computed, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';

const NAME = 'robotics.er.gemini_api_key';

const UNAVAILABLE = 'OS secure storage unavailable — platform key only';

const isStored = signal(false);
const canStore = signal(true);
/** Whose key the last answer was paid with: "user" or "platform"; empty before there was one. */
const lastSource = signal('');

/** Which key is used, in words. */
export const keySource = computed(() => {
  if (!canStore.value) return { isOwn: false, text: UNAVAILABLE };
  if (lastSource.value === 'user' || (isStored.value && !lastSource.value)) {
    return { isOwn: true, text: 'Using your Gemini key (OS secure storage)' };
  }
  return isStored.value
    ? { isOwn: true, text: 'Your key is saved — will be used on Analyze / Watch' }
    : { isOwn: false, text: 'Using platform key' };
});

export const showKeySource = (source: string): void => void (lastSource.value = source.toLowerCase());

export async function refreshKeyState(): Promise<void> {
  const answer = await desktopIDE.secureCredentialState().catch(() => undefined);
  isStored.value = answer?.ok === true && answer.keys[NAME] === true;
  canStore.value = answer?.ok !== true || answer.secureStorageAvailable;
  lastSource.value = '';
}

/** Gives what went wrong, or an empty text when the key is stored. */
export async function saveUserApiKey(typed: string): Promise<string> {
  const value = typed.trim();
  if (!value) return 'Paste a Gemini API key first.';
  if (value.length < 20) return 'That key looks too short.';
  const answer = await desktopIDE.secureCredentialSet({ key: NAME, value }).catch(() => undefined);
  if (!answer?.ok) return answer?.message || 'Could not save API key.';
  isStored.value = true;
  lastSource.value = '';
  return '';
}

/** Gives what went wrong, or an empty text when no key is stored any more. */
export async function clearUserApiKey(): Promise<string> {
  const answer = await desktopIDE.secureCredentialClear({ key: NAME }).catch(() => undefined);
  if (!answer?.ok) return answer?.message || 'Could not clear API key.';
  isStored.value = false;
  lastSource.value = '';
  return '';
}
