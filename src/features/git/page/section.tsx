/** The source control section: how things stand, the next commit, and the way to other branches and repositories. */
import './section.css';
import { Sparkles } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { Fold, LabelButton } from '../../../ui/controls.tsx';
import { folder } from '../../workspace/page/folder.ts';
import { openRecent } from '../../workspace/page/opening.ts';
import { basename, isSamePath } from '../../workspace/paths.ts';
import { followPresses } from './act.ts';
import { commit, commitMessage, initialise, stageAll, unstageAll, writeCommitMessage } from './actions.ts';
import { Branches } from './branches.tsx';
import { ChangedFiles } from './files.tsx';
import { generateAiCommitMessage, isGenerating } from './generate.ts';
import { Merge, Waiting } from './merge.tsx';
import { Problem } from './problem.tsx';
import { PullRequest } from './pull-request.tsx';
import { Remote, Sync } from './remote.tsx';
import { followRepository, repository } from './state.ts';
import { State } from './state-line.tsx';

/**
 * One key for all four parts, which their names tell apart, so two parts must not share a name.
 */
const FOLDS = 'kuv_ide_git_fold_state';

/**
 * Without a folder there is only a note, and without a repository only its state and the commit
 * form. Sync and History read repository.value without a check of their own, so they have to stay
 * behind the test for root.
 */
export function GitSection() {
  // Comes before the early return, since hooks have to run in the same order at each rendering.
  useEffect(followRepository, []);
  if (!folder.value) return <p class="git-note">Open a Git workspace to view status.</p>;
  return (
    <div class="git folds" onClickCapture={followPresses} onKeyDownCapture={followPresses}>
      <RepositoryState />
      {/* Also where there is no repository yet: what somebody writes there is kept, and does not land in a file. */}
      <CommitForm />
      {repository.value?.root && (
        <>
          <div class="git-changes">
            <Waiting />
            <ChangedFiles />
          </div>
          <div class="git-foot">
            <Problem at="files" />
          </div>
          <div class="git-steps">
            <Sync />
          </div>
          <Part title="Branches & merge" name="branches">
            <Branches />
            <Merge />
          </Part>
          <Part title="Remote" name="address">
            <Remote />
          </Part>
          <Part title="Tokens & pull requests" name="pr">
            <PullRequest />
          </Part>
          <Part title="History" name="history">
            <History />
          </Part>
        </>
      )}
    </div>
  );
}

interface PartProps {
  readonly title: string;
  readonly name: string;
  readonly children: ComponentChildren;
}

/** What one does not need for the next commit. */
const Part = ({ title, name, children }: PartProps) => (
  <Fold title={title} storageKey={FOLDS} name={name} open={false}>
    <div class="git-steps">{children}</div>
  </Fold>
);

/**
 * The most buttons for repositories inside the open folder: of 15 found, the first 12 get one and
 * the other 3 do not show.
 */
const MOST_INNER = 12;

/**
 * Goes through the cases in order: no answer yet, a repository, a problem other than a missing
 * repository, and last a folder without one. Only the last offers "Init Repo", so that another
 * problem, which is shown in its own words, does not invite anybody to begin a new repository.
 */
function RepositoryState() {
  const now = repository.value;
  if (!now) return <State tone="muted">Checking repository…</State>;
  if (now.root) {
    const { branch, merge, root } = now;
    // What does not apply is false or empty and falls out before the joining. With branch "main",
    // root /work/shop and the folder /work/shop/api open, it reads "Repository ready · main · in
    // shop".
    const parts = [
      'Repository ready',
      branch || 'detached',
      // All of it is staged, not only what lies in the open folder.
      !isSamePath(root, folder.value) && `in ${basename(root)}`,
      merge.underway && `${merge.underway} in progress`,
    ];
    return <State tone={merge.mergeInProgress ? 'warn' : 'ok'}>{parts.filter(Boolean).join(' · ')}</State>;
  }
  if (!now.isMissing) return <p class="git-note">{now.problem}</p>;
  return (
    <div class="git-steps">
      <State tone="warn">{`Not a Git repo — ${now.inner.length ? 'open one of these' : 'click Init Repo'}`}</State>
      <div class="beside">
        {now.inner.slice(0, MOST_INNER).map((path) => (
          <button key={path} type="button" onClick={() => void openRecent(path)}>
            {basename(path)}
          </button>
        ))}
        <button
          type="button"
          id="gitInitBtn"
          class={now.inner.length ? 'quiet' : 'primary'}
          data-tip="Run git init in this workspace"
          onClick={initialise}
        >
          Init Repo
        </button>
      </div>
    </div>
  );
}

/**
 * The message lives in a signal outside, so it outlasts this form. Generate gets the textarea
 * itself, which is there by the time anybody can click.
 */
function CommitForm() {
  const field = useRef<HTMLTextAreaElement>(null);
  // One step stands out: in a merge the conflicts come first, and at its end it is "Continue".
  const { canContinue, conflicts = [] } = repository.value?.merge ?? {};
  // True also while the first look is still going on, not only without a repository. The buttons
  // wait for a root in both cases, but the message can be written already.
  const hasNone = repository.value?.root === undefined;
  return (
    <form class="fields" onSubmit={() => void commit()}>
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
            // A plain Enter still starts a new line; it takes Ctrl or Cmd with it to commit.
            if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
            event.preventDefault();
            void commit();
          }}
        />
        <LabelButton
          icon={Sparkles}
          label={isGenerating.value ? '…' : 'Generate'}
          id="gitGenerateCommitBtn"
          class="git-generate row"
          data-tip="Generate commit message from staged changes (AI)"
          disabled={isGenerating.value}
          onClick={() => generateAiCommitMessage(field.current!)}
        />
        <Problem at="commit" />
      </div>
      <div class="beside">
        <button
          type="button"
          id="gitStageAllBtn"
          data-tip="Stage all changes"
          disabled={hasNone}
          onClick={stageAll}
        >
          Stage All
        </button>
        <button
          type="button"
          id="gitUnstageAllBtn"
          data-tip="Unstage all changes"
          disabled={hasNone}
          onClick={unstageAll}
        >
          Unstage All
        </button>
        <button
          type="submit"
          id="gitCommitBtn"
          disabled={hasNone}
          class={hasNone || canContinue || conflicts.length ? 'button wide' : 'primary wide'}
        >
          Commit
        </button>
      </div>
    </form>
  );
}

/**
 * Keyed by hash, since two commits may well have the same message. The list keeps the order in
 * which the commits come.
 */
function History() {
  const { commits } = repository.value!;
  if (!commits.length) return <p class="git-note">No commit history</p>;
  return (
    <ol class="git-history" data-selectable>
      {commits.map(({ hash, message }) => (
        <li key={hash}>
          <code>{hash}</code>{' '}
          <span class="cut" dir="auto" data-tip={message}>
            {message}
          </span>
        </li>
      ))}
    </ol>
  );
}
