/** The dot at the foot of the window that sums up the host's health checks, and the panel with the details. */
import './health-footer.css';
import { effect, signal, useSignal } from '@preact/signals';
import { useRef } from 'preact/hooks';
import { desktopIDE, hasDesktop } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { afterFirstPaint } from '../../../ui/first-paint.ts';
import { keepPlaced } from '../../../ui/place.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';
import { logDev } from '../../status/page/status.ts';
import { addStatusItem } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { HealthRequest } from '../channels.ts';
import { type CheckLine, checkLines } from '../check-lines.ts';

type State = 'checking' | 'good' | 'attention';
const LABELS: Record<State, string> = {
  checking: 'System Health',
  good: 'System Health · Good',
  attention: 'System Health · Needs attention',
};

/**
 * These stand outside the component because the effect at the start writes them whether or not the
 * panel was ever opened. `state` labels the button, `detail` fills the list.
 */
const state = signal<State>('checking');
const detail = signal<readonly CheckLine[]>([]);

const probe = newest((signal, request: HealthRequest) => desktopIDE.probeSystemHealth(request, signal));

/**
 * A failed probe does not reject: it becomes one line and the state "attention", which lets the
 * callers here drop the promise.
 */
export async function refreshSystemHealthUi(request: HealthRequest = {}): Promise<void> {
  // `state` is left alone, so the button keeps its last verdict during a new run.
  detail.value = [{ text: 'Running checks…', stopsWork: false }];
  try {
    const answer = await probe(request);
    // With no answer there is nothing to show, and both signals stay as they are.
    if (!answer) return;
    // A failure that comes as a value takes the same way as a thrown one.
    if (!answer.ok) throw new Error(answer.message);
    state.value = answer.overall_ok ? 'good' : 'attention';
    detail.value = checkLines(answer.checks, { hasDesktop });
  } catch (error) {
    const text = (error instanceof Error && error.message.trim()) || 'Health probe failed.';
    state.value = 'attention';
    detail.value = [{ text: sanitizeUserFacingMessage(text), stopsWork: true }];
    // The log gets the raw text, the panel the sanitized one.
    logDev({ category: 'system_health', message: text });
  }
}

function HealthFooter() {
  const button = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const isOpen = useSignal(false);
  const letGo = useRef(() => {});
  // Runs on opening and on closing, and first lets go of the last placing. As `letGo` is not reset
  // on closing, the next opening calls the same function again, so it must bear being called
  // twice.
  const follow = ({ newState }: ToggleEvent) => {
    letGo.current();
    isOpen.value = newState === 'open';
    if (!isOpen.value) return;
    letGo.current = keepPlaced(panel.current!, button.current!, 'above-end', 8);
    // Without `isFolderNew`, so opening the panel runs all checks anew.
    void refreshSystemHealthUi();
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        class="health-button"
        data-state={state}
        data-tip="System diagnostics (startup checks)"
        aria-expanded={isOpen.value}
        popovertarget="systemHealthPanel"
      >
        <i aria-hidden="true" />
        {LABELS[state.value]}
      </button>
      <div
        ref={panel}
        id="systemHealthPanel"
        class="menu health-panel"
        popover="auto"
        role="dialog"
        aria-label="System Health"
        onToggle={follow}
      >
        <h2>System Health</h2>
        <ul class="aside" aria-live="polite">
          {detail.value.map(({ text, stopsWork }) => (
            <li key={text} data-issue={stopsWork ? '' : undefined}>
              {text}
            </li>
          ))}
        </ul>
        <footer>
          <button type="button" onClick={() => void refreshSystemHealthUi()}>
            Refresh checks
          </button>
          <button type="button" onClick={() => panel.current!.hidePopover()}>
            Close
          </button>
        </footer>
      </div>
    </>
  );
}

/** By then, in ms, a start is over that its checks would only hold up. */
const AFTER_START = 3_000;

export function installHealth(): void {
  addStatusItem({ id: 'health', label: 'System Health', order: 90, side: 'right', view: HealthFooter });
  const follow = () =>
    effect(() => {
      // Read only to subscribe: a change of folder runs the effect again, and the host then reuses
      // what it knows of the machine.
      void folder.value;
      void refreshSystemHealthUi({ isFolderNew: true });
    });
  // Not every browser tells when it is idle.
  const whenIdle = window.requestIdleCallback ?? setTimeout;
  // Three waits in turn: the first paint, 3000 ms, then an idle moment. Until then the state stays
  // "checking", unless the panel is opened earlier.
  afterFirstPaint(() => setTimeout(() => whenIdle(follow), AFTER_START));
}
