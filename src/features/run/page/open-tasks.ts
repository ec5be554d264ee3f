/** Ways to the tasks, known before their section has loaded. */
import { signal } from '@preact/signals';
import { showSection } from '../../workbench/page/layout.ts';

/**
 * What had the keyboard when somebody asked for the tasks. From there it goes to the line for a command, which may still have
 * to load.
 */
export const askedFrom = signal<Element | null>(null);

export function openTasks(): void {
  showSection('tasks');
  askedFrom.value = document.activeElement;
}
