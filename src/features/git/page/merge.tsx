/** Merges another branch into this one, and settles what git could not. */
import { computed, effect, signal } from '@preact/signals';
import { GitPullRequest } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { readFromDisk } from '../../editor/page/documents.ts';
import { openPicked, revealLine } from '../../editor/page/go-to.ts';
import { report, showStatus } from '../../status/page/status.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { adoptFolder, folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { GitChangedFile, ResolveStrategy, Underway } from '../channels.ts';
import { isConflict, nameOf } from '../status.ts';
import { act } from './act.ts';
import { commit, commitMessage, saveStaged, saveTyped } from './actions.ts';
import { changedFiles, repository } from './state.ts';
import { State } from './state-line.tsx';

const others = computed(() => repository.value?.branches.filter(({ current }) => !current) ?? []);
const chosen = signal('');
folder.subscribe(() => void (chosen.value = ''));
/** The branch to merge, or to open a pull request against; empty while none of these is chosen. */
export const mergeSource = computed(() => others.value.find(({ name }) => name === chosen.value)?.name ?? '');

async function merge(): Promise<void> {
  const branch = mergeSource.peek();
  if (!branch) return showStatus('Pick a branch to merge into the current branch');
  await act(
    {
      doing: `Merging ${branch}…`,
      // Who has not pulled there waits for what others have done.
      done: ({ output }) =>
        /^Already up to date/m.test(output) ? `${branch} has nothing new` : `Merged ${branch}`,
      failed: 'Merge failed',
      conflict: `Merge conflicts with ${branch} — resolve them, then Continue`,
    },
    () => desktopIDE.gitMergeBranch({ branch }),
  );
}

/** What stood in the field for the message as the merge began: that is for another commit. */
let writtenBefore = '';
effect(() => {
  const now = repository.value;
  if (now && now.merge.underway !== 'merge') writtenBefore = commitMessage.value;
});

async function continueMerge(what: Underway): Promise<void> {
  const message = commitMessage.peek();
  if (what === 'merge' && message.trim() && message !== writtenBefore) return commit();
  if (!(await saveStaged())) return;
  await act(
    {
      doing: `Continuing ${what}…`,
      done: `${nameOf(what)} completed`,
      failed: `Continue ${what} failed`,
    },
    () => desktopIDE.gitMergeContinue(),
  );
}

async function abortMerge(what: Underway): Promise<void> {
  await act(
    { doing: `Aborting ${what}…`, done: `${nameOf(what)} aborted`, failed: `Abort ${what} failed` },
    (sure) => desktopIDE.gitMergeAbort({ sure }),
  );
}

async function resolve(file: GitChangedFile, strategy: ResolveStrategy): Promise<void> {
  const { filePath } = file;
  // Once it is in the file, undo brings it back also after a side has been taken.
  if (!(await saveTyped([file]))) return;
  await act(
    {
      // Behind a slow push it would replace what somebody has written there by then.
      only: 'files',
      doing: `Resolving ${filePath}…`,
      done: ({ message }) => message ?? '',
      failed: strategy === 'mark-resolved' ? 'Mark failed' : 'Resolve failed',
    },
    (sure) => desktopIDE.gitResolveConflict({ filePath, strategy, sure }),
  );
}

/** Files can be edited in the open folder only, and that may be a part of the repository. */
async function openWhole(root: string, path: string): Promise<boolean> {
  const isWanted = await confirm({
    title: 'Open the whole repository?',
    message: `${path} lies outside the open folder. To edit it, open ${root}.`,
    confirmLabel: 'Open',
  });
  if (!isWanted) return false;
  const answer = await desktopIDE.openWorkspace({ folderPath: root });
  if (!report(answer, { failed: 'Unable to open workspace' })) return false;
  await adoptFolder(root);
  return true;
}

/** Shows the first place in conflict. What has been typed there is saved, which brings git's marks into it. */
async function openConflict(file: GitChangedFile): Promise<void> {
  const { filePath: path } = file;
  const root = repository.peek()!.root!;
  const place = joinWorkspacePath(root, path);
  if (!isWithin(folder.peek(), place) && !(await openWhole(root, path))) return;
  if (!(await saveTyped([file]))) return;
  // An open tab may not have heard yet that git has written its marks there.
  const now = await readFromDisk(place);
  const text = 'text' in now ? now.text : '';
  // One of its last marks may have been overlooked.
  const [before = '', ...rest] = text.split(/^<{7,} /m.test(text) ? /^<{7,} /m : /^(?:>{7,} |={7}\s*$)/m);
  const line = before.split('\n').length;
  const isOpen = await (rest.length ? revealLine(place, line) : openPicked(place));
  // Of UTF-16 texts for example, which it takes for no text.
  const how = rest.length ? '' : ' — without marks, as git may have left one side as it is';
  showStatus(
    isOpen ? `Opened conflict file: ${path}${how}` : `Unable to open ${path}`,
    how ? 8_000 : undefined,
  );
}

