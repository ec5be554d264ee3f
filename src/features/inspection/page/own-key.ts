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
  const answer = await desktopIDE.secureCredentialState();
  isStored.value = answer.ok && answer.keys[NAME] === true;
  canStore.value = !answer.ok || answer.secureStorageAvailable;
  lastSource.value = '';
}

/** Gives what went wrong, or an empty text when the key is stored. */
export async function saveUserApiKey(typed: string): Promise<string> {
  const value = typed.trim();
  if (!value) return 'Paste a Gemini API key first.';
  return value.length < 20 ? 'That key looks too short.' : keep(value);
}

/** Gives what went wrong, or an empty text when no key is stored any more. */
export const clearUserApiKey = (): Promise<string> => keep('');

async function keep(value: string): Promise<string> {
  // What is stored can be removed where the keychain has gone, too.
  const answer = await (value
    ? desktopIDE.secureCredentialSet({ key: NAME, value })
    : desktopIDE.secureCredentialClear({ key: NAME }));
  if (!answer.ok) return answer.message || 'Could not save API key.';
  isStored.value = value !== '';
  lastSource.value = '';
  return '';
}
