/** What the bottom panel's bar offers while it shows the terminals. */
import { ChevronDown, Columns2, Plus, Settings, Trash2 } from 'lucide-preact';
import { Chip, IconButton } from '../../../ui/controls.tsx';
import { openMenu } from '../../../ui/menu.tsx';
import { showStatus } from '../../status/page/status.ts';
import { findCommand, runCommand } from '../../workbench/page/commands.ts';
import { panelState } from '../../workbench/page/places.ts';
import { PROFILES } from '../profiles.ts';
import {
  activeTerminal,
  closeTerminal,
  defaultProfile,
  openTerminal,
  setDefaultProfile,
  splitTerminal,
  terminals,
} from './terminals.ts';

/**
 * The buttons beside the terminals' tabs. They hold no state of their own: each acts through the
 * functions of the terminals, and the chip reads their signals while it renders, so it changes as
 * shells start and end.
 */
export function TerminalActions() {
  // One running terminal among several is enough for 'running'. With no terminal at all it says
  // 'stopped'.
  const isRunning = terminals.value.some((terminal) => terminal.isRunning.value);
  return (
    <>
      {!panelState.value && <Chip>{isRunning ? 'running' : 'stopped'}</Chip>}
      <IconButton icon={Plus} label="New terminal" onClick={() => openTerminal()} />
      <IconButton
        icon={ChevronDown}
        label="New terminal, choose profile"
        aria-haspopup="menu"
        onClick={(event) => openNewMenu(event.currentTarget)}
      />
      <IconButton
        id="terminalSplitBtn"
        icon={Columns2}
        label="Split terminal"
        onClick={() => splitTerminal(activeTerminal.peek()?.profile)}
      />
      <IconButton
        id="terminalDeleteBtn"
        icon={Trash2}
        label="Kill terminal"
        onClick={() => closeTerminal()}
      />
      {findCommand('open-settings') && (
        <IconButton
          id="terminalSettingsBtn"
          icon={Settings}
          label="Terminal settings"
          onClick={() => runCommand('open-settings')}
        />
      )}
    </>
  );
}

/**
 * Lists the profiles first, then the split and the way to the second menu, which opens at the same
 * button.
 */
function openNewMenu(button: Element): void {
  openMenu(
    button,
    [
      ...PROFILES.map(({ id, name }) => ({
        label: name,
        // Choosing a profile here does two things: it becomes the default, and a terminal opens
        // with it. To change the default without a new terminal there is the other menu.
        run() {
          setDefaultProfile(id);
          openTerminal(id);
        },
      })),
      'separator',
      { label: 'Split Terminal', run: () => splitTerminal() },
      { label: 'Select Default Profile', run: () => openProfileMenu(button) },
    ],
    { label: 'New terminal', place: 'below-end' },
  );
}

/**
 * Marks the present default. It is read with peek, once, when the menu opens.
 */
function openProfileMenu(button: Element): void {
  openMenu(
    button,
    PROFILES.map(({ id, name }) => ({
      label: name,
      checked: id === defaultProfile.peek(),
      // Opens no terminal, so the status line is what tells the person that the choice has been
      // taken.
      run() {
        setDefaultProfile(id);
        showStatus(`Default terminal profile set to ${id}`);
      },
    })),
    { label: 'Default profile', place: 'below-end' },
  );
}
