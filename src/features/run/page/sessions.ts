/** What the "Output" tab can show: the last run and the last task. */
import { computed, type Signal, signal } from '@preact/signals';
import type { Tone } from '../../../ui/controls.tsx';
import { showPanel } from '../../workbench/page/panel.ts';
import type { Console } from './console.ts';

export interface Badge {
  readonly tone: Tone;
  readonly label: string;
}

export interface Session {
  readonly name: string;
  readonly output: Console;
  /** From when it was asked for until its end. */
  readonly isActive: Signal<boolean>;
  readonly badge: Signal<Badge>;
  stop(): Promise<void>;
  /** Asks the agent about the output. */
  readonly ask?: () => Promise<void>;
}

const all = signal<readonly Session[]>([]);
const chosen = signal<Session | undefined>(undefined);
/** Those that have said something. */
export const sessions = computed(() => all.value.filter(({ output }) => output.lastLines.value !== ''));
export const shownSession = computed(
  () => sessions.value.find((session) => session === chosen.value) ?? sessions.value[0],
);

export function addSession(session: Session): Session {
  all.value = [...all.peek(), session];
  return session;
}

export function showOutput(session: Session): void {
  chosen.value = session;
  showPanel('output');
}
