/** Puts source control into the sidebar, and differences into the editors' place. */
import { GitBranch, RefreshCw } from 'lucide-preact';
import { holdWindow } from '../../../shell/page/window.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { onceDrawn } from '../../../ui/drawn.ts';
import { afterFirstPaint } from '../../../ui/first-paint.ts';
import { lazy } from '../../../ui/lazy.tsx';
import { onUncovered } from '../../editor/page/events.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands, runCommand } from '../../workbench/page/commands.ts';
import { showSection } from '../../workbench/page/layout.ts';
import { addDocumentView, addSidebarSection } from '../../workbench/page/places.ts';
import { hasFolder } from '../../workspace/page/folder.ts';
import { stillAtWork } from './act.ts';
import { cloneRepository } from './clone.tsx';
import { closeDiff, diffPath, isDiffOpen } from './diff.ts';
import { GitSection } from './section.tsx';
import { changeCount, followRepository, refreshGitStatus, repository } from './state.ts';

export function installGit(): void {
  // The section names its command by id; it is registered further down, and both ids must stay the
  // same.
  addSidebarSection({
    id: 'git',
    label: 'Git',
    order: 30,
    icon: GitBranch,
    badge: changeCount,
    command: 'write-commit-message',
    actions: RefreshButton,
    view: GitSection,
  });
  // The page for differences is imported only when it is needed, while whether one is open is
  // known without it. Going back to the text closes the difference.
  addDocumentView({
    id: 'git-diff',
    label: 'Git Diff',
    order: 5,
    view: lazy(async () => (await import('./diff-page.tsx')).DiffPage),
    isOpen: isDiffOpen,
    file: diffPath,
    showText: closeDiff,
  });
  // The first two need an open folder. Cloning does not, so it has no such condition.
  addCommands(
    {
      id: 'write-commit-message',
      label: 'Write Commit Message',
      enabled: hasFolder,
      run: goToMessage,
    },
    {
      id: 'refresh-git-status',
      label: 'Refresh Git Status',
      enabled: hasFolder,
      run: refresh,
    },
    {
      id: 'clone-repository',
      label: 'Clone Repository...',
      run: cloneRepository,
    },
  );
  onUncovered(closeDiff);
  holdWindow({ wouldEnd: stillAtWork });
  // Following the repository waits until the page has been painted, so that it does not hold up
  // the first drawing.
  afterFirstPaint(followRepository);
}

/** Who opens the section types the message next. */
function goToMessage(): void {
  showSection('git');
  // The field may not exist until the section has been drawn. Where there is none even then,
  // nothing is focused.
  onceDrawn(() => document.querySelector<HTMLElement>('#gitCommitMessage')?.focus());
}

async function refresh(): Promise<void> {
  // The line below reads what this brings up to date, so it has to be awaited.
  await refreshGitStatus();
  // A problem takes precedence; without one, or without a repository, the plain confirmation is
  // shown.
  showStatus(repository.peek()?.problem || 'Git status is up to date');
}

const RefreshButton = () => (
  <IconButton
    id="refreshGitBtn"
    icon={RefreshCw}
    label="Refresh"
    onClick={() => runCommand('refresh-git-status')}
  />
);
