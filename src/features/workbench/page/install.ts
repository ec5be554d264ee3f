/*
 * Starts the load of the version without waiting for it, sets up the following of the focus, and
 * adds four commands under the ids that the rows in keymap.ts name, so that an id changed only
 * here leaves its chord without effect.
 */
import { hasFolder } from '../../workspace/page/folder.ts';
import { loadVersion } from './brand.tsx';
import { addCommands } from './commands.ts';
import { followFocus, goAround } from './focus.ts';
import { toggleAssistantPanelMaxWidth, togglePrimarySidebar } from './layout.ts';

export function installLayout(): void {
  void loadVersion();
  followFocus();
  addCommands(
    {
      id: 'toggle-primary-sidebar',
      label: 'Toggle Primary Side Bar',
      needsDesktop: true,
      enabled: hasFolder,
      run: togglePrimarySidebar,
    },
    { id: 'next-part', label: 'Focus Next Part', run: () => goAround(1) },
    { id: 'previous-part', label: 'Focus Previous Part', run: () => goAround(-1) },
    {
      id: 'maximize-ai-panel',
      label: 'Maximize / restore AI panel',
      enabled: hasFolder,
      run: toggleAssistantPanelMaxWidth,
    },
  );
}
