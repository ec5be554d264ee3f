/** Helps while one types; what it takes loads once there is an editor to type in. */
import { whenEditorsExist } from '../../editor/page/editors.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addSettingsPane } from '../../workbench/page/places.ts';
import { GhostCard, geminiNextSuggestEnabled } from './ghost-switch.tsx';

/**
 * Pane and command are there at once, while the two modules behind them wait for an editor.
 */
export function installCompletion(): void {
  addSettingsPane({ panel: 'agent', id: 'ghost-text', label: 'While typing', order: 20, view: GhostCard });
  addCommands({
    id: 'suggest-next',
    label: 'Ghost suggest',
    run() {
      // Read at each run, so the switch takes effect without installing the command anew.
      if (!geminiNextSuggestEnabled.peek())
        return showStatus('Enable Ghost suggest in Settings → Agents & AI');
      whenEditorsExist(async () => (await import('./ghost-text.ts')).suggestNow());
    },
  });
  whenEditorsExist(async (editors) => {
    // Both modules load side by side, and nothing is registered until both have come: if one
    // import fails, neither the offers nor the ghost text start.
    const [{ registerOffers }, { installGhostText }] = await Promise.all([
      import('./offers.ts'),
      import('./ghost-text.ts'),
    ]);
    registerOffers();
    installGhostText(editors);
  });
}
