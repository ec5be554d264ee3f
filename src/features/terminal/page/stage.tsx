/** The terminals in the bottom panel: the active one's screen, and a list beside it once there are several. */
import { Hexagon, SquareTerminal, Trash2 } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { Places } from '../../workbench/page/part.tsx';
import { terminalItems } from '../../workbench/page/places.ts';
import { ScreenView } from './screen-view.tsx';
import { canShowTerminals } from './session.ts';
import { activate, activeTerminal, closeTerminal, isOnShow, selectTerminal, terminals } from './terminals.ts';

export function TerminalStage() {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the screens take the keyboard by themselves
    <div class="terminal-stage" onMouseDown={typeThere}>
      <div class="terminal-columns">
        <div id="terminalSessionStage" class="terminal-screens">
          {canShowTerminals.value &&
            terminals.value.map((terminal) => (
              <ScreenView
                key={terminal.id}
                of={terminal}
                hidden={!isOnShow(terminal)}
                onFocusIn={() => activate(terminal)}
              />
            ))}
        </div>
        {terminals.value.length > 1 && <TerminalList />}
      </div>
      {/* Always as high: a terminal that changes its size draws its prompt again. */}
      {terminalItems.value.length > 0 && (
        <footer class="terminal-foot">
          <Places of={terminalItems.value} isSmall />
        </footer>
      )}
    </div>
  );
}

/** A press beside the screens, or where one is still to come: what is typed now is meant for a shell. */
function typeThere(event: MouseEvent): void {
  if ((event.target as Element).closest('.xterm, button, input')) return;
  event.preventDefault();
  activeTerminal.peek()?.focus();
}

/** The list is narrow, and long commands mostly differ at their end: the host, the file. */
function inShort(command: string): string {
  const plain = command.replace(/^\S*\//, '');
  if (plain.length <= 17) return plain;
  return `${plain.split(' ')[0]!.slice(0, 6)} …${plain.slice(-9)}`;
}

function TerminalList() {
  return (
    <ul id="terminalSessionList" class="terminal-list" aria-label="Terminals">
      {terminals.value.map((terminal) => {
        const Icon = terminal.profile === 'js-debug' ? Hexagon : SquareTerminal;
        return (
          <li
            key={terminal.id}
            class="terminal-row"
            onKeyDown={(event) => event.key === 'Delete' && closeTerminal(terminal)}
          >
            <button
              type="button"
              class="terminal-name row"
              aria-current={terminal === activeTerminal.value}
              aria-label={terminal.label.value}
              data-tip={terminal.label.value}
              onClick={() => selectTerminal(terminal)}
            >
              <Icon size={14} />
              <span class="cut">{inShort(terminal.label.value)}</span>
            </button>
            <IconButton
              icon={Trash2}
              label="Kill (Delete)"
              size={14}
              onClick={() => closeTerminal(terminal)}
            />
          </li>
        );
      })}
    </ul>
  );
}
