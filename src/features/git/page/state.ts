/** The repository of the open folder, as the host last saw it. It follows the disk: a commit made in a terminal shows. */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import type { FilesChange } from '../../workspace/channels.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { GitBranch, GitChangedFile, GitCommit, GitMergeStatus, GitRemote } from '../channels.ts';

export interface Repository {
  /** Undefined while there is none to show, with the reason in `problem`. */
  readonly root: string | undefined;
  readonly problem: string;
  /** The open folder belongs to no repository. */
  readonly isMissing: boolean;
  /** Folders in it that are repositories, where it is none itself. */
  readonly inner: readonly string[];
  /** Empty when detached. */
  readonly branch: string;
  readonly files: readonly GitChangedFile[];
  readonly branches: readonly GitBranch[];
  readonly commits: readonly GitCommit[];
  readonly remotes: readonly GitRemote[];
  /** The one that the branch follows, as in "origin/main", and how it stands to that. */
  readonly upstream: string;
  readonly sync: string;
  readonly merge: Partial<GitMergeStatus>;
}

const current = signal<Repository | undefined>();

/** Undefined until the host has looked. */
export const repository: ReadonlySignal<Repository | undefined> = current;
export const changedFiles = computed(() => current.value?.files ?? []);
export const changeCount = computed(() => changedFiles.value.length);

const inTurn = oneByOne();
/** The look whose turn has not come: who asks for another gets this one. */
let next: Promise<void> | undefined;

/** Looks again at everything. */
export function refreshGitStatus(): Promise<void> {
  hasMoved = true;
  return lookInTurn();
}

/** What is on show changes in one step. One look follows another, and the last begins after the last call. */
function lookInTurn(): Promise<void> {
  next ??= inTurn(() => {
    next = undefined;
    return look();
  });
  return next;
}

/** The same for whoever does not wait for it. Where the host has gone, the page says so by itself. */
export const lookAgain = (): void => void refreshGitStatus().catch(() => {});

/** How long the last look took, in ms. */
let took = 0;
/** Something else than files may have changed since the last look. */
let hasMoved = true;

async function look(): Promise<void> {
  const path = folder.peek();
  const start = performance.now();
  const before = hasMoved ? undefined : current.peek();
  hasMoved = false;
  const [status, files, merge, rest] = await Promise.all([
    desktopIDE.getGitStatus(),
    desktopIDE.getGitFiles(),
    desktopIDE.gitMergeStatus(),
    before ?? lookAtHistory(),
  ]);
  took = performance.now() - start;
  if (path !== folder.peek()) return;
  current.value = {
    ...rest,
    root: status.ok ? status.root : undefined,
    problem: status.ok ? '' : status.message,
    isMissing: !status.ok && status.notRepo === true,
    inner: (!status.ok && status.inner) || [],
    files: files.files ?? [],
    merge: merge.ok ? merge : {},
  };
}

/** What no change of a mere file touches. */
async function lookAtHistory() {
  const [branches, history, remotes, sync] = await Promise.all([
    desktopIDE.getGitBranches(),
    desktopIDE.getGitHistory(),
    desktopIDE.gitGetRemotes(),
    desktopIDE.gitSyncStatus(),
  ]);
  return {
    branch: sync.branch ?? '',
    branches: branches.branches ?? [],
    commits: history.commits ?? [],
    remotes: remotes.remotes ?? [],
    upstream: sync.upstream ?? '',
    sync: sync.summary ?? 'Remote sync unavailable',
  };
}

let isAwaited = false;

/** While files change all the time, most of the time goes to whoever changes them. */
function hearChange({ git }: FilesChange): void {
  hasMoved ||= git;
  // Where there is no repository, files alone bring none.
  if (isAwaited || (!hasMoved && current.peek()?.isMissing)) return;
  isAwaited = true;
  setTimeout(
    () => {
      isAwaited = false;
      if (folder.peek()) lookInTurn().catch(() => {});
    },
    Math.min(3 * took, 1000),
  );
}

/** In ms. The host starts ten programs for a look: a folder that was just opened shows its files and tabs first. */
const SETTLED = 250;

let isFollowed = false;

/** From now on the folder's repository is known here. */
export function followRepository(): void {
  if (isFollowed) return;
  isFollowed = true;
  effect(() => {
    const opened = folder.value;
    current.value = undefined;
    if (opened) setTimeout(() => opened === folder.peek() && lookAgain(), SETTLED);
  });
  desktopIDE.onFilesChanged(hearChange);
}
