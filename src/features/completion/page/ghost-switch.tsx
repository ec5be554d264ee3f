/** Whether the agent suggests how the text goes on, and the card in the settings that says so. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { Switch } from '../../../ui/controls.tsx';
import { readText, writeText } from '../../../ui/storage.ts';
import { Card } from '../../settings/page/card.tsx';
import { showStatus } from '../../status/page/status.ts';

const SWITCH_KEY = 'kuv.ide.geminiNextSuggest';

const isOn = signal((readText(SWITCH_KEY) ?? '1') === '1');
export const geminiNextSuggestEnabled: ReadonlySignal<boolean> = isOn;

function setGeminiNextSuggestEnabled(enabled: boolean): void {
  isOn.value = enabled;
  writeText(SWITCH_KEY, enabled ? '1' : '0');
  showStatus(
    enabled
      ? 'Ghost suggest on — pause typing, then Tab to accept'
      : 'Ghost suggest off — local snippets/keywords still work',
  );
}

export function GhostCard() {
  return (
    <Card
      title="While typing"
      about="Snippets and keywords work offline. Ghost text asks the AI after a pause of about 0.7 s, or on Ctrl+Alt+."
    >
      <Switch
        id="geminiNextSuggestCheckbox"
        label="Ghost suggest"
        hint="Tab accepts the grey inline text."
        checked={isOn.value}
        onChange={setGeminiNextSuggestEnabled}
      />
    </Card>
  );
}
