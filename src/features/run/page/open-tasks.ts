/** Ways to the tasks, known before their section has loaded. */
import { signal } from '@preact/signals';
import { showSection } from '../../workbench/page/layout.ts';

/** Counts how often the field for a task's command was asked for. */
export const commandAskedFor = signal(0);

export function openTasks(): void {
  showSection('tasks');
  commandAskedFor.value += 1;
}
