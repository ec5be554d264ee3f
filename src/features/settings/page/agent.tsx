/** What the agent may do unasked. These switches act at once; saving keeps them. */
import { Switch } from '../../../ui/controls.tsx';
import { changeSettings, settings } from '../../preferences/page/settings.ts';
import { Card } from './card.tsx';

/**
 * Shows the settings in force, not the draft, because changeSettings acts at once. The draft has
 * no fields for these two: saveDraft takes them from the settings when it stores the rest.
 */
export function AgentPane() {
  const { aiAutoApplyActions, aiAutoApplyInferredEdits } = settings.value;
  return (
    <Card title="File changes" about="These take effect at once; Save keeps them for the next start.">
      <Switch
        id="aiAutoApplyActionsCheckbox"
        label="Auto-apply AI file changes in Agent mode"
        checked={aiAutoApplyActions}
        onChange={(isOn) => changeSettings({ aiAutoApplyActions: isOn })}
      />
      <Switch
        id="aiAutoApplyInferredEditsCheckbox"
        label="Apply simple edits also when the agent only describes them"
        checked={aiAutoApplyInferredEdits}
        onChange={(isOn) => changeSettings({ aiAutoApplyInferredEdits: isOn })}
      />
    </Card>
  );
}

export function ModelsPane() {
  // Nothing can be set here, so the card only tells where to look; the null child is there because
  // CardProps requires children.
  return (
    <Card title="Choosing a model" about="The model is chosen beside the prompt, in the AI column.">
      {null}
    </Card>
  );
}
