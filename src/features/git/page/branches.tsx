/** The branch that one works on, and the way to another. */
import { computed, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { askFor, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { act } from './act.ts';
import { repository } from './state.ts';

/**
 * Module state rather than component state, so a half-typed name survives Branches being unmounted
 * and drawn again.
 */
const typed = signal('');
// A name typed for one folder means nothing in the next, so a change of folder empties the field.
folder.subscribe(() => void (typed.value = ''));
/** From the list, which shows it until another branch is there: where git refuses to go, "Switch" tries again. */
const chosen = signal('');
// The computed in between passes on only a different branch name. A refresh of the repository that
// leaves the branch as it was keeps the choice, so a refused switch can still be repeated.
computed(() => repository.value?.branch).subscribe(() => void (chosen.value = ''));

async function createBranch(): Promise<void> {
  const name = typed.peek().trim();
  if (!name) return askFor('Enter a branch name', '#gitNewBranchInput');
  const answer = await act({ done: `Created branch ${name}`, failed: 'Create branch failed' }, () =>
    desktopIDE.gitCreateBranch({ name }),
  );
  // After a failure the typed name stays, ready to be corrected and sent again.
  if (answer?.ok) typed.value = '';
}

/**
 * Serves both the list and the "Switch" button. An empty name can come from the placeholder option
 * or from a detached HEAD with nothing typed or chosen; it ends in a hint, without a call to git.
 */
async function switchGitBranch(name: string): Promise<void> {
  if (!name) return showStatus('Select a branch in the dropdown');
  if (name === repository.peek()?.branch) return showStatus(`Already on ${name}`);
  const answer = await act(
    {
      doing: `Switching to ${name}…`,
      done: ({ hasNewHooks }) =>
        `Switched to ${name}${hasNewHooks ? '. It has other hooks: they start from the next step on' : ''}`,
      failed: 'Switch branch failed',
    },
    (sure) => desktopIDE.gitSwitchBranch({ name, sure }),
  );
  // `chosen` is left alone here: the subscription above clears it once the repository reports
  // another branch.
  if (answer?.ok) typed.value = '';
}

/**
 * Must be drawn only while a repository is there, since its value is read without a check.
 */
export function Branches() {
  const { branch, branches } = repository.value!;
  // False on a detached HEAD and on a branch without commits. The list then needs the extra option
  // with the empty value, or it would have nothing to select.
  const isKnown = branches.some(({ current }) => current);
  return (
    <>
      <select
        id="gitBranchSelect"
        aria-label="Branch"
        data-tip="Switch to another branch"
        value={chosen.value || (isKnown ? branch : '')}
        onChange={({ currentTarget }) => {
          // Set before the switch begins, because the list is controlled: a redraw while git works
          // would otherwise jump back to the old branch.
          chosen.value = currentTarget.value;
          void switchGitBranch(currentTarget.value);
        }}
        onKeyDown={({ key, ctrlKey, metaKey, altKey, currentTarget }) => {
          // In a closed list the first letter of a name would already switch.
          const isLetter = key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey;
          // Named keys such as "ArrowDown" are longer than one character and keep their usual
          // effect, as do Space and shortcuts with Ctrl, Meta or Alt.
          if (isLetter) currentTarget.showPicker();
        }}
      >
        {!isKnown && <option value="">{branch ? `* ${branch} (no commits yet)` : 'Detached HEAD'}</option>}
        {branches.map(({ name, current }) => (
          <option key={name} value={name}>
            {current ? `* ${name}` : name}
          </option>
        ))}
      </select>
      <div class="beside">
        <input
          id="gitNewBranchInput"
          class="wide"
          placeholder="new-branch-name"
          aria-label="Branch name"
          spellcheck={false}
          autocomplete="off"
          value={typed.value}
          onInput={({ currentTarget }) => (typed.value = currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            event.preventDefault();
            void createBranch();
          }}
        />
        <button type="button" id="gitCreateBranchBtn" onClick={createBranch}>
          Create
        </button>
        <button
          type="button"
          id="gitSwitchBranchBtn"
          data-tip="To the branch of this name, also one that only a remote has"
          onClick={() => switchGitBranch(typed.value.trim() || chosen.value || branch)}
        >
          Switch
        </button>
      </div>
    </>
  );
}
