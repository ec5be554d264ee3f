/** Brings a repository from elsewhere: one question with all that git needs, and then how far it has come. */
import './clone.css';
import { signal } from '@preact/signals';
import type { ComponentChildren, JSX } from 'preact';
import { useState } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { Chip, Field, type Tone } from '../../../ui/controls.tsx';
import { readText, writeText } from '../../../ui/storage.ts';
import { confirm, Form, openDialog } from '../../dialogs/page/dialogs.tsx';
import { report, showStatus } from '../../status/page/status.ts';
import { addWelcomeNote } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, dirname } from '../../workspace/paths.ts';
import type { CloneRequest } from '../channels.ts';
import {
  credentialsIn,
  normalizeGitRemoteUrl,
  suggestRepoFolderName,
  withoutCredentials,
} from '../remote-url.ts';

/** Where the last clone went. */
const PARENT = 'kuv_ide_git_clone_parent';

type State = 'Running' | 'Success' | 'Failed';
const TONES: Readonly<Record<State, Tone>> = { Running: 'muted', Success: 'ok', Failed: 'danger' };

/** Undefined while there is no clone to tell of. */
const state = signal<State | undefined>();
/**
 * Replaced with a new array on each change, never altered in place: a signal tells its readers
 * only of a new value.
 */
const lines = signal<readonly string[]>([]);
const MOST_LINES = 140;

/**
 * Takes both the progress messages and the closing line of a clone, so the same rules against
 * repetition hold for both.
 */
