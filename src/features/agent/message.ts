/** The words in which a prompt leaves for the agent: the person's own, and rules that go with its kind. */

import { type ComposerMode, getComposerModeMeta } from '../prompt/modes.ts';
import { promptWantsWebSearch } from '../prompt/needs.ts';
import type { Wish } from '../prompt/wish.ts';

export interface MessageRules {
  readonly wish: Wish;
  readonly mode: ComposerMode;
  /** Whether the run may change files. */
  readonly canChangeFiles: boolean;
  /** In a tab of the platform's website no mode could. */
  readonly inBrowser?: boolean;
  readonly hadImages: boolean;
  /** The workspace holds an `index.html` or a `style.css`. */
  readonly hasWebPage: boolean;
}

export function messageFor(prompt: string, rules: MessageRules): string {
  const text = prompt.trim();
  const rule = ruleFor(text, rules);
  if (rule) return `${text}\n\n${rule}`;
  const mayChangeFiles = rules.canChangeFiles && !rules.wish.isQuestion;
  return rules.hasWebPage && mayChangeFiles ? withWebRules(text) : text;
}

function ruleFor(text: string, { wish, mode, canChangeFiles, inBrowser, hadImages }: MessageRules): string {
  if (promptWantsWebSearch(text)) return '';
  if (canChangeFiles && mode === 'agent') return '';
  if (!canChangeFiles) {
    if (wish.isQuestion) return '';
    const way = inBrowser ? 'use the Quorvia desktop app' : 'switch to Agent mode';
    return `[${getComposerModeMeta(mode).label} mode] Answer with explanations and suggested code in markdown only. Do NOT create, edit, or apply file changes. If the user wants implementation, tell them to ${way} to apply changes to their workspace. Stay on the user's topic — do not bring up unrelated auth, sellers, or ecommerce features.`;
  }
  if (hadImages) {
    return 'The user attached image(s). Analyze the visual content directly (UI, text, layout, errors, labels). Describe what you see and answer their question. Do not reply with generic guidance about code changes unless they explicitly asked for implementation help.';
  }
  if (!wish.isQuestion || !/\b(?:how to|how do|explain|guide)\b/i.test(text)) return '';
  return 'Answer as a practical step-by-step guide first. Do not return structured file-action JSON unless I explicitly ask you to generate or apply code changes. Stay on topic; do not invent unrelated auth/seller/ecommerce advice.';
}

const WEB_RULES = `IMPORTANT WEB RULES (must follow):
- Return structured file actions only (create_file, apply_edit, or write_full_file for ≤500-line files); do not answer with chat-only text.
- If style.css exists or is created, ensure index.html includes <link rel="stylesheet" href="style.css"> in <head>.
- If index.html does not exist, create it and include the stylesheet link.
- Do not ask the user to do manual linking; perform the edit directly in actions.`;

/** A prompt about looks, in a workspace with a web page, gets the rules for linking its style sheet. */
function withWebRules(prompt: string): string {
  const text = prompt.trim();
  return /css|style|design|ui/i.test(text) ? `${text}\n\n${WEB_RULES}` : text;
}
