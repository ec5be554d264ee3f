/** What the page may ask about the repository of the open folder. Paths are relative to the repository's root. */
import { push, request } from '../../bridge/channel.ts';
import type { GitProvider } from './remote-url.ts';

export interface GitChangedFile {
  /** What happened in the index, then in the working tree; a blank where nothing did, "??" for a new file. */
  readonly status: string;
  readonly filePath: string;
  /** Where a renamed file was before. */
  readonly oldPath?: string;
}

export interface GitBranch {
  readonly name: string;
  /** The whole hash of its last commit. */
  readonly tip: string;
  readonly current: boolean;
}

export interface GitCommit {
  /** Abbreviated. */
  readonly hash: string;
  readonly message: string;
}

/** Two texts of a file side by side; `before` is missing for a new file, `after` for a deleted one. */
export interface GitTexts {
  readonly before?: string;
  readonly after?: string;
}

export interface GitFileDiff {
  /** As git prints them; empty where nothing differs. */
  readonly unstaged: string;
  readonly staged: string;
  /** Missing where nothing differs, and for what is no text. */
  readonly unstagedTexts?: GitTexts;
  readonly stagedTexts?: GitTexts;
}

/** What a commit's subject, or an answer about the work at hand, is made from. */
export interface GitCommitContext {
  /** Empty before the first commit, "HEAD" when detached. */
  readonly branch: string;
  readonly status: string;
  readonly diffStat: string;
  readonly diff: string;
  /** Nothing was staged: these are the changes of the working tree. */
  readonly usedUnstaged: boolean;
  /** Subjects of the last commits, the newest first. */
  readonly recentMessages: readonly string[];
}

export interface GitRemote {
  readonly name: string;
  /** Without user and password. */
  readonly url: string;
}

/** What git leaves half done where it finds a conflict. */
export type Underway = 'merge' | 'rebase' | 'cherry-pick' | 'revert';

export interface GitMergeStatus {
  /** Any of them. */
  readonly mergeInProgress: boolean;
  readonly underway?: Underway;
  /** Git calls "theirs" what the person has written. */
  readonly areSidesTurned: boolean;
  /** Files that nobody has settled yet; a stash can leave some without a merge. */
  readonly conflicts: readonly string[];
  readonly canContinue: boolean;
  readonly summary: string;
}

/** How the branch stands to the one that it follows, as last fetched. */
export interface GitSyncStatus {
  readonly branch: string | null;
  readonly upstream: string | null;
  readonly ahead: number;
  readonly behind: number;
  readonly originUrl: string | null;
  readonly mergeInProgress: boolean;
  readonly summary: string;
}

/** The current branch's text of a file, the incoming one, or what the person has made of it. */
export type ResolveStrategy = 'ours' | 'theirs' | 'mark-resolved';

export interface CloneRequest {
  /** Or a whole clone command. */
  readonly repoUrl: string;
  /** The folder in which the new one is made. */
  readonly targetParent: string;
  readonly destinationName: string;
  readonly authUsername?: string;
  readonly authPassword?: string;
}

export interface PullRequestRequest {
  readonly title: string;
  readonly base: string;
  readonly body?: string;
  /** Default: the current branch. */
  readonly head?: string;
  readonly remote?: string;
}

/** A question, as a dialog shows it. */
export interface Doubt {
  readonly title: string;
  readonly message: string;
  readonly confirmLabel: string;
  readonly danger?: boolean;
}

/** What a refusal may say beside its words, for the page to offer the way on. */
export interface GitRefusal {
  /** The folder belongs to no repository. */
  readonly notRepo?: boolean;
  /** Those that lie in it, by their folders. */
  readonly inner?: readonly string[];
  /** Files are left for the person to settle. */
  readonly conflict?: boolean;
  readonly conflicts?: readonly string[];
  /** Git does not know in whose name to commit. */
  readonly hasNoAuthor?: boolean;
  /** What would be lost or mixed up: the step is taken once its `sure` says that the person has read just this `message`. */
  readonly doubt?: Doubt;
  /** The host, like "https://example.org", that wants to know who asks. */
  readonly signInAt?: string;
}

interface Sure {
  readonly sure?: string | undefined;
}

const step = <P = void, A = object>(name: string) => request<P, A & GitRefusal>(name, 'or empty');

/** New files that may hold secrets: they are staged only one by one. */
export interface Staged {
  /** New files that may hold secrets, and folders that programs have filled. */
  readonly left?: readonly string[];
  /** Repositories within this one. */
  readonly inner?: readonly string[];
}

type OneFile = Pick<GitChangedFile, 'filePath' | 'oldPath'>;

