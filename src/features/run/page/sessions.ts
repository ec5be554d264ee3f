/** What the "Output" tab can show: the last run, the last task, the last package. What runs ends with the window. */
import { computed, type Signal, signal } from '@preact/signals';
import { holdWindow } from '../../../shell/page/window.ts';
import type { Tone } from '../../../ui/controls.tsx';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { goThereOrBack } from '../../workbench/page/focus.ts';
import { showPanel } from '../../workbench/page/panel.ts';
import type { Console } from './console.ts';

export interface Badge {
  readonly tone: Tone;
  readonly label: string;
}

export interface Session {
  readonly name: string;
  readonly output: Console;
  readonly badge: Signal<Badge>;
  /** Where a program runs that one can answer and stop. */
  readonly program?: RunningProgram;
  /** Asks the agent about the output. */
  readonly ask?: () => Promise<void>;
}

interface RunningProgram {
  /** From when it was asked for until its end. */
  readonly isActive: Signal<boolean>;
  stop(): Promise<void>;
  /** What the person knows it by. */
  title(): string;
}

const all = signal<readonly Session[]>([]);
const chosen = signal<Session | undefined>(undefined);
/** Those that have said something. */
export const sessions = computed(() => all.value.filter(({ output }) => output.lastLines.value !== ''));
export const shownSession = computed(
  () => sessions.value.find((session) => session === chosen.value) ?? sessions.value[0],
);

export function addSession<S extends Session>(session: S): S {
  all.value = [...all.peek(), session];
  return session;
}

const running = () => all.peek().flatMap(({ program }) => (program?.isActive.peek() ? program : []));

holdWindow({
  isUnsaved: () => running().length > 0,
  leave() {
    const titles = running().map((program) => program.title());
    if (!titles.length) return true;
    const are = titles.length === 1 ? 'is' : 'are';
    return confirm({
      title: titles.length === 1 ? 'End the running program?' : 'End the running programs?',
      message: `${new Intl.ListFormat('en').format(titles)} ${are} still running and would end with this window.`,
      confirmLabel: 'End',
      danger: true,
      unasked: true,
    });
  },
});

export function showOutput(session: Session): void {
  chosen.value = session;
  showPanel('output');
}

const ANSWER = '.output-input';

/** Shows it and takes the keyboard to the line in which one answers its program; from there it goes back. */
export const answerProgram = (session: Session): boolean =>
  goThereOrBack(ANSWER, () => {
    showOutput(session);
    // Once it is drawn.
    setTimeout(() => document.querySelector<HTMLElement>(ANSWER)?.focus());
  });
