/** Puts the terminals into the bottom panel. */
import { effect, untracked } from '@preact/signals';
import { holdWindow } from '../../../shell/page/window.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { goThere } from '../../workbench/page/focus.ts';
import { bottomPanel, hidePanel } from '../../workbench/page/panel.ts';
import { addPanelTab } from '../../workbench/page/places.ts';
import { addTaker } from '../../workspace/page/taken-up.ts';
import { TerminalActions } from './actions.tsx';
import { findOnScreen } from './session.ts';
import { TerminalStage } from './stage.tsx';
import {
  areTerminalsBusy,
  closeTerminal,
  openTerminal,
  releaseKeyboard,
  showTerminal,
  showTerminalBeside,
  splitTerminal,
  stillRunning,
  terminals,
  terminalToOpen,
} from './terminals.ts';

/**
 * A function, so that the number of terminals is looked at when the commands are, and not once at
 * installation.
 */
const areSeveral = () => terminals.value.length > 1;

/**
 * Registers the tab, the commands and the window's checks, and starts an effect that is never
 * disposed here. It is meant to run once for a page.
 */
export function installTerminals(): void {
  addPanelTab({
    id: 'terminal',
    label: 'Terminal',
    order: 30,
    view: TerminalStage,
    actions: TerminalActions,
    onChoose: showTerminal,
  });
  addCommands(
    {
      id: 'toggle-terminal',
      label: 'Toggle Terminal Panel',
      // Beside a program's output the chord means the terminal: the command that follows would land in the text.
      run: () => (bottomPanel.peek() === 'terminal' ? hidePanel() : goThere(showTerminal)),
    },
    { id: 'new-terminal', label: 'New Terminal', run: () => openTerminal() },
    { id: 'split-terminal', label: 'Split Terminal', run: () => splitTerminal() },
    { id: 'close-terminal', label: 'Kill Terminal', run: () => closeTerminal() },
    { id: 'show-terminal', label: 'Show Terminal Panel', run: () => goThere(showTerminal) },
    { id: 'terminal-find', label: 'Find in Terminal', run: findOnScreen },
    { id: 'next-terminal', label: 'Next Terminal', enabled: areSeveral, run: () => showTerminalBeside(1) },
    {
      id: 'previous-terminal',
      label: 'Previous Terminal',
      enabled: areSeveral,
      run: () => showTerminalBeside(-1),
    },
  );

  // Runs at once and again whenever the bottom panel changes. Any open tab calls terminalToOpen,
  // not only the terminal's own; a hidden panel gives up the keyboard. Without untracked, each
  // signal that those two read would run this again, for example when a terminal is closed while
  // the panel stays as it is.
  effect(() => {
    untracked(bottomPanel.value ? terminalToOpen : releaseKeyboard);
  });
  // The functions themselves are handed over, not their results, so the answer can be that of the
  // moment when somebody asks.
  holdWindow({ isUnsaved: areTerminalsBusy, wouldEnd: stillRunning });
  addTaker(areTerminalsBusy);
}
