/** The General panel's own cards: updates, a test of the error reports, preferences, remembered answers. */
import { useSignal } from '@preact/signals';
import type { Answer } from '../../../bridge/channel.ts';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { Switch } from '../../../ui/controls.tsx';
import { clearRememberedChoices } from '../../dialogs/page/remembered.tsx';
import type { PanelId } from '../../preferences/panels.ts';
import type { ReportTest, ReportTestResult } from '../../telemetry/channels.ts';
import { findCommand } from '../../workbench/page/commands.ts';
import { Card, Row } from './card.tsx';
import { draft, editDraft, runImportVsCodeSettingsFlow } from './edit.ts';
import { showInSettings } from './message.ts';
import { filledPanels, setSettingsPanel } from './navigation.ts';

export function UpdatesCard() {
  // Without the command that checks for updates there is no use in choosing a channel, so the
  // whole card is left out.
  if (!findCommand('check-updates')) return null;
  return (
    <Card title="Updates">
      <Row label="Update channel" id="settingsUpdateChannel">
        <select
          id="settingsUpdateChannel"
          value={draft.value.updateChannel}
          onChange={(event) =>
            editDraft({ updateChannel: event.currentTarget.value === 'beta' ? 'beta' : 'stable' })
          }
        >
          <option value="stable">Stable</option>
          <option value="beta">Beta</option>
        </select>
      </Row>
    </Card>
  );
}

/**
 * Stands in the card until the first test is started.
 */
const NOTHING_SENT = 'No test sent yet.';

/** Sends a test event on either way that failures take. */
export function TelemetryCard() {
  // These live in the card and not in the draft: a test leaves nothing to save, and its fields
  // start afresh when the card is mounted again.
  const mode = useSignal<ReportTest['mode']>('message');
  const message = useSignal('');
  const result = useSignal(NOTHING_SENT);
  // The name of the test started last, empty once a test has ended. The button of that name is
  // disabled and reads "Sending..." meanwhile.
  const sending = useSignal('');

  // Both buttons share this; `send` is the bridge call that makes the difference. The outcome is
  // told twice: briefly in the dialog's message, and in full in the card, where it stays until the
  // next test.
  async function test(
    name: 'Desktop' | 'Backend',
    send: (test: ReportTest) => Promise<Answer<ReportTestResult>>,
  ) {
    sending.value = name;
    result.value = `Sending ${name.toLowerCase()} Sentry test...`;
    try {
      // Takes the fields as they are at the click, so typing on does not change a test that is
      // under way. A message of mere spaces goes out as empty text.
      const answer = await send({ mode: mode.peek(), message: message.peek().trim() });
      if (answer.ok) {
        const id = answer.eventId;
        // The id may be missing, and then a full stop ends the sentence. Otherwise its first 12
        // characters do: "0123456789abcdef" is shown as "(0123456789ab...)".
        showInSettings(`${name} Sentry event sent${id ? ` (${id.slice(0, 12)}...)` : '.'}`);
        // The whole id, for looking the event up; a missing mode reads as "message".
        result.value = `${name} test sent (${answer.mode || 'message'})${id ? ` - Event ID: ${id}` : ''}`;
      } else {
        // The call went through but was answered with a refusal, which may bring its own reason.
        showInSettings(answer.message || `${name} Sentry test failed.`);
        result.value = `${name} test failed: ${answer.message || 'Unknown error'}`;
      }
    } catch {
      // Here the call itself was rejected, so there is no answer to quote.
      showInSettings(`${name} Sentry test failed.`);
      result.value = `${name} test failed: could not send event.`;
    }
    // Reached after success, refusal and rejection alike, since the catch ends the error here;
    // without it the button would stay disabled.
    sending.value = '';
  }

  // `mode`, `message` and `result` are handed over as signals, so that their elements update
  // without drawing the card again. `sending.value` is read instead, because the buttons' text and
  // state depend on comparing it.
  return (
    <Card title="Telemetry" about="Check that error reports arrive.">
      <div class="settings-fields">
        <select
          aria-label="Test mode"
          value={mode}
          onChange={(event) =>
            (mode.value = event.currentTarget.value === 'exception' ? 'exception' : 'message')
          }
        >
          <option value="message">Message</option>
          <option value="exception">Exception</option>
        </select>
        <input
          aria-label="Test message (optional)"
          placeholder="Test message (optional)"
          value={message}
          onInput={(event) => (message.value = event.currentTarget.value)}
        />
      </div>
      <div class="settings-buttons">
        <button
          type="button"
          id="settingsSentryDesktopTestBtn"
          disabled={sending.value === 'Desktop'}
          onClick={() => void test('Desktop', desktopIDE.testSentry)}
        >
          {sending.value === 'Desktop' ? 'Sending...' : 'Test Desktop Sentry'}
        </button>
        <button
          type="button"
          id="settingsSentryBackendTestBtn"
          disabled={sending.value === 'Backend'}
          onClick={() => void test('Backend', desktopIDE.testBackendSentry)}
        >
          {sending.value === 'Backend' ? 'Sending...' : 'Test Backend Sentry'}
        </button>
      </div>
      <output class="settings-about aside">{result}</output>
    </Card>
  );
}