/** Brings another branch into this one. */
export function Merge() {
  const { merge: now } = repository.value!;
  return (
    <div class="beside">
      <select
        id="gitMergeBranchSelect"
        class="wide"
        aria-label="Branch to merge into current"
        data-tip="Branch to merge into current"
        value={mergeSource.value}
        disabled={!others.value.length}
        onChange={({ currentTarget }) => (chosen.value = currentTarget.value)}
      >
        <option value="">{others.value.length ? 'Pick a branch' : 'No other local branches'}</option>
        {others.value.map(({ name }) => (
          <option key={name}>{name}</option>
        ))}
      </select>
      <button type="button" id="gitMergeBtn" disabled={now.mergeInProgress} onClick={merge}>
        Merge
      </button>
    </div>
  );
}

/** What git leaves to the person, while there is something. */
export function Waiting() {
  const { underway, areSidesTurned = false, canContinue, summary } = repository.value!.merge;
  const conflicts = changedFiles.value.filter(isConflict);
  if (!underway && !conflicts.length) return null;
  return (
    <section class="git-waiting" aria-label="Merge & conflicts">
      {underway && (
        <>
          <State tone={conflicts.length ? 'danger' : 'warn'}>{summary ?? ''}</State>
          <div class="beside equal">
            <button
              type="button"
              id="gitMergeContinueBtn"
              class={canContinue ? 'primary' : ''}
              data-tip={`Finish ${underway} after conflicts are resolved`}
              onClick={() => continueMerge(underway)}
            >
              Continue
            </button>
            <button
              type="button"
              id="gitMergeAbortBtn"
              data-tip={`Abort ${underway} and restore pre-${underway} state`}
              onClick={() => abortMerge(underway)}
            >
              Abort
            </button>
          </div>
        </>
      )}
      {conflicts.length > 0 && <Conflicts files={conflicts} areTurned={areSidesTurned} />}
    </section>
  );
}

/** More of them than a person settles one by one. */
const MOST_SHOWN = 80;

const WAYS = [
  ['ours', 'Ours', 'Keep current branch version'],
  ['theirs', 'Theirs', 'Take incoming branch version'],
  ['mark-resolved', 'Mark', 'Mark as resolved after manual edit'],
] as const;

const PLAIN_WAYS = [
  ['ours', 'Mine', 'Keep your own version'],
  ['theirs', 'Theirs', 'Take the version of the others'],
  WAYS[2],
] as const;

interface ConflictsProps {
  readonly files: readonly GitChangedFile[];
  /** Git means the others' by "ours". */
  readonly areTurned: boolean;
}

function Conflicts({ files, areTurned }: ConflictsProps) {
  const ways = areTurned ? PLAIN_WAYS : WAYS;
  // Git leaves the other side's text there, and nobody has said yet whether it stays.
  const deletedBy = ({ status }: GitChangedFile) =>
    /^(?:DU|UD)$/.test(status) &&
    ((status === 'DU') === areTurned ? 'deleted by the others' : 'deleted here');
  return (
    <ul class="git-conflicts" aria-label="Conflict files">
      {files.slice(0, MOST_SHOWN).map((file) => (
        <li key={file.filePath} aria-label={file.filePath}>
          <GitPullRequest size={14} class="git-conflict" aria-label="Conflict" />
          <button
            type="button"
            class="git-path-place"
            tabIndex={-1}
            data-tip={file.filePath}
            onClick={() => openConflict(file)}
          >
            {file.filePath}
          </button>
          {deletedBy(file) && <small>{deletedBy(file)}</small>}
          <span class="git-actions">
            <button type="button" onClick={() => openConflict(file)}>
              Open
            </button>
            {ways.map(([strategy, label, tip]) => (
              <button key={strategy} type="button" data-tip={tip} onClick={() => resolve(file, strategy)}>
                {label}
              </button>
            ))}
          </span>
        </li>
      ))}
      {files.length > MOST_SHOWN && <li>… and {files.length - MOST_SHOWN} more</li>}
    </ul>
  );
}
