/** Puts running files into the workbench. What it needs loads when something is run or its section first shows. */
import { ListChecks, Play } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { lazy } from '../../../ui/lazy.tsx';
import { askBeforeCommands } from '../../agent/page/pauses.ts';
import { mayStart } from '../../consent/page/ask.tsx';
import { activeDocument, currentDocument } from '../../editor/page/documents.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import { askBeforeShells } from '../../terminal/page/session.ts';
import { addCommands, chordText, runCommand } from '../../workbench/page/commands.ts';
import { goBackFrom } from '../../workbench/page/focus.ts';
import { showSection } from '../../workbench/page/layout.ts';
import { addEditorAction, addPanelTab, addSidebarSection } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { openTasks } from './open-tasks.ts';

/** The button says "file", and runs that also where F5 would start the program that it is a part of. */
const FILE = 'file';

export function installRun(): void {
  addCommands({
    id: 'run-current-file',
    label: 'Run Current File',
    async run(which) {
      // Who goes on to another file means this one, and who writes on the text as it is now.
      const document = currentDocument.peek();
      const saving = saveForProgram(folder.peek());
      await (await import('./run.ts')).runCurrentFileNow(document, saving, which === FILE);
    },
  });
  addCommands(
    { id: 'open-tasks-panel', label: 'Run Task...', run: openTasks },
    { id: 'prefs-open-tasks-sidebar', label: 'Tasks', run: openTasks },
    {
      id: 'run-task',
      label: 'Run Task',
      async run() {
        showSection('tasks');
        await (await import('./tasks.ts')).runTask();
      },
    },
  );
  const mayShellStart = (command = '') => mayStart(() => desktopIDE.shellMayStart({ command }));
  askBeforeShells(mayShellStart);
  askBeforeCommands(mayShellStart);
  desktopIDE.onServerNews(async (news) => (await import('./servers.ts')).hearOfServer(news));
  addEditorAction({ id: 'run', label: 'Run file', order: 5, view: RunButton });
  addSidebarSection({
    id: 'run',
    label: 'Run',
    order: 40,
    icon: Play,
    view: lazy(async () => (await import('./run-section.tsx')).RunSection),
    actions: lazy(async () => (await import('./run-section.tsx')).RunBadge),
  });
  addSidebarSection({
    id: 'tasks',
    label: 'Tasks',
    order: 60,
    icon: ListChecks,
    view: lazy(async () => (await import('./tasks-section.tsx')).TasksSection),
    actions: lazy(async () => (await import('./tasks-section.tsx')).TaskBadge),
  });
  addPanelTab({
    id: 'output',
    label: 'Output',
    order: 20,
    view: lazy(async () => (await import('./output-panel.tsx')).OutputPanel),
    actions: lazy(async () => (await import('./output-panel.tsx')).OutputActions),
    onChoose: async () => (await import('./sessions.ts')).openOutput(),
  });
}

const RunButton = () =>
  activeDocument.value ? (
    <IconButton
      id="runCurrentFileBtn"
      icon={Play}
      label="Run file"
      // What is typed until the program has the keyboard is for no text.
      onMouseDown={(event) => event.stopPropagation()}
      chord={chordText('run-current-file')}
      onClick={async () => {
        await runCommand('run-current-file', FILE);
        // A page has only been shown.
        goBackFrom('#runCurrentFileBtn');
      }}
    />
  ) : null;
