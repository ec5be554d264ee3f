/** The source control section: how things stand, the next commit, and what has changed. */
import './section.css';
import { X } from 'lucide-preact';
import { useEffect } from 'preact/hooks';
import { Chip, Fold, IconButton } from '../../../ui/controls.tsx';
import { folder } from '../../workspace/page/folder.ts';
import {
  commit,
  commitMessage,
  initialise,
  problem,
  stageAll,
  unstageAll,
  writeCommitMessage,
} from './actions.ts';
import { ChangedFiles } from './files.tsx';
import { followRepository, repository } from './state.ts';

const FOLDS = 'kuv_ide_git_fold_state';

export function GitSection() {
  useEffect(followRepository, []);
  if (!folder.value) return <p class="git-note">Open a Git workspace to view status.</p>;
  const now = repository.value;
  return (
    <div class="git">
      <RepositoryState />
      {problem.value && (
        <div class="git-problem" role="alert">
          <p>{problem.value}</p>
          <IconButton icon={X} label="Dismiss" size={14} onClick={() => (problem.value = '')} />
        </div>
      )}
      {now?.root && (
        <>
          <Fold title="Commit & branches" storageKey={FOLDS} name="commit">
            <CommitForm />
          </Fold>
          <Fold title="Changed files & history" storageKey={FOLDS} name="files">
            <h3>Changed files</h3>
            <ChangedFiles />
            <h3 id="gitHistoryHeading">History</h3>
            <History />
          </Fold>
        </>
      )}
    </div>
  );
}

function RepositoryState() {
  const now = repository.value;
  if (!now) return <Line tone="muted">Checking repository…</Line>;
  if (now.root) return <Line tone="ok">Repository ready</Line>;
  if (!now.isMissing) return <Line tone="warn">{now.problem}</Line>;
  return (
    <div class="git-missing">
      <Line tone="warn">Not a Git repo — click Init Repo</Line>
      <button
        type="button"
        id="gitInitBtn"
        class="primary"
        data-tip="Run git init in this workspace"
        onClick={initialise}
      >
        Init Repo
      </button>
    </div>
  );
}

const Line = (props: Parameters<typeof Chip>[0]) => (
  <div class="git-state">
    <Chip {...props} />
  </div>
);

function CommitForm() {
  return (
    <form
      class="git-form"
      onSubmit={(event) => {
        event.preventDefault();
        void commit();
      }}
    >
      <textarea
        id="gitCommitMessage"
        rows={3}
        placeholder="Commit message…"
        aria-label="Commit message"
        value={commitMessage.value}
        onInput={({ currentTarget }) => writeCommitMessage(currentTarget.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          void commit();
        }}
      />
      <div class="git-row">
        <button type="button" id="gitStageAllBtn" data-tip="Stage all changes" onClick={stageAll}>
          Stage
        </button>
        <button type="button" id="gitUnstageAllBtn" data-tip="Unstage all changes" onClick={unstageAll}>
          Unstage
        </button>
        <button type="submit" id="gitCommitBtn" class="primary git-wide">
          Commit
        </button>
      </div>
    </form>
  );
}

function History() {
  const { commits } = repository.value!;
  if (!commits.length) return <p class="git-note">No commit history</p>;
  return (
    <ol class="git-history" data-selectable>
      {commits.map(({ hash, message }) => (
        <li key={hash}>
          <code>{hash}</code> <span data-tip={message}>{message}</span>
        </li>
      ))}
    </ol>
  );
}
