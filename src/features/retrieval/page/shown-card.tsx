/** Whether the agent gets more of the open folder than its code. */
import { useSignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { Switch } from '../../../ui/controls.tsx';
import { sendAllTexts } from '../../context/page/all-texts.ts';
import { Card } from '../../settings/page/card.tsx';
import { folder } from '../../workspace/page/folder.ts';
import { basename } from '../../workspace/paths.ts';

export function ShownCard() {
  const isOn = useSignal(false);
  const open = folder.value;
  // Asks again when another folder opens, since the answer belongs to the open one. Until it
  // comes, the switch shows its earlier state.
  useEffect(() => {
    void desktopIDE.sendAllTexts({}).then((answer) => {
      isOn.value = answer.isOn ?? false;
    });
  }, [open]);
  // Stands after the hooks, because they have to run in the same order at each render, with a
  // folder or without.
  if (!open) return null;
  return (
    <Card
      title={`What goes along with prompts in ${basename(open)}`}
      about="Code, and each file that you have in front of you or name. No secrets."
    >
      <Switch
        id="sendAllTextsCheckbox"
        label="Notes, lists and settings, too"
        checked={isOn.value}
        onChange={(isWanted) => {
          // The switch moves at once; nothing here waits for the host to answer.
          isOn.value = isWanted;
          void sendAllTexts(isWanted);
        }}
      />
    </Card>
  );
}
