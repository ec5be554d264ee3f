/** What the page may ask about the repository of the open folder. Paths are relative to the repository's root. */
import { request } from '../../bridge/channel.ts';

export interface GitChangedFile {
  /** What happened in the index, then in the working tree; a blank where nothing did, "??" for a new file. */
  readonly status: string;
  readonly filePath: string;
  /** Where a renamed file was before. */
  readonly oldPath?: string;
}

export interface GitBranch {
  readonly name: string;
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

/** On a refusal: the folder belongs to no repository. */
interface MayHaveNone {
  readonly notRepo?: boolean;
}

type OneFile = Pick<GitChangedFile, 'filePath' | 'oldPath'>;

export const gitChannels = {
  getGitStatus: request<void, { status: string; root: string } & MayHaveNone>('ide:get-git-status'),
  getGitFiles: request<void, { files: GitChangedFile[] }>('ide:get-git-files'),
  gitInit: request<void, { already?: boolean }>('ide:git-init'),
  gitStageFile: request<OneFile>('ide:git-stage-file', 'or empty'),
  gitStageAll: request('ide:git-stage-all'),
  gitUnstageFile: request<OneFile>('ide:git-unstage-file', 'or empty'),
  gitUnstageAll: request('ide:git-unstage-all'),
  gitDiffFile: request<OneFile, GitFileDiff>('ide:git-diff-file', 'or empty'),
  gitCommit: request<{ message: string }, { output: string }>('ide:git-commit', 'or empty'),
  getGitHistory: request<void, { commits: GitCommit[] }>('ide:get-git-history'),
};
