/** Puts quick open and the command palette into the workbench. */
import { addCommands } from '../../workbench/page/commands.ts';
import { showCommandPalette } from './palette.tsx';
import { showQuickOpen } from './quick-open.tsx';
import { followOpenedFiles } from './recent-files.ts';

export function installQuickOpen(): void {
  followOpenedFiles();
  addCommands(
    { id: 'quick-open', label: 'Quick Open', needsDesktop: true, run: showQuickOpen },
    { id: 'open-command-palette', label: 'Command Palette', run: showCommandPalette },
  );
}
