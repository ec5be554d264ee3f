/** The card for AI credentials: values go into the system's secure storage and never come back out. */
import './credentials.css';
import { signal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { confirmWithRemember } from '../../dialogs/page/remembered.tsx';
import { Card } from '../../settings/page/card.tsx';
import { showInSettings } from '../../settings/page/message.ts';
import type { SecretKey } from '../channels.ts';

/** With the part of its controls' ids. */
type Credential = readonly [
  key: SecretKey,
  name: string,
  label: string,
  kind: 'text' | 'password' | 'lines',
  placeholder: string,
];

/**
 * The key is what the bridge is asked with, and the second entry completes the control ids:
 * `ApiKey` gives `settingsVertexApiKey`, `settingsVertexApiKeySetBtn` and
 * `settingsVertexApiKeyClearBtn`. Fields appear in this order.
 */
const CREDENTIALS: readonly Credential[] = [
  ['gcp.vertex.project_id', 'ProjectId', 'Vertex Project ID', 'text', 'e.g. my-project-123456'],
  ['gcp.vertex.location', 'Location', 'Vertex Location', 'text', 'e.g. us-central1'],
  ['gcp.vertex.model', 'Model', 'Vertex Model', 'text', 'e.g. gemini-1.5-pro'],
  ['gcp.vertex.api_key', 'ApiKey', 'Vertex API Key', 'password', 'Paste API key'],
  [
    'gcp.vertex.service_account_json',
    'ServiceAccountJson',
    'Service Account JSON',
    'lines',
    'Paste JSON content',
  ],
];

const state = signal('');
/** Whether the system can keep a secret at all; undefined until it has said so. */
const canStore = signal<boolean | undefined>(undefined);
/** What stands in the fields: it is still there when the person comes back from another panel. */
const typed = signal<Partial<Record<SecretKey, string>>>({});
/**
 * Holds flags alone, never a value; they decide whether a field shows "Stored" and whether its
 * Clear button works.
 */
const stored = signal<Partial<Record<SecretKey, boolean>>>({});

/**
 * Runs when the card mounts and after each successful store or clear, so the flags come from the
 * system's answer and are not guessed here.
 */
async function refreshSecureCredentialStateUi(): Promise<void> {
  // Only an empty line is filled, so a later refresh leaves the last status standing until the new
  // one arrives.
  state.value ||= 'Checking secure storage...';
  const answer = await desktopIDE.secureCredentialState().catch(() => undefined);
  // A rejected call was turned into undefined and ends here too. The flags keep their last values;
  // if the very first check fails, `canStore` stays undefined and the fields are visible but
  // disabled, as only false hides them.
  if (!answer?.ok) {
    state.value = 'Secure storage status unavailable.';
    return;
  }
  stored.value = answer.keys;
  canStore.value = answer.secureStorageAvailable;
  // Keys that are listed with false do not count: two true and three false give 2.
  const count = Object.values(answer.keys).filter(Boolean).length;
  state.value = answer.secureStorageAvailable
    ? `Secure storage available. Stored credential fields: ${count}.`
    : 'Secure storage unavailable on this system. Credentials will not be stored.';
}

/**
 * What it shows lives in signals outside the component and so outlasts it, while the effect asks
 * for the state anew at each mount.
 */
export function CredentialsCard() {
  useEffect(() => void refreshSecureCredentialStateUi(), []);
  return (
    <Card title="Secure AI credentials" about={<output>{state}</output>}>
      <fieldset class="credentials" disabled={!canStore.value} hidden={canStore.value === false}>
        {CREDENTIALS.map((credential) => (
          <CredentialField key={credential[0]} credential={credential} />
        ))}
      </fieldset>
    </Card>
  );
}

function CredentialField({ credential }: { credential: Credential }) {
  const [key, name, label, kind, placeholder] = credential;
  // A new object is needed each time, since a signal does not notice a change within the old one.
  const write = (text: string) => void (typed.value = { ...typed.peek(), [key]: text });
  const store = async () => {
    // Spaces alone count as nothing, and what is sent has lost those at its ends; line breaks
    // within pasted JSON stay.
    const value = typed.peek()[key]?.trim();
    if (!value) return showInSettings(`Enter ${label} before storing.`);
    const answer = await desktopIDE.secureCredentialSet({ key, value }).catch(() => undefined);
    // With `||` an empty message falls back to the general one as well.
    if (!answer?.ok) return showInSettings(answer?.message || `Could not store ${label}.`);
    // The field is emptied only after success, so a failed attempt leaves the text there for
    // another try.
    write('');
    await refreshSecureCredentialStateUi();
    showInSettings(`${label} stored in OS secure storage.`);
  };
  const clear = async () => {
    const question = `Remove ${label} from OS secure storage?`;
    // The key is part of this id, so each credential has its own.
    const remembered = `clear_secure_credential_${key}`;
    if (!(await confirmWithRemember(`Clear ${label}`, question, remembered, { danger: true }))) return;
    const answer = await desktopIDE.secureCredentialClear({ key }).catch(() => undefined);
    if (!answer?.ok) return showInSettings(answer?.message || `Could not clear ${label}.`);
    // Only the flags are read anew; text typed but not yet stored remains in the field.
    await refreshSecureCredentialStateUi();
    showInSettings(`${label} cleared from secure storage.`);
  };
  const shared = {
    value: typed.value[key] ?? '',
    // The cast serves the textarea too, because nothing but `value` is read.
    onInput: (event: InputEvent) => write((event.target as HTMLInputElement).value),
    placeholder: stored.value[key] ? 'Stored' : placeholder,
    autocomplete: 'off',
    spellcheck: false,
  } as const;
  const id = `settingsVertex${name}`;
  return (
    <div class="credential">
      <label for={id}>{label}</label>
      {kind === 'lines' ? (
        <textarea id={id} {...shared} rows={3} />
      ) : (
        <input id={id} {...shared} type={kind as 'text'} />
      )}
      <button type="button" id={`${id}SetBtn`} aria-label={`Store ${label}`} onClick={() => void store()}>
        Store
      </button>
      <button
        type="button"
        class="quiet"
        id={`${id}ClearBtn`}
        aria-label={`Clear ${label}`}
        disabled={!stored.value[key]}
        onClick={() => void clear()}
      >
        Clear
      </button>
    </div>
  );
}
