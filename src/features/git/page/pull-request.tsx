/** Tokens for the hosting services, and pull requests of the branch that has been pushed there. */
import { signal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { recordOf, textOf } from '../../../json.ts';
import type { Tone } from '../../../ui/controls.tsx';
import { askFor, report, showFailure, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';
import { type GitProvider, PROVIDERS } from '../remote-url.ts';
import { act } from './act.ts';
import { mergeSource } from './merge.tsx';
import { selectedRemote } from './remote.tsx';
import { repository } from './state.ts';
import { State } from './state-line.tsx';

/**
 * Words and tone are replaced together, in one assignment, so that a line does not show in the
 * colour of the one before.
 */
interface Told {
  readonly text: string;
  readonly tone: Tone;
}

const provider = signal<GitProvider>('github');
const user = signal('');
const token = signal('');
const tokenState = signal<Told>({ text: 'No tokens saved', tone: 'muted' });

/**
 * Asks the host each time instead of concluding from what was just pressed, so the line also holds
 * after a save that failed. With a token for GitHub alone it reads "GitHub: saved · Bitbucket:
 * none", and one saved token is enough for the tone "ok".
 */
async function refreshGitTokenStatus(): Promise<void> {
  const answer = await desktopIDE.gitTokenState();
  const word = (isSaved: boolean | undefined) => (isSaved ? 'saved' : 'none');
  if (!answer.ok) tokenState.value = { text: answer.message, tone: 'warn' };
  else if (!answer.secureStorageAvailable) {
    tokenState.value = { text: 'OS secure storage unavailable — tokens cannot be saved', tone: 'warn' };
  } else {
    tokenState.value = {
      text: `GitHub: ${word(answer.github)} · Bitbucket: ${word(answer.bitbucket)}`,
      tone: answer.github || answer.bitbucket ? 'ok' : 'muted',
    };
  }
}

async function saveToken(): Promise<void> {
  const secret = token.peek().trim();
  if (!secret) return askFor('Paste a token first', '#gitTokenInput');
  showStatus('Saving token securely…', 0);
  // Read once, before the wait: who picks another service meanwhile is still told the name of the
  // one that the token went to.
  const of = provider.peek();
  const answer = await desktopIDE.gitTokenSet({ provider: of, token: secret, username: user.peek().trim() });
  // The field is emptied only after a success, so a refused token can be sent again without
  // pasting it anew.
  if (report(answer, { done: `${PROVIDERS[of].name} token saved`, failed: 'Save token failed' }))
    token.value = '';
  await refreshGitTokenStatus();
}

/**
 * Names the selected service alone to the host, and leaves whatever stands in the token field.
 */
async function clearToken(): Promise<void> {
  const of = provider.peek();
  const answer = await desktopIDE.gitTokenClear({ provider: of });
  report(answer, { done: `${PROVIDERS[of].name} token cleared`, failed: 'Clear token failed' });
  await refreshGitTokenStatus();
}

const draft = signal({ title: '', base: '', body: '' });
const NONE_YET: Told = { text: 'Push your branch, then create a PR', tone: 'muted' };
const made = signal(NONE_YET);
const link = signal('');

const DRAFT = 'kuv_ide_git_pull_request_';
/** What was written stays with the folder: another customer's repository is no place for it. */
folder.subscribe(() => {
  // A subscription also runs at once with the present folder, so this loads the first draft too.
  // Link and result go back to the start with it, since they tell of a pull request from the
  // folder before.
  const { title, base, body } = recordOf(readForFolder(DRAFT));
  draft.value = { title: textOf(title), base: textOf(base), body: textOf(body) };
  link.value = '';
  made.value = NONE_YET;
});
/**
 * Merges one field into the draft and stores all three at each input: write({ title: 'Fix' })
 * leaves base and body as they were. It has to be a new object, since a signal tells its readers
 * only when the value is another one.
 */
function write(part: Partial<typeof draft.value>): void {
  draft.value = { ...draft.value, ...part };
  writeForFolder(DRAFT, draft.value);
}

/**
 * A title of blanks stops here, before anything is asked of the host. The base is what was typed,
 * else the merge source, else "main": with two blanks typed and "develop" as the source, it is
 * "develop". The draft stays after a success as after a failure.
 */
async function createPullRequest(): Promise<void> {
  const { title, base, body } = draft.peek();
  if (!title.trim()) return askFor('Enter a PR title', '#gitPrTitleInput');
  // What somebody writes there until it is its turn is for the next one.
  const wanted = {
    title,
    base: base.trim() || mergeSource.peek() || 'main',
    body,
    head: repository.peek()?.branch ?? '',
    remote: selectedRemote(),
  };
  const answer = await act(
    {
      doing: 'Creating pull request…',
      done: ({ number }) => (number ? `PR #${number} created` : 'Pull request created'),
      failed: 'Create PR failed',
    },
    () => desktopIDE.gitCreatePr(wanted),
  );
  if (!answer) return;
  if (!answer.ok) {
    // The link is left alone, so after a failure "Open PR" still leads to the last one that was
    // made in this folder.
    made.value = { text: answer.message || 'Create PR failed', tone: 'danger' };
    return;
  }
  // May be empty after the trim. Then the line gives the number instead, as in "PR #7 created",
  // and "Open PR" stays disabled.
  link.value = answer.url.trim();
  made.value = {
    text: link.value ? `PR created: ${link.value}` : `PR #${answer.number} created`,
    tone: 'ok',
  };
}

/**
 * Its button is disabled while the link is empty, so there is an address by now. Only a failure is
 * told.
 */
async function openPullRequest(): Promise<void> {
  const answer = await desktopIDE.openExternalUrl({ kind: 'url', url: link.peek() });
  if (!answer.ok) showFailure(answer.message, 'Unable to open PR URL');
}

export function PullRequest() {
  // The "void" keeps the promise from the hook, which takes a returned value for its clean-up.
  useEffect(() => void refreshGitTokenStatus(), []);
  return (
    <>
      <form class="fields" onSubmit={() => void saveToken()}>
        <select
          id="gitTokenProviderSelect"
          aria-label="Hosting service"
          value={provider.value}
          onChange={({ currentTarget }) => (provider.value = currentTarget.value as GitProvider)}
        >
          <option value="github">GitHub PAT</option>
          <option value="bitbucket">Bitbucket token / app password</option>
        </select>
        {provider.value === 'bitbucket' && (
          <input
            id="gitTokenUsernameInput"
            placeholder="Bitbucket username (for app passwords)"
            aria-label="Bitbucket username"
            autocomplete="off"
            spellcheck={false}
            value={user.value}
            onInput={({ currentTarget }) => (user.value = currentTarget.value)}
          />
        )}
        <input
          id="gitTokenInput"
          type="password"
          placeholder="Paste token (OS secure storage)"
          aria-label="Token"
          autocomplete="off"
          value={token.value}
          onInput={({ currentTarget }) => (token.value = currentTarget.value)}
        />
        <div class="beside equal">
          <button type="submit" id="gitTokenSaveBtn">
            Save Token
          </button>
          <button type="button" id="gitTokenClearBtn" onClick={clearToken}>
            Clear Token
          </button>
        </div>
        <State tone={tokenState.value.tone}>{tokenState.value.text}</State>
      </form>
      <form class="fields git-next" onSubmit={() => void createPullRequest()}>
        <input
          id="gitPrTitleInput"
          placeholder="PR title"
          aria-label="PR title"
          value={draft.value.title}
          onInput={({ currentTarget }) => write({ title: currentTarget.value })}
        />
        <input
          id="gitPrBaseInput"
          placeholder={`Base branch (${mergeSource.value || 'main or master'})`}
          aria-label="Base branch"
          spellcheck={false}
          value={draft.value.base}
          onInput={({ currentTarget }) => write({ base: currentTarget.value })}
        />
        <textarea
          id="gitPrBodyInput"
          rows={3}
          placeholder="PR description (optional)"
          aria-label="PR description"
          value={draft.value.body}
          onInput={({ currentTarget }) => write({ body: currentTarget.value })}
        />
        <div class="beside equal">
          <button
            type="submit"
            id="gitCreatePrBtn"
            data-tip="Create PR on GitHub/Bitbucket for current branch"
          >
            Create PR
          </button>
          <button
            type="button"
            id="gitOpenPrBtn"
            data-tip="Open last PR URL"
            disabled={!link.value}
            onClick={openPullRequest}
          >
            Open PR
          </button>
        </div>
        <State tone={made.value.tone}>{made.value.text}</State>
      </form>
    </>
  );
}
