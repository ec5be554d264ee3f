/*
 * Lets a person store or clear their own Gemini API key and tells which key is in use. Saving and
 * clearing both wait for a problem text, which is empty on success, and hand it to one finishing
 * step that reports the outcome. The input is uncontrolled: its text is read through a ref on
 * submit and put into no signal or state here.
 */
import { useRef } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { Fold } from '../../../ui/controls.tsx';
import { say } from '../../inspection/page/inspection.ts';
import { clearUserApiKey, keySource, saveUserApiKey } from '../../inspection/page/own-key.ts';

/** The person's own key. What is typed stands in the field alone, and not even there once it is stored. */
export function OwnKey() {
  const field = useRef<HTMLInputElement>(null);
  const { text, isOwn } = keySource.value;
  // On success the field is emptied, after clearing as well as after saving. On failure the typed
  // key stays for another try.
  const finish = (problem: string, done: string) => {
    if (!problem) field.current!.value = '';
    say(problem || done);
  };
  // The "|| undefined" leaves the attribute out; Preact would write a plain false on a data-
  // attribute as the text "false", and a selector for the bare attribute would match it.
  const state = (
    <span class="inspection-key-source" id="roboticsErKeySource" data-own={isOwn || undefined}>
      {text}
    </span>
  );
  return (
    <Fold title="Your Gemini API key (optional)" open={false} state={state}>
      <form
        class="beside"
        onSubmit={async () => {
          finish(await saveUserApiKey(field.current!.value), 'Gemini API key saved in OS secure storage');
        }}
      >
        <p class="aside">
          Students and companies can paste a free key from{' '}
          <button
            type="button"
            class="inspection-link"
            id="roboticsErApiKeyHelpBtn"
            onClick={async () => {
              // A kind is handed over instead of an address.
              const answer = await desktopIDE.openExternalUrl({ kind: 'gemini-key' });
              if (!answer.ok) say(answer.message);
            }}
          >
            Google AI Studio
          </button>
          . It is stored in OS secure storage and never shown again. Required for Live ER 2 Watch, recommended
          for classic Watch.
        </p>
        <input
          ref={field}
          class="wide"
          id="roboticsErApiKeyInput"
          type="password"
          aria-label="Gemini API key"
          placeholder="Paste your Gemini API key"
          autocomplete="off"
          spellcheck={false}
        />
        <button type="submit">Save key</button>
        <button
          type="button"
          onClick={async () =>
            finish(await clearUserApiKey(), 'Your Gemini API key was cleared — using platform key')
          }
        >
          Clear
        </button>
      </form>
    </Fold>
  );
}
