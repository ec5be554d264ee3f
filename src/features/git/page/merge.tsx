/** Merges another branch into this one, and settles what git could not. */
import { computed, effect, signal } from '@preact/signals';
import { GitPullRequest } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { readFromDisk } from '../../editor/page/documents.ts';
import { openPicked, revealLine } from '../../editor/page/go-to.ts';
import { report, showReason, showStatus } from '../../status/page/status.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { adoptFolder, folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { ResolveStrategy, Underway } from '../channels.ts';
import { holdsMarks } from '../conflict-marks.ts';
import { isConflict, nameOf } from '../status.ts';
import { act, commit, commitMessage, saveTyped, untilDone } from './actions.ts';
import { changedFiles, repository } from './state.ts';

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
      done: `Merged ${branch}`,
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

/** Where a merge has waited for it, its files are settled too. */
export async function commitAll(): Promise<void> {
  if (commitMessage.peek().trim() && repository.peek()?.merge.conflicts.length) {
    if (!(await isSettled())) return;
    const { conflicts = [] } = await desktopIDE.gitMergeStatus();
    // Git's own words would lie over the list in which one does that.
    if (conflicts.length) return showReason(`Settle the conflicts first: ${listOf(conflicts)}`);
  }
  await commit();
}

async function isSettled(): Promise<boolean> {
  return (await saveTyped(changedFiles.peek().map(({ filePath }) => filePath))) && markEdited();
}

async function continueMerge(what: Underway): Promise<void> {
  if (!(await isSettled())) return;
  const message = commitMessage.peek();
  if (what === 'merge' && message.trim() && message !== writtenBefore) return commit();
  await act(
    {
      doing: `Continuing ${what}…`,
      done: `${nameOf(what)} completed`,
      failed: `Continue ${what} failed`,
    },
    async () => {
      const answer = await desktopIDE.gitMergeContinue();
      if (answer.ok || !answer.conflicts?.length) return answer;
      return { ...answer, message: `${answer.message}: ${listOf(answer.conflicts)}` };
    },
  );
}

const statusOf = (path: string): string =>
  changedFiles.peek().find(({ filePath }) => filePath === path)?.status ?? '';
/** Git leaves the other side's text there, and nobody has said yet whether it stays. */
const isDeletedOnce = (path: string): boolean => /^(?:DU|UD)$/.test(statusOf(path));

async function abortMerge(what: Underway): Promise<void> {
  if (!(await mayLoseEdits(what))) return;
  await act(
    { doing: `Aborting ${what}…`, done: `${nameOf(what)} aborted`, failed: `Abort ${what} failed` },
    desktopIDE.gitMergeAbort,
  );
}

/** A rebase also takes what has been changed beside it; the others leave that alone. */
async function mayLoseEdits(what: Underway): Promise<boolean> {
  const now = await desktopIDE.gitMergeStatus();
  if (!now.ok) return report(now, { failed: `Abort ${what} failed` });
  const edited = changedFiles.peek().filter(({ status }) => !isConflict(status) && /^.[MD]/.test(status));
  const beside = what === 'rebase' ? edited.map(({ filePath }) => filePath) : [];
  const lost = [...new Set([...now.settled, ...(await withoutMarks(now.conflicts)), ...beside])];
  if (!lost.length) return true;
  return confirm({
    title: `Abort the ${what}?`,
    message: `What has been changed in ${listOf(lost)} since it began would be lost.`,
    confirmLabel: 'Abort',
    danger: true,
  });
}

/** Those of the files in conflict in which somebody has settled all of it by hand. */
async function withoutMarks(conflicts: readonly string[]): Promise<string[]> {
  const marked = changedFiles
    .peek()
    .filter(({ status, filePath }) => /^(?:UU|AA)$/.test(status) && conflicts.includes(filePath))
    .map(({ filePath }) => filePath);
  const texts = await Promise.all(marked.map((path) => savedTextOf(placeOf(path))));
  return marked.filter((_, at) => texts[at] && !holdsMarks(texts[at]));
}

const listOf = (names: readonly string[]): string => new Intl.ListFormat('en').format(names);

async function resolve(filePath: string, strategy: ResolveStrategy): Promise<void> {
  // Once it is in the file, undo brings it back also after a side has been taken.
  if (!(await saveTyped([filePath]))) return;
  const isMeant = strategy === 'mark-resolved' ? isFreeOfMarks : mayReplace;
  if (!(await isMeant(filePath))) return;
  await settle(filePath, strategy);
}