export const gitChannels = {
  getGitStatus: request<void, { status: string; root: string } & GitRefusal>('ide:get-git-status'),
  getGitFiles: request<void, { files: GitChangedFile[] }>('ide:get-git-files'),
  getGitHistory: request<void, { commits: GitCommit[] }>('ide:get-git-history'),
  getGitBranches: request<void, { branches: GitBranch[] }>('ide:get-git-branches'),
  gitGetRemotes: request<void, { remotes: GitRemote[]; originUrl: string }>('ide:git-get-remotes'),
  gitSyncStatus: request<void, GitSyncStatus>('ide:git-sync-status'),
  gitMergeStatus: request<void, GitMergeStatus>('ide:git-merge-status'),
  gitDiffFile: request<OneFile, GitFileDiff>('ide:git-diff-file', 'or empty'),
  /**
   * A repository may begin above the open folder: `inFolder` leaves out what the folder does not hold. `unsaved` are files whose text is
   * newer than on disk: it is not told how that differs. Of those `ruledOut` nothing is.
   */
  gitCommitContext: request<
    { inFolder?: boolean; unsaved?: readonly string[]; ruledOut?: readonly string[] },
    GitCommitContext
  >('ide:git-commit-context', 'or empty'),

  gitInit: request<void, { already?: boolean }>('ide:git-init'),
  gitStageFile: step<OneFile, Staged>('ide:git-stage-file'),
  /** `within`: name of the open folder, where the repository goes around all of a person's files: only the folder's are staged. */
  gitStageAll: request<void, Staged & { within?: string }>('ide:git-stage-all'),
  gitUnstageFile: step<OneFile>('ide:git-unstage-file'),
  /** `areBound`: some are in conflict, or came with a merge, and stay. */
  gitUnstageAll: request<void, { areBound: boolean }>('ide:git-unstage-all'),
  /** `changed`: files that it has as they were staged, and not as they are now. */
  gitCommit: step<{ message: string }, { output: string; changed: string[] }>('ide:git-commit'),
  /** In whose name git commits, in all repositories of this person. */
  gitSetAuthor: step<{ name: string; email: string }>('ide:git-set-author'),

  gitCreateBranch: step<{ name: string }>('ide:git-create-branch'),
  /** `hasNewHooks`: it has others than the branch before, and none has started. */
  gitSwitchBranch: step<{ name: string } & Sure, { name: string; hasNewHooks?: boolean }>(
    'ide:git-switch-branch',
  ),
  gitMergeBranch: step<{ branch: string }, { output: string }>('ide:git-merge-branch'),
  gitMergeAbort: step<Sure, { output: string }>('ide:git-merge-abort'),
  gitMergeContinue: request<void, { output: string } & GitRefusal>('ide:git-merge-continue'),
  gitResolveConflict: step<
    { filePath: string; strategy: ResolveStrategy } & Sure,
    { conflicts: readonly string[]; message: string }
  >('ide:git-resolve-conflict'),

  gitSetRemote: step<{ name?: string; url: string }, { name: string; url: string; updated: boolean }>(
    'ide:git-set-remote',
  ),
  gitFetch: step<{ remote?: string }, { output: string }>('ide:git-fetch'),
  gitPull: step<{ remote?: string; branch?: string } & Sure, { output: string }>('ide:git-pull'),
  /** `tip`: the last commit that is to go, where the branch may have others by then. */
  gitPush: step<
    { remote?: string; branch?: string; tip?: string; setUpstream?: boolean },
    { output: string; branch: string; remote: string }
  >('ide:git-push'),

  /** Until the application ends, git signs in so at the host of the address. */
  gitSignIn: step<{ address: string; username: string; password: string }>('ide:git-sign-in'),
  /** Which tokens there are; they themselves never reach the page. */
  gitTokenState: request<
    void,
    { secureStorageAvailable: boolean; github: boolean; bitbucket: boolean; bitbucketUsername: boolean }
  >('ide:git-token-state'),
  gitTokenSet: step<
    { provider: GitProvider; token: string; username?: string },
    { provider: GitProvider; stored: boolean }
  >('ide:git-token-set'),
  gitTokenClear: step<{ provider: GitProvider }, { provider: GitProvider }>('ide:git-token-clear'),
  gitCreatePr: step<
    PullRequestRequest,
    { provider: GitProvider; url: string; number: number | null; title: string }
  >('ide:git-create-pr'),

  /** `isOpen`: false when another folder was opened meanwhile, and stays. */
  cloneRepo: step<CloneRequest, { folderPath: string; isOpen: boolean }>('ide:clone-repo'),
  onCloneProgress: push<{ readonly message: string }>('ide:clone-progress', 'as is'),
};
