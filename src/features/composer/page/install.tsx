/*
 * Hooks the composer into the workbench at start: its first mode, the image overlay, the welcome
 * note and three commands. The commands and the note share the prompt's text with the composer
 * through promptText, so a prompt that is set before a project is open shows up in the note.
 * Generate Feature writes a ready prompt there and withdraws it if it is left untouched.
 */
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { goThere } from '../../workbench/page/focus.ts';
import { assistantOpen } from '../../workbench/page/layout.ts';
import { addOverlay, addWelcomeNote } from '../../workbench/page/places.ts';
import { hasFolder } from '../../workspace/page/folder.ts';
import { openComposer, promptText, setMode } from './composer.ts';
import { ImagePreview } from './image-preview.tsx';
import { toggleModeMenu } from './mode-picker.tsx';
import { followSearchIndex } from './search-index.tsx';

export function installComposer(): void {
  setMode('agent');
  // The index status comes over the desktop bridge, so without one there is nothing to follow.
  if (hasDesktop) followSearchIndex();
  addOverlay({ id: 'image-preview', label: 'Image', order: 10, view: ImagePreview });
  addWelcomeNote({ id: 'prompt', label: 'Prompt', order: 10, view: WaitingPrompt });
  addCommands(
    { id: 'focus-ai', label: 'Focus AI Chat', enabled: hasFolder, run: focusComposer },
    { id: 'generate-feature', label: 'Generate Feature', enabled: hasFolder, run: startFeature },
    {
      id: 'choose-composer-mode',
      needsDesktop: true,
      label: 'Choose Composer Mode',
      enabled: () => assistantOpen.value,
      run: toggleModeMenu,
    },
  );
}

function focusComposer(): void {
  goThere(openComposer);
  showStatus('AI chat focused (Ctrl/Cmd+L)');
}

/** Readies a prompt for a feature; one that is being written stays. */
function startFeature(): void {
  const file = currentDocument.peek()?.name ?? 'current file';
  setMode('agent');
  // Spaces and line breaks alone do not count as a prompt and are overwritten. The mode has
  // changed to Agent by now in either case.
  if (promptText.peek().trim()) return openComposer();
  const ready = `Generate a production-ready feature for ${file} with implementation, validation, and tests.`;
  promptText.value = ready;
  openComposer({ isSelected: true });
  takeBackUnused(ready);
}

/** Who pressed the chord by mistake goes back to the text, and the next prompt begins with their own words. */
function takeBackUnused(ready: string): void {
  // Focus landing anywhere but in an editor leaves the listener waiting. The first focus in an
  // editor removes it, whatever the prompt then holds.
  const look = ({ target }: Event) => {
    if (!(target as Element).closest('.monaco-editor')) return;
    document.removeEventListener('focusin', look);
    // Only an exact match is cleared: one added letter makes the prompt the person's own.
    if (promptText.peek() === ready) promptText.value = '';
  };
  document.addEventListener('focusin', look);
}

function WaitingPrompt() {
  // Reading the signal's value while drawing makes the note come and go with the prompt.
  if (!promptText.value.trim()) return null;
  return <p class="welcome-note">A prompt is ready. Open a project to review and run it.</p>;
}