const settle = (filePath: string, strategy: ResolveStrategy) =>
  act(
    {
      done: ({ message }) => message ?? '',
      failed: strategy === 'mark-resolved' ? 'Mark failed' : 'Resolve failed',
    },
    () => desktopIDE.gitResolveConflict({ filePath, strategy }),
  );

/** Whoever goes on means the files, too, in which they have settled a conflict by hand, or which they have deleted. */
async function markEdited(): Promise<boolean> {
  // One may have been settled only just now.
  await untilDone();
  const { conflicts = [], unmarked = [] } = await desktopIDE.gitMergeStatus();
  const files = await Promise.all(conflicts.map((path) => readFromDisk(placeOf(path))));
  const isOpen = (file: (typeof files)[number], at: number) =>
    'text' in file ? holdsMarks(file.text) || unmarked.includes(conflicts[at]!) : !file.isMissing;
  for (const [at, file] of files.entries()) {
    if (!isOpen(file, at) && !(await settle(conflicts[at]!, 'mark-resolved'))?.ok) return false;
  }
  return true;
}

/** An open tab may not have heard yet that git has written its marks there. */
async function savedTextOf(place: string): Promise<string> {
  const file = await readFromDisk(place);
  return 'text' in file ? file.text : '';
}

const placeOf = (path: string) => joinWorkspacePath(repository.peek()!.root!, path);

/** A file that nobody has edited yet would be committed with both texts and git's marks between them. */
async function isFreeOfMarks(path: string): Promise<boolean> {
  if (!holdsMarks(await savedTextOf(placeOf(path)))) return true;
  return confirm({
    title: 'Mark as resolved?',
    message: `${path} still holds the marks of a conflict (<<<<<<< and >>>>>>>).`,
    confirmLabel: 'Mark anyway',
  });
}

/** Beside "Mark" stand the buttons that take a side. */
async function mayReplace(path: string): Promise<boolean> {
  if (!(await withoutMarks([path])).length) return true;
  return confirm({
    title: 'Replace what you have written?',
    message: `No marks of a conflict are left in ${path}. Its whole text would be replaced.`,
    confirmLabel: 'Replace',
    danger: true,
  });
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
async function openConflict(path: string): Promise<void> {
  const root = repository.peek()!.root!;
  const place = joinWorkspacePath(root, path);
  if (!isWithin(folder.peek(), place) && !(await openWhole(root, path))) return;
  if (!(await saveTyped([path]))) return;
  const [before = '', ...rest] = (await savedTextOf(place)).split(/^<{7} /m);
  const line = before.split('\n').length;
  const isOpen = await (rest.length ? revealLine(place, line) : openPicked(place));
  showStatus(isOpen ? `Opened conflict file: ${path}` : `Unable to open ${path}`);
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
  const { underway, areSidesTurned, conflicts, canContinue, summary } = repository.value!.merge;
  if (!underway && !conflicts.length) return null;
  return (
    <section class="git-waiting" aria-label="Merge & conflicts">
      {underway && (
        <>
          <p data-tone={conflicts.length ? 'danger' : 'warn'}>{summary}</p>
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
      {conflicts.length > 0 && <Conflicts paths={conflicts} areTurned={areSidesTurned} />}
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
  readonly paths: readonly string[];
  /** Git means the others' by "ours". */
  readonly areTurned: boolean;
}

function Conflicts({ paths, areTurned }: ConflictsProps) {
  const ways = areTurned ? PLAIN_WAYS : WAYS;
  const deletedBy = (path: string) =>
    isDeletedOnce(path) &&
    ((statusOf(path) === 'DU') === areTurned ? 'deleted by the others' : 'deleted here');
  return (
    <ul class="git-conflicts" aria-label="Conflict files">
      {paths.slice(0, MOST_SHOWN).map((path) => (
        <li key={path} aria-label={path}>
          <GitPullRequest size={14} class="git-conflict" aria-label="Conflict" />
          <button
            type="button"
            class="git-path-place"
            tabIndex={-1}
            data-tip={path}
            onClick={() => openConflict(path)}
          >
            {path}
          </button>
          {deletedBy(path) && <small>{deletedBy(path)}</small>}
          <span class="git-actions">
            <button type="button" onClick={() => openConflict(path)}>
              Open
            </button>
            {ways.map(([strategy, label, tip]) => (
              <button key={strategy} type="button" data-tip={tip} onClick={() => resolve(path, strategy)}>
                {label}
              </button>
            ))}
          </span>
        </li>
      ))}
      {paths.length > MOST_SHOWN && <li>… and {paths.length - MOST_SHOWN} more</li>}
    </ul>
  );
}
