/** Gives the agent what the folder remembers, and the person the places to see and change it. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { promptText } from '../../composer/page/composer.ts';
import { addContextSource } from '../../context/page/sources.ts';
import { resolveFocusedMonacoEditor } from '../../editor/page/editors.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands, runCommand } from '../../workbench/page/commands.ts';
import { addSettingsPane } from '../../workbench/page/places.ts';
import { QAV_MEMORY_TEXT_MAX } from '../memory.ts';
import { memoriesFor, savedWords, sayThereAreNone, take } from './memories.ts';
import { MemoriesPane } from './pane.tsx';

/**
 * Both sources load the list through `take`, so a prompt that uses them also refreshes what the
 * pane shows.
 */
export function installMemories(): void {
  addContextSource('@memories', sayThereAreNone);
  addContextSource('memories', memoriesFor);
  addSettingsPane({ panel: 'memories', id: 'memories', label: 'Memories', order: 10, view: MemoriesPane });
  addCommands(
    {
      id: 'manage-memories',
      label: 'Manage Memories',
      run: () => runCommand('open-settings-panel', { panel: 'memories' }),
    },
    { id: 'save-memory', label: 'Save Memory from Selection', run: saveSelection },
  );
}

/**
 * The selection in the focused editor comes first; where it is missing or blank, the trimmed text
 * of the composer is saved instead.
 */
async function saveSelection(): Promise<void> {
  const editor = resolveFocusedMonacoEditor();
  const selection = editor?.getSelection();
  const selected = selection && editor?.getModel()?.getValueInRange(selection).trim();
  // Blanks go before the cut, so they use up nothing of QAV_MEMORY_TEXT_MAX; a longer text loses
  // its end without notice.
  const text = (selected || promptText.peek().trim()).slice(0, QAV_MEMORY_TEXT_MAX);
  if (!text) return showStatus('Select text or type a fact first');
  // `take` publishes the list if the answer brings one, so an open pane shows the new memory
  // without loading again.
  const answer = take(await desktopIDE.memoriesAdd({ text, source: 'command' }));
  if (!answer.ok) return showStatus(answer.message || 'Could not save memory');
  showStatus(savedWords(answer));
}
