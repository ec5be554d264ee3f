/** Ways to the tasks, known before their section has loaded. */
import { signal } from '@preact/signals';
import { showSection } from '../../workbench/page/layout.ts';

/** Whoever has asked for the tasks writes a command next; the section itself may still have to load. */
export const isCommandAskedFor = signal(false);

export function openTasks(): void {
  showSection('tasks');
  isCommandAskedFor.value = true;
}
