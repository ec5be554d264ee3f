/** What the window shows while no folder is open: the ways to open one. */
import './welcome.css';
import { useSignal } from '@preact/signals';
import { FolderOpen, FolderPlus, type LucideIcon, Search, SquareTerminal } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { WelcomeUserBadge } from '../../account/page/badge.tsx';
import { askText } from '../../dialogs/page/dialogs.tsx';
import { confirmWithRemember } from '../../dialogs/page/remembered.tsx';
import { DISPLAY_NAME } from '../../messages/messages.ts';
import { connectViaSsh } from '../../ssh/page/connect.ts';
import { report } from '../../status/page/status.ts';
import { BrandLogo } from '../../workbench/page/brand.tsx';
import { findCommand, runCommand } from '../../workbench/page/commands.ts';
import { Places } from '../../workbench/page/part.tsx';
import { welcomeNotes } from '../../workbench/page/places.ts';
import {
  createProject,
  loadRecentWorkspaces,
  openProject,
  openRecent,
  recentFolders,
} from '../../workspace/page/opening.ts';
import { basename } from '../../workspace/paths.ts';
import {
  cleanProjectName,
  sanitizeProjectFolderName,
  suggestedProjectName,
} from '../../workspace/project-name.ts';

/** Recent projects listed at first. */
const LISTED = 8;

export function WelcomeScreen() {
  const query = useSignal('');
  return (
    <div class="welcome">
      <header>
        <BrandLogo size={44} />
        <h1>{DISPLAY_NAME}</h1>
        {findCommand('open-settings') && (
          <button type="button" class="welcome-settings" onClick={() => runCommand('open-settings')}>
            {DISPLAY_NAME} · Settings
          </button>
        )}
      </header>
      <div class="welcome-actions">
        <Action icon={FolderPlus} label="New project" detail="A fresh folder to build in" run={newProject} />
        <Action icon={FolderOpen} label="Open project" detail="A folder on this machine" run={openProject} />
        <Action
          icon={SquareTerminal}
          label="Connect via SSH"
          detail="A terminal on another machine"
          run={connectViaSsh}
        />
      </div>
      <Places of={welcomeNotes.value} isSmall />
      <label class="welcome-search">
        <Search size={15} aria-hidden="true" />
        <input
          type="search"
          placeholder="Search"
          aria-label="Search recent projects"
          value={query.value}
          onInput={(event) => {
            query.value = event.currentTarget.value;
          }}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            event.preventDefault();
            runCommand('open-command-palette');
          }}
        />
      </label>
      <RecentProjects query={query.value.trim().toLowerCase()} />
      <footer>
        <WelcomeUserBadge />
      </footer>
    </div>
  );
}

interface ActionProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly detail: string;
  readonly run: () => unknown;
}

function Action({ icon: Icon, label, detail, run }: ActionProps) {
  return (
    <button type="button" class="welcome-action" aria-label={label} onClick={run}>
      <Icon size={18} strokeWidth={1.6} aria-hidden="true" />
      <span>
        {label}
        <small>{detail}</small>
      </span>
    </button>
  );
}

function RecentProjects({ query }: { query: string }) {
  const showsAll = useSignal(false);
  const recent = recentFolders.value;
  if (!recent) return null;
  const matching = recent.filter((path) => path.toLowerCase().includes(query));
  const listed = showsAll.value ? matching : matching.slice(0, LISTED);
  return (
    <section class="welcome-recent" aria-label="Recent projects">
      <header>
        <h2>Recent projects</h2>
        {listed.length < matching.length && (
          <button type="button" class="quiet" onClick={() => (showsAll.value = true)}>
            View all ({recent.length})
          </button>
        )}
        {recent.length > 0 && (
          <button type="button" class="quiet" onClick={clearRecent}>
            Clear
          </button>
        )}
      </header>
      {listed.length === 0 && <p>{query ? 'No matching projects' : 'No recent projects'}</p>}
      <ul>
        {listed.map((path) => (
          <li key={path}>
            <button type="button" class="recent-project" onClick={() => openRecent(path)}>
              <span>{basename(path)}</span>
              <small>{path}</small>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

async function newProject(): Promise<void> {
  const name = await askText({
    title: 'New project',
    label: 'Name',
    hint: 'QAV will create a folder under Documents/QAV-Projects and open it as your workspace.',
    placeholder: 'my-qav-project',
    value: suggestedProjectName(new Date()),
    confirmLabel: 'Create & open',
    check: (value) =>
      cleanProjectName(value) ? '' : 'Enter a valid project name (letters, numbers, - _ .).',
  });
  if (name) await createProject(sanitizeProjectFolderName(name));
}

async function clearRecent(): Promise<void> {
  const isMeant = await confirmWithRemember(
    'Clear recent workspaces',
    'Clear all recent workspaces?',
    'clear_recent_workspaces',
  );
  if (!isMeant) return;
  const answer = await desktopIDE.clearRecentWorkspaces();
  if (report(answer, { done: 'Recent workspaces cleared', failed: 'Unable to clear recent workspaces' })) {
    await loadRecentWorkspaces();
  }
}
