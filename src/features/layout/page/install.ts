/*
 * Offers the side bar and the AI panel's width as commands, which are added once `installLayout`
 * is called.
 */
import { addCommands } from '../../commands/page/commands.ts';
import { toggleAssistantPanelMaxWidth, togglePrimarySidebar } from './layout.ts';

export function installLayout(): void {
  addCommands(
    { id: 'toggle-primary-sidebar', label: 'Toggle Primary Side Bar', run: togglePrimarySidebar },
    { id: 'maximize-ai-panel', label: 'Maximize / restore AI panel', run: toggleAssistantPanelMaxWidth },
  );
}
