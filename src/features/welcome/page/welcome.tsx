/** What the window shows while no folder is open: the ways to open one. */
import './welcome.css';
import {
  ChartColumn,
  FolderGit2,
  FolderOpen,
  FolderPlus,
  type LucideIcon,
  SquareTerminal,
} from 'lucide-preact';
import { WelcomeUserBadge } from '../../account/page/badge.tsx';
import { askText } from '../../dialogs/page/dialogs.tsx';
import { DISPLAY_NAME } from '../../messages/messages.ts';
import { connectViaSsh } from '../../ssh/page/connect.ts';
import { BrandLogo } from '../../workbench/page/brand.tsx';
import { findCommand, runCommand } from '../../workbench/page/commands.ts';
import { assistantOpen } from '../../workbench/page/layout.ts';
import { Places } from '../../workbench/page/part.tsx';
import { welcomeNotes } from '../../workbench/page/places.ts';
import { createProject, openProject } from '../../workspace/page/opening.ts';
import {
  cleanProjectName,
  sanitizeProjectFolderName,
  suggestedProjectName,
} from '../../workspace/project-name.ts';
import { RecentProjects } from './recent-projects.tsx';

/**
 * The settings and business buttons depend on `findCommand`, which answers with a placeholder
 * while the page still loads: both show at first and go away if no feature has added their command
 * by the end. It reads signals, as does `welcomeNotes.value`, so the screen draws itself again
 * when they change. The clone button has no such condition; `runCommand` does nothing when its
 * command cannot run.
 */
export function WelcomeScreen() {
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
        <Action icon={FolderPlus} label="New project" detail="A fresh folder" run={newProject} />
        <Action icon={FolderOpen} label="Open project" detail="This machine" run={openProject} />
        <Action
          icon={FolderGit2}
          label="Clone repo"
          detail="From an address"
          run={() => runCommand('clone-repository')}
        />
        <Action icon={SquareTerminal} label="Connect via SSH" detail="Another machine" run={connectViaSsh} />
        {findCommand('open-business-solutions') && (
          <Action
            id="welcomeBusinessSolutionsBtn"
            icon={ChartColumn}
            label="QAV Business"
            detail="Solutions"
            run={() => runCommand('open-business-solutions')}
          />
        )}
      </div>
      <Places of={welcomeNotes.value} isSmall />
      <RecentProjects />
      <footer>
        <WelcomeUserBadge />
      </footer>
    </div>
  );
}

interface ActionProps {
  readonly id?: string;
  readonly icon: LucideIcon;
  readonly label: string;
  readonly detail: string;
  readonly run: () => unknown;
}

/**
 * `icon` is renamed to `Icon` because JSX takes a lower-case tag for a plain HTML element. The
 * `aria-label` replaces the button's content as its accessible name, so `detail` is not part of
 * that name.
 */
function Action({ id, icon: Icon, label, detail, run }: ActionProps) {
  return (
    <button id={id} type="button" class="welcome-action row" aria-label={label} onClick={run}>
      <Icon size={18} />
      <span>
        {label}
        <small>{detail}</small>
      </span>
    </button>
  );
}

/**
 * Goes in a fixed order: ask for a name, create the project, then move the keyboard to the prompt.
 * The composer is imported when the assistant is open at that point; `peek` reads this without
 * subscribing to it.
 */
async function newProject(): Promise<void> {
  const name = await askText({
    id: 'welcomeQuickInput',
    fieldId: 'welcomeQuickInputField',
    title: 'New project',
    label: 'Name',
    hint: 'QAV will create a folder under Documents/QAV-Projects and open it as your workspace.',
    placeholder: 'my-qav-project',
    value: suggestedProjectName(new Date()),
    confirmLabel: 'Create & open',
    // An empty string means there is nothing to object to; any other text is the complaint about
    // the name.
    check: (value) =>
      cleanProjectName(value) ? '' : 'Enter a valid project name (letters, numbers, - _ .).',
  });
  // An empty or missing answer ends it here, before anything is created.
  if (!name) return;
  // The check above yields a message and no cleaned name, so the answer is turned into a folder
  // name here.
  await createProject(sanitizeProjectFolderName(name));
  // There is nothing to open yet: the first words are for the agent, where it shows.
  if (assistantOpen.peek()) (await import('../../composer/page/composer.ts')).focusPrompt();
}
