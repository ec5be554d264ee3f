/** Puts source control into the sidebar, and differences into the editors' place. */
import { GitBranch, RefreshCw } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { afterFirstPaint } from '../../../ui/first-paint.ts';
import { lazy } from '../../../ui/lazy.tsx';
import { onShown } from '../../editor/page/documents.ts';
import { addCommands, runCommand } from '../../workbench/page/commands.ts';
import { addDocumentView, addSidebarSection } from '../../workbench/page/places.ts';
import { closeDiff, isDiffOpen } from './diff.ts';
import { changeCount, followRepository, refreshGitStatus } from './state.ts';

export function installGit(): void {
  addSidebarSection({
    id: 'git',
    label: 'Git',
    order: 30,
    icon: GitBranch,
    badge: changeCount,
    actions: RefreshButton,
    view: lazy(async () => (await import('./section.tsx')).GitSection),
  });
  addDocumentView({
    id: 'git-diff',
    label: 'Git Diff',
    order: 5,
    view: lazy(async () => (await import('./diff-page.tsx')).DiffPage),
    isOpen: isDiffOpen,
    showText: closeDiff,
  });
  addCommands({ id: 'refresh-git-status', label: 'Refresh Git Status', run: refreshGitStatus });
  onShown(closeDiff);
  afterFirstPaint(followRepository);
}

const RefreshButton = () => (
  <IconButton icon={RefreshCw} label="Refresh" onClick={() => runCommand('refresh-git-status')} />
);
