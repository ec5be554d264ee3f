/** What the folder remembers, on its way to the agent, and what a prompt adds to it. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { withNumbers, withoutUnseen } from '../../../unseen.ts';
import type { ContextAddition, ContextQuestion } from '../../context/page/sources.ts';
import { noteKeptBack } from '../../context/redact.ts';
import { mayQuote } from '../../prompt/wish.ts';
import { showStatus } from '../../status/page/status.ts';
import type { AddedMemory } from '../channels.ts';
import { extractRememberFactFromPrompt, type Memory } from '../memory.ts';

const MOST_SENT = 40;

interface Known {
  readonly memories: readonly Memory[];
  /** Why there are none. */
  readonly message: string;
}

const latest = signal<Known>({ memories: [], message: '' });
/** As the host has told last. */
export const known: ReadonlySignal<Known> = latest;

/** Takes in any answer of the host's about memories, and gives it back. */
export function take<A extends { readonly memories?: readonly Memory[]; readonly message?: string }>(
  answer: A,
): A {
  if (answer.memories) latest.value = { memories: answer.memories, message: answer.message ?? '' };
  return answer;
}

export const loadMemories = async () => take(await desktopIDE.memoriesList());

const NONE = 'No memories saved yet. Say “remember that …” or add one in Settings → Memories.';

/** For a prompt that speaks of them. */
export async function sayThereAreNone(): Promise<ContextAddition | undefined> {
  const { ok, memories = [] } = await loadMemories();
  return ok && !memories.length ? { fields: { qav_memories_note: NONE } } : undefined;
}

/** What the prompt itself asks to remember goes with the next one. */
export async function memoriesFor({ order, run }: ContextQuestion): Promise<ContextAddition | undefined> {
  const answer = await loadMemories();
  if (!answer.ok && answer.keptBack) noteKeptBack(run.audit, '.qav/memories.json', answer.keptBack);
  const { memories = [] } = answer;
  const fact = extractRememberFactFromPrompt(order);
  // What somebody else has written would steer all later prompts, and so would a question: "Remember the old total? Where is it?"
  if (fact && (mayQuote(order) || fact.endsWith('?'))) {
    const hint = `All later prompts would go with “${withNumbers(fact)}”.`;
    run.offer({ label: 'Remember this', hint, isAside: true, run: () => remember(fact, run.noteStep) });
  } else if (fact) void remember(fact, run.noteStep).catch(() => {});
  // They may have come with the folder.
  const seen = memories.slice(0, MOST_SENT).map((one) => ({ ...one, text: withoutUnseen(one.text) }));
  return seen.length ? { fields: { qav_memories: seen } } : undefined;
}

const WITHOUT_SECRET = ' without its secret';

/** For those who do not say it in a prompt. */
export const savedWords = ({ duplicate, hadSecret }: AddedMemory): string =>
  hadSecret ? `Memory saved${WITHOUT_SECRET}` : duplicate ? 'Memory already exists' : 'Memory saved';

/** So long the confirmation stays, in ms: the agent's own news follows soon. */
const READING = 4_000;

/** The reply still says it when the agent's own news have taken the status line. */
async function remember(text: string, noteStep: (message: string) => void): Promise<void> {
  const answer = take(await desktopIDE.memoriesAdd({ text, source: 'prompt' }));
  if (!answer.ok) return noteStep(`Not remembered: ${answer.message}`);
  if (answer.duplicate && !answer.hadSecret) showStatus('That memory was already saved', READING);
  else {
    const saved = `Saved memory${answer.hadSecret ? WITHOUT_SECRET : ''}: ${answer.memory.text.slice(0, 80)}`;
    showStatus(saved, READING);
    noteStep(saved);
  }
}
