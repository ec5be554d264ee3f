/** Where a line for a shell runs: the task of the person, and each server that the agent has left running. */
import { signal } from '@preact/signals';
import type { Answer } from '../../../bridge/channel.ts';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { mayStart } from '../../consent/page/ask.tsx';
import { showFailure, showStatus } from '../../status/page/status.ts';
import type { RunEnd, ScreenSize } from '../channels.ts';
import { createConsole } from './console.ts';
import { addSession, type Badge, chooseOutput, offerRestart } from './sessions.ts';

interface PlaceOptions {
  readonly kind: 'Task' | 'Server';
  /** What it is called beside other output, from its line. */
  nameOf(command: string): string;
  start(command: string): Promise<Answer<object>>;
  stop(): Promise<Answer<object>>;
  write(text: string): void;
  resize(size: ScreenSize): void;
}

/**
 * `start` and `stop` stay in `host`, as the functions below have the same names and wrap them. The
 * caller passes on what the host reports through `show`, `end` and `outdate`.
 */
export function openPlace({ kind, nameOf, write, resize, ...host }: PlaceOptions) {
  const lower = kind.toLowerCase();
  const isActive = signal(false);
  const badge = signal<Badge>({ tone: 'muted', label: 'Ready' });
  // What is typed while nothing runs is dropped here and does not reach the host.
  const output = createConsole({ onInput: (text) => isActive.peek() && write(text), onSize: resize });
  const command = signal('');
  // The path of a file that has changed since, set by `outdate`; the offer to restart is made from
  // it.
  const changed = signal('');
  const program = { isActive, stop, title: () => command.peek() };
  const session = addSession({
    // A getter, so that the name follows the command and whoever renders it is told of a change.
    get name() {
      return nameOf(command.value);
    },
    output,
    badge,
    program,
    offer: offerRestart(program, changed, () => start(command.peek())),
  });

  async function start(line: string): Promise<void> {
    // Marks the place as active before the first wait, so that Stop and the input are there while
    // the question for consent is still open.
    begin(line);
    badge.value = { tone: 'ok', label: 'Starting…' };
    // A refused consent takes the shape of a failed start, and the one branch below clears up
    // after both.
    const answer = (await mayStart(() => desktopIDE.shellMayStart({ command: line })))
      ? await host.start(line)
      : ({ ok: false, message: 'Not started' } as const);
    if (answer.ok) {
      badge.value = { tone: 'ok', label: 'Running' };
      return showStatus(`${kind} started`);
    }
    isActive.value = false;
    output.end(`[error] ${answer.message}`, 'bad');
    badge.value = { tone: 'danger', label: 'Failed' };
    showFailure(answer.message, `${kind} start failed`);
  }

  // `by` is the word in the brackets: "[task] …" for a start from here, "[agent] …" for one that
  // the agent made.
  function begin(line: string, by = lower): void {
    isActive.value = true;
    command.value = line;
    output.begin(`[${by}] ${line}`);
    chooseOutput(session);
  }

  async function stop(): Promise<void> {
    const answer = await host.stop();
    if (answer.ok) showStopped();
    else showStatus(answer.message || `No active ${lower}`);
  }

  // Reached from `stop` and from `end`, in either order. Whichever comes second finds `isActive`
  // false, so the line and the badge are written once.
  function showStopped(): void {
    showStatus(`${kind} stopped`);
    // It was another window's.
    if (!isActive.peek()) return;
    isActive.value = false;
    output.end(`\n[${lower} stopped]`);
    badge.value = { tone: 'warn', label: 'Stopped' };
  }

  return {
    session,
    start,
    /** The agent has started it, and has nothing more to wait for. */
    showRunning(line: string): void {
      begin(line, 'agent');
      badge.value = { tone: 'ok', label: 'Running' };
    },
    outdate: (path: string) => void (changed.value = path),
    // Text that arrives after the end is dropped, so nothing follows the closing line.
    show: (text: string) => (isActive.peek() ? output.write(text) : undefined),
    end({ code, stopped }: RunEnd): void {
      // The end that is reported after a stop ends here; otherwise it would replace "Stopped" with
      // an exit code.
      if (!isActive.peek()) return;
      if (stopped) return showStopped();
      isActive.value = false;
      // Code 0 leaves the badge at "Ready", as before the first start; code 3 makes it "Exited 3"
      // in red.
      output.end(`\n[${lower} exited: ${code}]`, code === 0 ? 'good' : 'bad');
      badge.value =
        code === 0 ? { tone: 'muted', label: 'Ready' } : { tone: 'danger', label: `Exited ${code}` };
    },
  };
}
