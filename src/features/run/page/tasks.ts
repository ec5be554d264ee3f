/** The tasks of the open folder: lines for the person's own shell, saved under a name. One runs at a time. */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { mayStart } from '../../consent/page/ask.tsx';
import { saveForProgram } from '../../editor/page/saving.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { RunningServer } from '../channels.ts';
import { createConsole } from './console.ts';
import { openTasks } from './open-tasks.ts';
import { openSavedForm } from './saved-form.ts';
import { addSession, type Badge, chooseOutput, renewable } from './sessions.ts';

export const form = openSavedForm({
  prefix: 'kuv_ide_tasks_',
  kind: 'task',
  most: 50,
  empty: { name: '', command: '' },
  needs: ['command', 'Task command is required'],
});

const isActive = signal(false);
const badge = signal<Badge>({ tone: 'muted', label: 'Ready' });
const output = createConsole({
  onInput: (text) => isActive.peek() && desktopIDE.taskInput({ text }),
  onSize: desktopIDE.taskResize,
});
let lastCommand = '';
export const task = addSession({
  name: 'Task',
  output,
  badge,
  program: renewable({ isActive, stop: stopTask, title: () => lastCommand }, desktopIDE.onTaskOutdated, () =>
    start(lastCommand),
  ),
});

export async function runTask(): Promise<void> {
  if (isActive.peek()) return showStatus('Task already running');
  const saved = form.keep();
  // What one types next is the command that is missing.
  if (!saved) return openTasks();
  if (await saveForProgram(folder.peek())) await start(saved.command);
}

async function start(command: string): Promise<void> {
  begin(`[task] ${command}`, command);
  badge.value = { tone: 'ok', label: 'Starting…' };
  const place = folder.peek();
  const isWanted = await mayStart(() => desktopIDE.shellMayStart({ command }));
  // Another window may have opened another folder while somebody read what would start in this one.
  const answer =
    isWanted && folder.peek() === place
      ? await desktopIDE.taskStart({ command })
      : ({ ok: false, message: 'Not started' } as const);
  if (answer.ok) {
    badge.value = { tone: 'ok', label: 'Running' };
    return showStatus('Task started');
  }
  isActive.value = false;
  output.end(`[error] ${answer.message}`, 'bad');
  badge.value = { tone: 'danger', label: 'Failed' };
  showFailure(answer.message, 'Task start failed');
}

function begin(line: string, command: string): void {
  isActive.value = true;
  lastCommand = command;
  output.begin(line);
  chooseOutput(task);
}

/** The agent has started it, and has nothing more to wait for. */
export function showServer({ command, said }: RunningServer): void {
  begin(`[agent] ${command}`, command);
  void output.write(said.replace(/\r?\n/g, '\r\n'));
  badge.value = { tone: 'ok', label: 'Running' };
}

async function stopTask(): Promise<void> {
  const answer = await desktopIDE.taskStop();
  if (answer.ok) showStopped();
  else showStatus(answer.message || 'No active task');
}

function showStopped(): void {
  showStatus('Task stopped');
  // It was another window's.
  if (!isActive.peek()) return;
  isActive.value = false;
  output.end('\n[task stopped]');
  badge.value = { tone: 'warn', label: 'Stopped' };
}

desktopIDE.onTaskData((text) => (isActive.peek() ? output.write(text) : undefined));
desktopIDE.onTaskExit(({ code, stopped }) => {
  if (!isActive.peek()) return;
  if (stopped) return showStopped();
  isActive.value = false;
  output.end(`\n[task exited: ${code}]`, code === 0 ? 'good' : 'bad');
  badge.value = code === 0 ? { tone: 'muted', label: 'Ready' } : { tone: 'danger', label: `Exited ${code}` };
});
