/** Whether the suggestions stand in the editors' place. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { focusEditor } from '../../editor/page/go-to.ts';
import { showStatus } from '../../status/page/status.ts';

const open = signal(false);
export const isOpen: ReadonlySignal<boolean> = open;

export function openEditorSuggestions(): void {
  open.value = true;
  focusEditor('primary');
  showStatus('Suggestions opened');
}

export const hideEditorSuggestions = (): void => void (open.value = false);

/** Text, caret and scroll are as they were. */
export function closeEditorSuggestions(): void {
  hideEditorSuggestions();
  focusEditor('primary');
}
