/** The words in which a prompt leaves for the agent: the person's own, and what holds in a mode that changes no files. */
import { type ComposerMode, getComposerModeMeta } from '../prompt/modes.ts';
import type { Wish } from '../prompt/wish.ts';

export interface MessageRules {
  readonly wish: Wish;
  readonly mode: ComposerMode;
  /** Whether the run may change files. */
  readonly canChangeFiles: boolean;
  /** In a tab of the platform's website no mode could. */
  readonly inBrowser?: boolean;
}

export function messageFor(prompt: string, { wish, mode, canChangeFiles, inBrowser }: MessageRules): string {
  const text = prompt.trim();
  if (canChangeFiles || wish.isQuestion) return text;
  const way = inBrowser ? 'use the Quorvia desktop app' : 'switch to Agent mode';
  return `${text}\n\n[${getComposerModeMeta(mode).label} mode] Answer with explanations and suggested code in markdown only. Do NOT create, edit, or apply file changes. If the user wants implementation, tell them to ${way} to apply changes to their workspace.`;
}
