/** The tasks of the open folder: lines for the person's own shell, saved under a name. One runs at a time. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { openTasks } from './open-tasks.ts';
import { openPlace } from './place.ts';
import { openSavedForm } from './saved-form.ts';

export const form = openSavedForm({
  prefix: 'kuv_ide_tasks_',
  kind: 'task',
  most: 50,
  empty: { name: '', command: '' },
  needs: ['command', 'Task command is required'],
});

const place = openPlace({
  kind: 'Task',
  nameOf: () => 'Task',
  start: (command) => desktopIDE.taskStart({ command }),
  stop: desktopIDE.taskStop,
  write: (text) => desktopIDE.taskInput({ text }),
  resize: desktopIDE.taskResize,
});
desktopIDE.onTaskData(place.show);
desktopIDE.onTaskExit(place.end);
desktopIDE.onTaskOutdated(place.outdate);
export const task = place.session;

export async function runTask(): Promise<void> {
  if (task.program.isActive.peek()) return showStatus('Task already running');
  const saved = form.keep();
  // What one types next is the command that is missing.
  if (!saved) return openTasks();
  if (await saveForProgram(folder.peek())) await place.start(saved.command);
}