function appendCloneProgressLine(line: string): void {
  const last = lines.peek().at(-1) ?? '';
  // Why it failed git has often said itself just now.
  if (last.replace(/https?:\/\//, '') === line) return;
  // It counts up: "Receiving objects: 40 %" takes the place of the line before it.
  const [topic] = /^[^:]*:(?=\s+\d+%)/.exec(line) ?? [];
  // For "Receiving objects: 41%" the topic is "Receiving objects:". If the last line starts with
  // the same words, it is cut off and the new one takes its place. A line without a percentage has
  // no topic and is added below.
  const before = topic && last.startsWith(topic) ? lines.peek().slice(0, -1) : lines.peek();
  // With 140 lines kept, the 141st pushes out the oldest.
  lines.value = [...before, line].slice(-MOST_LINES);
}

/**
 * Runs from the question to the offer to open the result. `state` is the lock: it turns to
 * "Running" once the form is sent, and a second call then ends with a status message.
 */
export async function cloneRepository(): Promise<void> {
  addWelcomeNote({ id: 'clone', label: 'The clone', order: 30, view: CloneProgress });
  if (state.peek() === 'Running') return showStatus('Another repository is being cloned');
  const request = await openDialog<CloneRequest>((close) => <CloneForm close={close} />);
  // Closing the form with "Cancel" gives no request, and nothing has been changed or stored by
  // then.
  if (!request) return;
  // Noted before the outcome is known and removed again on success. The password is blanked, so
  // this copy never holds what was entered in that field.
  failed = { ...request, authPassword: '' };
  // Stored before the clone starts, so the next form offers this parent folder even if the clone
  // fails.
  writeText(PARENT, request.targetParent);
  state.value = 'Running';
  lines.value = ['Starting clone...'];
  showStatus('Cloning repository...', 0);
  // Listening starts before the clone is requested, so that its first messages are not missed.
  // `finally` ends it whether the request resolves or rejects.
  const stop = desktopIDE.onCloneProgress(({ message }) => {
    appendCloneProgressLine(message);
    showStatus(`Clone: ${message}`, 0);
  });
  const answer = await desktopIDE.cloneRepo(request).finally(stop);
  const isDone = report(answer, { done: 'Repository cloned', failed: 'Clone failed' });
  const end = isDone ? 'Clone completed.' : answer.message || 'Clone failed';
  // Where git's last line already said the same, appendCloneProgressLine drops this one.
  appendCloneProgressLine(end);
  // Has to come before tellFailure: "Try again" calls cloneRepository anew, which would turn back
  // if the state were still "Running".
  state.value = isDone ? 'Success' : 'Failed';
  if (!answer.ok) return tellFailure(end);
  // Only a success gets here, and the next form then starts without the old address and user.
  failed = undefined;
  if (answer.isOpen) return;
  const isWanted = await confirm({
    title: 'Repository cloned',
    message: `${basename(answer.folderPath)} is in ${dirname(answer.folderPath)}. Open it in place of the folder that is open now?`,
    confirmLabel: 'Open',
    cancelLabel: 'Not now',
    unasked: true,
  });
  if (isWanted) {
    report(await desktopIDE.openWorkspace({ folderPath: answer.folderPath }), {
      failed: 'Unable to open workspace',
    });
  }
}

/** The welcome screen keeps what git has said; beside a folder nothing does. */
async function tellFailure(message: string): Promise<void> {
  if (!folder.peek()) return;
  const isWanted = await confirm({
    title: 'The repository was not cloned',
    message,
    confirmLabel: 'Try again',
    cancelLabel: 'Close',
    unasked: true,
  });
  // The new form fills itself from `failed`, all but the password.
  if (isWanted) await cloneRepository();
}

/** What did not work the last time: often only the password was wrong, and that alone is asked for again. */
let failed: CloneRequest | undefined;

/**
 * Keeps only what was entered; address, folder name and readiness are worked out anew on each
 * draw, so they cannot fall out of step with the fields.
 */
function CloneForm({ close }: { readonly close: (request?: CloneRequest) => void }) {
  const [pasted, setPasted] = useState(failed?.repoUrl ?? '');
  // The parent of the last clone comes first, then the one of the open folder, and otherwise the
  // field is empty.
  const [parent, setParent] = useState(readText(PARENT) || (folder.peek() && dirname(folder.peek())));
  // Undefined means that the name follows the address. A name from the failed attempt is taken
  // over only if it differs from the suggestion; otherwise it would stay fixed while the address
  // is corrected.
  const [typedName, setTypedName] = useState(
    failed && failed.destinationName !== suggestRepoFolderName(normalizeGitRemoteUrl(failed.repoUrl))
      ? failed.destinationName
      : undefined,
  );
  const [user, setUser] = useState(failed?.authUsername ?? '');
  const [password, setPassword] = useState('');

  const address = normalizeGitRemoteUrl(pasted);
  // With `??` a name that was cleared by hand stays empty, which blocks "Clone", instead of
  // springing back to the suggestion.
  const name = typedName ?? (address && suggestRepoFolderName(address));
  const isSecure = /^https:\/\//i.test(address);
  // Over https a user without a password is not enough, while both fields empty will do, as for a
  // public repository.
  const isReady = address && parent.trim() && name.trim() && !(isSecure && user && !password);

  /** What stands in the address of user and password goes to their own fields, where nobody reads it. */
  const paste = (text: string) => {
    // Runs on every change of the address field, typed or pasted. A user name without a password
    // is left in the address.
    const found = credentialsIn(normalizeGitRemoteUrl(text));
    if (found.password) {
      setUser(found.user);
      // A user name left from the failed attempt belonged to the old address, so editing that
      // address removes it, unless a password has been entered or the name was changed.
      setPassword(found.password);
    } else if (user === failed?.authUsername && !password) setUser('');
    setPasted(found.password ? withoutCredentials(text) : text);
  };
  const browse = async () => {
    const answer = await desktopIDE.pickFolderPath();
    if (answer.ok) setParent(answer.folderPath);
  };
  const take = () => {
    if (!isReady) return;
    // The text goes out as entered, less any credentials moved to their fields, and not in its
    // normalized form. User and password may linger from an https address that was replaced since;
    // they are sent only if the present one is https.
    close({
      repoUrl: pasted,
      targetParent: parent.trim(),
      destinationName: name.trim(),
      authUsername: isSecure ? user : '',
      authPassword: isSecure ? password : '',
    });
  };
  return (
    <Form
      title="Clone repository"
      onSubmit={take}
      buttons={
        <>
          <button type="button" onClick={() => close()}>
            Cancel
          </button>
          <button type="submit" class="primary" disabled={!isReady}>
            Clone
          </button>
        </>
      }
    >
      <Line
        label="Repository URL"
        hint="https://... or git@..., or a whole git clone command"
        name="url"
        placeholder="https://github.com/you/project.git"
        autofocus
        value={pasted}
        onFocus={({ currentTarget }) => currentTarget.select()}
        onText={paste}
      />
      {isSecure && (
        <div class="clone-pair">
          <Line label="Username" hint="For a private repository only" value={user} onText={setUser} />
          <Line label="Access token / App password" secret value={password} onText={setPassword} />
        </div>
      )}
      <Line label="Clone into" placeholder="/path/to/parent-folder" value={parent} onText={setParent}>
        <button type="button" onClick={browse}>
          Browse folder
        </button>
      </Line>
      <Line label="Destination folder" placeholder="project-name" value={name} onText={setTypedName} />
    </Form>
  );
}

type InputProps = Pick<JSX.IntrinsicElements['input'], 'name' | 'placeholder' | 'autofocus' | 'onFocus'>;

interface LineProps extends InputProps {
  readonly label: string;
  readonly hint?: string;
  readonly secret?: boolean;
  readonly value: string;
  readonly onText: (text: string) => void;
  /** Beside it. */
  readonly children?: ComponentChildren;
}

/**
 * `value`, `name` and the like reach the input through `props`. What is written after the spreads
 * wins over them, so a caller cannot change the type or turn on autocomplete.
 */
const Line = ({ label, hint, secret, onText, children, ...props }: LineProps) => (
  <Field label={label} hint={hint}>
    {(ids) => (
      <div class="clone-line">
        <input
          {...ids}
          {...props}
          type={(secret ? 'password' : 'text') as 'text'}
          autocomplete="off"
          spellcheck={false}
          onInput={({ currentTarget }) => onText(currentTarget.value)}
        />
        {children}
      </div>
    )}
  </Field>
);

/** On the welcome screen, from the start of a clone until it is cleared. */
function CloneProgress() {
  // "Clear" only resets the state. The lines stay in memory until the next clone replaces them.
  if (!state.value) return null;
  return (
    <section class="clone-progress" aria-label="Cloning repository">
      <header>
        <h2>Cloning repository</h2>
        <Chip tone={TONES[state.value]}>{state.value}</Chip>
        {state.value !== 'Running' && (
          <button
            type="button"
            id="cloneProgressClearBtn"
            class="quiet"
            onClick={() => (state.value = undefined)}
          >
            Clear
          </button>
        )}
      </header>
      <pre
        ref={(output) => {
          // This function is a new one on each draw, so Preact calls it every time, first with
          // null for the old one and then with the element. That keeps the newest line in view.
          if (output) output.scrollTop = output.scrollHeight;
        }}
      >
        {lines.value.join('\n')}
      </pre>
    </section>
  );
}
