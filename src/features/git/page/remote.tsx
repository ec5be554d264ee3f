/** The way to other copies of the repository: where they are, and fetch, pull and push. */
import { computed, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { textOf } from '../../../json.ts';
import type { Tone } from '../../../ui/controls.tsx';
import { showReason, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';
import type { GitRemote } from '../channels.ts';
import { act, isDoneHere, problem } from './act.ts';
import { changeCount, repository } from './state.ts';
import { State } from './state-line.tsx';

const PREFERRED = 'kuv_ide_git_active_remote_';
/** The one that was chosen in this folder: "public" is another place in each project. */
const preferred = signal('');

function preferRemote(name: string): void {
  preferred.value = name;
  writeForFolder(PREFERRED, name);
  typed.value = {};
}

const remotes = computed(() => repository.value?.remotes ?? []);
const active = computed(() => {
  const { upstream = '', branch = '' } = repository.value ?? {};
  // A branch that was begun on another one, as from the project that one has forked, is not to go there.
  const followed = upstream.endsWith(`/${branch}`) ? upstream.slice(0, -branch.length - 1) : '';
  const names = [preferred.value, followed, 'origin'];
  return (
    names.flatMap((wanted) => remotes.value.find(({ name }) => name === wanted) ?? [])[0] ?? remotes.value[0]
  );
});

/** What the person has typed over the active remote's name and address. */
const typed = signal<Partial<GitRemote>>({});
const remoteName = computed(() => typed.value.name ?? active.value?.name ?? 'origin');
const remoteUrl = computed(() => typed.value.url ?? active.value?.url ?? '');

folder.subscribe(() => {
  preferred.value = textOf(readForFolder(PREFERRED));
  typed.value = {};
});

/** The one that fetch, pull, push and pull requests use. */
export const selectedRemote = (): string => active.peek()?.name ?? remoteName.peek().trim();

async function setRemote(): Promise<void> {
  const name = remoteName.peek().trim() || selectedRemote();
  const url = remoteUrl.peek().trim();
  if (!url) return showStatus('Paste a GitHub or Bitbucket repo URL first');
  const answer = await act(
    {
      doing: `Saving remote ${name}…`,
      done: (answer) => `${answer.updated ? 'Updated' : 'Added'} ${name} → ${answer.url}`,
      failed: 'Set remote failed',
    },
    () => desktopIDE.gitSetRemote({ name, url }),
  );
  if (answer?.ok) preferRemote(name);
}

function choose(name: string): void {
  if (!name) return;
  preferRemote(name);
  showStatus(`Active remote: ${name}`);
}

async function fetchRemote(): Promise<void> {
  const remote = selectedRemote();
  await act(
    {
      only: 'server',
      doing: `Fetching from ${remote}…`,
      done: `Fetch complete (${remote})`,
      failed: 'Fetch failed',
    },
    () => desktopIDE.gitFetch({ remote }),
  );
}

async function pull(): Promise<void> {
  const remote = selectedRemote();
  await act(
    {
      doing: `Pulling from ${remote}…`,
      done: `Pull complete (${remote})`,
      failed: 'Pull failed',
      conflict: 'Pull has conflicts — resolve them, then Continue',
    },
    (sure) => desktopIDE.gitPull({ remote, sure }),
  );
}

const isNothing = (output: string) => /^Everything up-to-date$/m.test(output);

async function push(): Promise<void> {
  const remote = selectedRemote();
  // Commits that are meant for a new address would go to the one before it.
  if (remoteUrl.peek().trim() !== (active.peek()?.url ?? '')) {
    return showReason('Not pushed: press “Set Remote” first, the new address does not count yet');
  }
  // Until it is its turn, or somebody has signed in, another one may be checked out, or have more commits.
  const { branch = '' } = repository.peek() ?? {};
  const tip = isDoneHere()
    .then(() => desktopIDE.getGitBranches())
    .then(({ branches }) => branches?.find(({ name }) => name === branch)?.tip)
    .catch(() => undefined);
  await act(
    {
      only: 'server',
      doing: `Pushing to ${remote}…`,
      done: ({ branch, output }) =>
        isNothing(output) ? `${remote} has all of ${branch} already` : `Pushed ${branch} to ${remote}`,
      failed: 'Push failed',
    },
    async () => {
      const answer = await desktopIDE.gitPush({ remote, branch, tip: await tip, setUpstream: true });
      // Who presses that means them, and looks elsewhere by now.
      return answer.ok && isNothing(answer.output) && changeCount.peek()
        ? { ok: false, message: 'Nothing pushed: your changes are not committed yet' }
        : answer;
    },
  );
}

function syncTone(summary: string): Tone {
  if (/conflict|in progress/i.test(summary)) return 'danger';
  if (/behind|ahead|unavailable/i.test(summary)) return 'warn';
  return /in sync/i.test(summary) ? 'ok' : 'muted';
}

// Who has pushed in a terminal since has dealt with what was refused here.
computed(() => syncTone(repository.value?.sync ?? '')).subscribe((tone) => {
  if (tone === 'ok') problem.value = undefined;
});

/** How the branch stands to the one that it follows, and the way there and back. */
export function Sync() {
  const { sync, upstream } = repository.value!;
  const hasNone = !remotes.value.length;
  // It may have been chosen long ago.
  const { name = '' } = active.value ?? {};
  const isOther = name && upstream && !upstream.startsWith(`${name}/`);
  return (
    <>
      <State tone={isOther ? 'warn' : syncTone(sync)}>{isOther ? `Push to ${name} · ${sync}` : sync}</State>
      <div class="beside equal">
        <button type="button" id="gitFetchBtn" disabled={hasNone} onClick={fetchRemote}>
          Fetch
        </button>
        <button type="button" id="gitPullBtn" disabled={hasNone} onClick={pull}>
          Pull
        </button>
        <button type="button" id="gitPushBtn" disabled={hasNone} onClick={push}>
          Push
        </button>
      </div>
    </>
  );
}

export function Remote() {
  const name = active.value?.name;
  const hasNone = !remotes.value.length;
  return (
    <form class="fields" onSubmit={() => void setRemote()}>
      <select
        id="gitRemoteSelect"
        aria-label="Remote"
        data-tip="Active remote for Fetch / Pull / Push"
        value={name ?? ''}
        disabled={hasNone}
        onChange={({ currentTarget }) => choose(currentTarget.value)}
      >
        {hasNone && <option value="">No remotes — set one below</option>}
        {remotes.value.map(({ name, url }) => (
          <option key={name} value={name}>
            {[name, url].filter(Boolean).join('  ·  ')}
          </option>
        ))}
      </select>
      <input
        id="gitRemoteUrlInput"
        aria-label="Remote URL"
        placeholder="https://github.com/you/project.git"
        value={remoteUrl.value}
        onInput={({ currentTarget }) => (typed.value = { ...typed.value, url: currentTarget.value })}
      />
      <div class="beside">
        <input
          id="gitRemoteNameInput"
          class="wide"
          aria-label="Remote name"
          placeholder="remote name (origin)"
          value={remoteName.value}
          onInput={({ currentTarget }) => (typed.value = { ...typed.value, name: currentTarget.value })}
        />
        <button type="submit" id="gitSetRemoteBtn" data-tip="Add or update the named remote">
          Set Remote
        </button>
      </div>
    </form>
  );
}
