/** How the modes that change no files say so, and the one line that follows a reply, about what could come next. */

import { actionTarget, type FileActionRecord, firstNonEmpty, normalizeActions } from '../changes/actions.ts';
import { type ComposerMode, getComposerModeMeta } from '../prompt/modes.ts';
import { isAboutOutput, type Subject } from '../prompt/subject.ts';
import type { Wish } from '../prompt/wish.ts';

/** The answer to a prompt that its mode cannot carry out. */
export function buildNonAgentModeSwitchToAgentReply(mode: ComposerMode): string {
  const { label, purpose, limitation } = getComposerModeMeta(mode);
  return [
    `You're in **${label}** mode.`,
    '',
    `In this mode I ${purpose}, but this mode **${limitation}**.`,
    '',
    'Your message looks like you want implementation work — creating, editing, or updating files in this workspace.',
    '',
    'Switch to **Agent** mode in the composer picker below, then send the same message again.',
    '',
    '[log: Tip: Ask for explanations · Plan for structured approaches · Debug for diagnose + Review & Apply fixes · Agent for scaffolds and broad builds.]',
  ].join('\n');
}

/** Says below a reply why its suggestions were not applied, unless the reply says so itself. */
export function appendAskModeGuidanceFooter(reply: string, mode: ComposerMode): string {
  const text = reply.trim();
  const saysSo = /switch to.*agent/i.test(text) && /\b(?:ask|plan|debug)\s+mode\b/i.test(text);
  if (!text || saysSo) return text;
  const { label, purpose, limitation } = getComposerModeMeta(mode);
  const refusal = limitation || "can't edit your files";
  return `${text}\n---\n\n**${label} mode** — I can ${purpose}, but I **${refusal}**.\n\nTo apply these suggestions, switch to **Agent** mode in the composer below and send your message again.`;
}

/** Where no file can be changed, the texts that the agent has for them stand in its reply, to be copied. */
export function appendFileTexts(reply: string, actions: readonly FileActionRecord[]): string {
  const files = normalizeActions(actions).map((action) => {
    const name = actionTarget(action);
    const text = firstNonEmpty(action, [
      'content',
      'new_snippet',
      'new_code_block',
      'new_text',
      'replacement',
    ]);
    const longest = Math.max(2, ...[...text.matchAll(/`+/g)].map(([ticks]) => ticks.length));
    const fence = '`'.repeat(longest + 1);
    const language = /\.(\w+)$/.exec(name)?.[1] ?? '';
    return text ? `**${name}**\n\n${fence}${language}\n${text}\n${fence}` : `**${name}**`;
  });
  if (!files.length) return reply;
  const said = [reply.trim(), 'Only the desktop app changes files, so nothing was written:', ...files];
  return said.filter(Boolean).join('\n\n');
}

// ---- what could come next

export interface OfferedTurn {
  readonly subject?: Subject | undefined;
  readonly wish: Wish;
  readonly hadImages: boolean;
  /** A command did not run: the person or a rule did not let it. */
  readonly wasRefused: boolean;
  /** Changes wait for the person's review. */
  readonly isOffered: boolean;
  /** Some were written. */
  readonly hasWritten: boolean;
  /** The workspace has rules of its own for replies. */
  readonly hasProjectRules: boolean;
  /** Name of the file on show in the editor; empty when there is none. */
  readonly activeFile: string;
}

/** One line about what the agent could do next; empty where the reply offers something itself or none is due. */
export function followUpOffer(
  reply: string,
  { subject, wish, hadImages, wasRefused, isOffered, hasWritten, hasProjectRules, activeFile }: OfferedTurn,
): string {
  const isAnswer = wish.isQuestion && !isAboutOutput(subject);
  if (!reply.trim() || isAnswer || hadImages || wasRefused || hasProjectRules) return '';
  if (/if you want|i can also/i.test(reply)) return '';
  if (isAboutOutput(subject) && subject.hasFailed) {
    if (isOffered) return 'Apply the fix, then press F5 again.';
    return 'If you want, switch to Agent and ask me to apply a minimal patch, then press F5 again.';
  }
  if (isAboutOutput(subject)) {
    return 'If you want, I can help with run arguments, logging, or a debug breakpoint next.';
  }
  if (isOffered) return 'If you want, I can explain the chosen edits before you apply them.';
  if (!hasWritten) return '';
  const file = activeFile && `\`${activeFile}\` or `;
  return `If you want, I can also go deeper on ${file}the next change you have in mind.`;
}