/**
 * Shortcuts to other panels, in the order of their rows. A row appears only while `filledPanels`
 * has its panel, so none leads to an empty one.
 */
const OPENS: readonly (readonly [label: string, panel: PanelId])[] = [
  ['Editor settings', 'appearance'],
  ['Keyboard shortcuts', 'keyboard'],
  ['Supported languages & file icons', 'languages'],
];

export function PreferencesCard() {
  const { uiPreferences } = draft.value;
  // As editDraft replaces `uiPreferences` whole, the present ones are spread in first: {
  // syncLayoutsAcrossWindows: true } alone would drop `showAgentTitleBarInLayout`.
  const change = (changes: Partial<typeof uiPreferences>) =>
    editDraft({ uiPreferences: { ...draft.peek().uiPreferences, ...changes } });
  // A switch or the import is shown only if the command it belongs to is found. The switches
  // change the draft and wait for Save; Open changes the panel at once, and Import puts what it
  // reads in force at once, though only saving keeps it.
  return (
    <Card title="Preferences">
      {findCommand('toggle-terminal') && (
        <Switch
          label="Sync layouts across windows"
          hint="When enabled, terminal panel height preference syncs across open IDE windows on this machine via local storage."
          checked={uiPreferences.syncLayoutsAcrossWindows}
          onChange={(syncLayoutsAcrossWindows) => change({ syncLayoutsAcrossWindows })}
        />
      )}
      {findCommand('new-chat') && (
        <Switch
          label="Title bar in Agent layout"
          hint="When on, shows the multi-chat tabs strip beside the toolbar. Closing and toolbar actions stay available when off."
          checked={uiPreferences.showAgentTitleBarInLayout}
          onChange={(showAgentTitleBarInLayout) => change({ showAgentTitleBarInLayout })}
        />
      )}
      {OPENS.filter(([, panel]) => filledPanels.value.includes(panel)).map(([label, panel]) => (
        <Row key={panel} label={label}>
          <button
            type="button"
            class="button js-settings-open-panel"
            data-open-panel={panel}
            aria-label={`Open ${label}`}
            onClick={() => setSettingsPanel(panel)}
          >
            Open
          </button>
        </Row>
      ))}
      {findCommand('import-vs-code-settings') && (
        <Row label="Import settings from VS Code" hint="Font size, tab size, word wrap and theme.">
          <button
            type="button"
            id="settingsImportVsCodeBtn"
            onClick={() => void runImportVsCodeSettingsFlow()}
          >
            Import
          </button>
        </Row>
      )}
    </Card>
  );
}

/**
 * Acts at the click, without the draft or Save: clearRememberedChoices returns the text that is
 * then shown as the dialog's message.
 */
export function RememberedCard() {
  return (
    <Card title="“Don’t ask again” dialogs">
      <Row label="Remembered choices" hint="Show suppressed confirmation prompts once more.">
        <button
          type="button"
          id="settingsResetDialogsBtn"
          onClick={() => showInSettings(clearRememberedChoices())}
        >
          Show
        </button>
      </Row>
    </Card>
  );
}
