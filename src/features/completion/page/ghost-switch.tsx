/** Whether the agent suggests how the text goes on, and the card in the settings that says so. */
import { Switch } from '../../../ui/controls.tsx';
import { storedSwitch } from '../../../ui/storage.ts';
import { Card } from '../../settings/page/card.tsx';
import { showStatus } from '../../status/page/status.ts';

/**
 * Read before a request and again once the answer is in, so switching off meanwhile keeps that
 * answer from showing.
 */
export const geminiNextSuggestEnabled = storedSwitch('kuv.ide.geminiNextSuggest', true);

/**
 * Remembered suggestions are not cleared here, so one may show again after switching off and on.
 */
function setGeminiNextSuggestEnabled(enabled: boolean): void {
  geminiNextSuggestEnabled.value = enabled;
  showStatus(
    enabled
      ? 'Ghost suggest on — pause typing, then Tab to accept'
      : 'Ghost suggest off — local snippets/keywords still work',
  );
}

/**
 * The 0.7 s in the text repeats `PAUSE_MS` in `ghost-text.ts`; change both together.
 */
export function GhostCard() {
  return (
    <Card
      title="While typing"
      about="Snippets and keywords work offline. Ghost text asks the AI after a pause of about 0.7 s in code, and anywhere when you press Ctrl+Alt+."
    >
      <Switch
        id="geminiNextSuggestCheckbox"
        label="Ghost suggest"
        hint="Tab accepts the grey inline text."
        checked={geminiNextSuggestEnabled.value}
        onChange={setGeminiNextSuggestEnabled}
      />
    </Card>
  );
}
