/** Puts source control into the sidebar, and differences into the editors' place. */
import { GitBranch, RefreshCw } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { onceDrawn } from '../../../ui/drawn.ts';
import { wordIsWhole } from '../../../ui/early-keys.ts';
import { afterFirstPaint } from '../../../ui/first-paint.ts';
import { lazy } from '../../../ui/lazy.tsx';
import { onUncovered } from '../../editor/page/events.ts';
import { holdKeysForText, play } from '../../editor-component/page/early-moves.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands, runCommand } from '../../workbench/page/commands.ts';
import { showSection, sidebarSection } from '../../workbench/page/layout.ts';
import { addDocumentView, addSidebarSection } from '../../workbench/page/places.ts';
import { hasFolder } from '../../workspace/page/folder.ts';
import { cloneRepository } from './clone.tsx';
import { closeDiff, diffPath, isDiffOpen } from './diff.ts';
import { changeCount, followRepository, refreshGitStatus, repository } from './state.ts';

export function installGit(): void {
  addSidebarSection({
    id: 'git',
    label: 'Git',
    order: 30,
    icon: GitBranch,
    badge: changeCount,
    command: 'write-commit-message',
    actions: RefreshButton,
    view: lazy(async () => (await import('./section.tsx')).GitSection),
  });
  addDocumentView({
    id: 'git-diff',
    label: 'Git Diff',
    order: 5,
    view: lazy(async () => (await import('./diff-page.tsx')).DiffPage),
    isOpen: isDiffOpen,
    file: diffPath,
    showText: closeDiff,
  });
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
  afterFirstPaint(followRepository);
}

/** Who opens the section types the message next, also while the field is still on its way. */
async function goToMessage(): Promise<void> {
  showSection('git');
  const before = document.activeElement as HTMLElement;
  const release = holdKeysForText('Commit message');
  const field = await fieldOfMessage();
  await wordIsWhole();
  const held = release();
  const now = held.isInUse ? (field ?? before) : (document.activeElement as HTMLElement);
  field?.focus();
  if (field) await play(held);
  now.focus();
}

/** Null once another section shows. */
function fieldOfMessage(): Promise<HTMLElement | null> {
  return new Promise((resolve) => {
    const look = () => {
      const isLeft = sidebarSection.peek() !== 'git';
      const field = document.querySelector<HTMLElement>('#gitCommitMessage');
      if (!field && !isLeft) return;
      observer.disconnect();
      resolve(isLeft ? null : field);
    };
    const observer = new MutationObserver(look);
    observer.observe(document.querySelector('.sidebar')!, { childList: true, subtree: true });
    onceDrawn(look);
  });
}

async function refresh(): Promise<void> {
  await refreshGitStatus();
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
