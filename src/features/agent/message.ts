/** The words in which a prompt leaves for the agent: the person's own, and what holds in a mode that changes no files. */
import { canApplyAiFileMutations, type FileGate, getComposerModeMeta } from '../prompt/modes.ts';
import type { Wish } from '../prompt/wish.ts';

export function messageFor(prompt: string, { isQuestion }: Wish, gate: FileGate): string {
  const text = prompt.trim();
  if (canApplyAiFileMutations(gate) || isQuestion) return text;
  // In a tab of the platform's website no mode could.
  const way = gate.inBrowser ? 'use the Quorvia desktop app' : 'switch to Agent mode';
  return `${text}\n\n[${getComposerModeMeta(gate.mode).label} mode] Answer with explanations and suggested code in markdown only. Do NOT create, edit, or apply file changes. If the user wants implementation, tell them to ${way} to apply changes to their workspace.`;
}
