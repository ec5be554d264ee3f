/** The terminals in the bottom panel: the active one's screen, and a list beside it once there are several. */
import './terminal.css';
import { Hexagon, SquareTerminal, Trash2 } from 'lucide-preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { Places } from '../../workbench/page/part.tsx';
import { terminalItems } from '../../workbench/page/places.ts';
import { canShowTerminals, type Terminal } from './session.ts';
import { activeTerminal, closeTerminal, selectTerminal, terminals } from './terminals.ts';

export function TerminalStage() {
  return (
    <div class="terminal-stage">
      <div class="terminal-columns">
        <div id="terminalSessionStage" class="terminal-screens">
          {canShowTerminals.value &&
            terminals.value.map((terminal) => <TerminalScreen key={terminal.id} terminal={terminal} />)}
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

function TerminalScreen({ terminal }: { terminal: Terminal }) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // Tells of every change of size, and of the first moment that there is one.
    const observer = new ResizeObserver(([entry]) => {
      if (entry!.contentRect.height > 0) terminal.fitInto(element.current!);
    });
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [terminal]);
  return <div ref={element} class="terminal-screen" hidden={terminal !== activeTerminal.value} />;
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
              class="terminal-name"
              aria-current={terminal === activeTerminal.value}
              onClick={() => selectTerminal(terminal)}
            >
              <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
              <span>{terminal.label}</span>
            </button>
            <IconButton
              icon={Trash2}
              label="Kill (Delete)"
              size={13}
              onClick={() => closeTerminal(terminal)}
            />
          </li>
        );
      })}
    </ul>
  );
}
