/** The source control section: how things stand, the next commit, and the way to other branches and repositories. */
import './section.css';
import { Sparkles, X } from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { Chip, Fold, IconButton, type Tone } from '../../../ui/controls.tsx';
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
import { Branches } from './branches.tsx';
import { ChangedFiles } from './files.tsx';
import { generateAiCommitMessage, isGenerating } from './generate.ts';
import { Merge } from './merge.tsx';
import { PullRequest } from './pull-request.tsx';
import { Remote } from './remote.tsx';
import { followRepository, type Repository, repository } from './state.ts';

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
            <Branches />
          </Fold>
          <Fold
            title="Remote"
            storageKey={FOLDS}
            name="remote"
            state={<Chip tone={syncTone(now.sync)}>{now.sync}</Chip>}
          >
            <Remote />
          </Fold>
          <Fold
            title="Merge & conflicts"
            storageKey={FOLDS}
            name="merge"
            open={false}
            state={<Chip tone={mergeTone(now)}>{now.merge.summary}</Chip>}
          >
            <Merge fold={[FOLDS, 'merge']} />
          </Fold>
          <Fold title="Tokens & pull requests" storageKey={FOLDS} name="pr" open={false}>
            <PullRequest />
          </Fold>
          <Fold title="Changed files & history" storageKey={FOLDS} name="files">
            <h3>Changed files</h3>
            <ChangedFiles />
            <h3>History</h3>
            <History />
          </Fold>
        </>
      )}
    </div>
  );
}

function syncTone(summary: string): Tone {
  if (/conflict|merge in progress/i.test(summary)) return 'danger';
  if (/behind|ahead|no remote|unavailable/i.test(summary)) return 'warn';
  return /in sync/i.test(summary) ? 'ok' : 'muted';
}

function mergeTone({ merge: { mergeInProgress, conflicts } }: Repository): Tone {
  if (conflicts.length) return 'danger';
  return mergeInProgress ? 'warn' : 'muted';
}

function RepositoryState() {
  const now = repository.value;
  if (!now) return <Line tone="muted">Checking repository…</Line>;
  if (now.root) {
    const { branch, merge } = now;
    const parts = ['Repository ready', branch || 'detached', merge.mergeInProgress && 'merge in progress'];
    return <Line tone={merge.mergeInProgress ? 'warn' : 'ok'}>{parts.filter(Boolean).join(' · ')}</Line>;
  }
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
  const field = useRef<HTMLTextAreaElement>(null);
  // One step stands out: at the end of a merge it is "Continue".
  const { canContinue } = repository.value!.merge;
  return (
    <form
      class="git-form"
      onSubmit={(event) => {
        event.preventDefault();
        void commit();
      }}
    >
      <div class="git-message">
        <textarea
          ref={field}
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
        <button
          type="button"
          id="gitGenerateCommitBtn"
          class="git-generate"
          data-tip="Generate commit message from staged changes (AI)"
          disabled={isGenerating.value}
          onClick={() => generateAiCommitMessage(field.current!)}
        >
          <Sparkles size={13} strokeWidth={1.75} aria-hidden="true" />
          {isGenerating.value ? '…' : 'Generate'}
        </button>
      </div>
      <div class="git-row">
        <button type="button" id="gitStageAllBtn" data-tip="Stage all changes" onClick={stageAll}>
          Stage
        </button>
        <button type="button" id="gitUnstageAllBtn" data-tip="Unstage all changes" onClick={unstageAll}>
          Unstage
        </button>
        <button type="submit" id="gitCommitBtn" class={canContinue ? 'button git-wide' : 'primary git-wide'}>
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
