import { loadVersion } from './brand.tsx';
import { addCommands } from './commands.ts';
import { followFocus } from './focus.ts';
import { toggleAssistantPanelMaxWidth, togglePrimarySidebar } from './layout.ts';

export function installLayout(): void {
  void loadVersion();
  followFocus();
  addCommands(
    {
      id: 'toggle-primary-sidebar',
      label: 'Toggle Primary Side Bar',
      needsDesktop: true,
      run: togglePrimarySidebar,
    },
    { id: 'maximize-ai-panel', label: 'Maximize / restore AI panel', run: toggleAssistantPanelMaxWidth },
  );
}
