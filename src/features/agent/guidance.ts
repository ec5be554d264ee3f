/**
 * What a prompt may lead to: an answer in words or changed files, and how the modes that change none say so.
 * Also the one line that follows a reply, about what could come next.
 */

import { isImageAnalysisPrompt } from '../context/task-type.ts';
import { type ChatContext, isChatOnlyPrompt } from '../prompt/kinds.ts';
import { promptHasFileAtMention } from '../prompt/mentions.ts';
import { type ComposerMode, getComposerModeMeta } from '../prompt/modes.ts';
import { isAskQavRunFailurePrompt, isAskQavRunPrompt } from './ask-output.ts';

const ABOUT_IMAGE =
  /\b(?:attached image|this image|the image|screenshot|see attached|what is in the image|what's in the image)\b/i;

/** Whether the prompt is a question after how or why, to be answered in words. */
export function isGuidanceStylePrompt(prompt: string, hadImages = false): boolean {
  const text = prompt.trim().toLowerCase();
  if (!text || hadImages || ABOUT_IMAGE.test(text)) return false;
  return /how to|^(?:how|what|why) |guide|explain|\?$/.test(text);
}

const ACTION =
  /\b(?:create|build|generate|make|scaffold|implement|add|write|fix|refactor|update|change|modify|edit|delete|remove|apply|install|run|deploy|migrate|rename|sample project|new project|starter project|from scratch)\b/i;
const TARGET = [
  /\.[a-z\d]{1,8}\b/i,
  /\b(?:files?|folder|directory|project|code|html|css|javascript|typescript|php|python|api|component|module|class|function|database|schema|website|web\s*site|app|page|ui|ecommerce|e-commerce|store)\b/i,
  /\b(?:generate|write|create|build|implement|scaffold)\s+(?:an?|the|my|new)\s+\w/i,
];

/** Whether the prompt asks for files to be made or changed. */
export const isNonAgentFileActionRequest = (prompt: string): boolean =>
  !isGuidanceStylePrompt(prompt) &&
  ACTION.test(prompt) &&
  (promptHasFileAtMention(prompt) || TARGET.some((target) => target.test(prompt)));

// ---- modes that change no files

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

// ---- guidance

/** What a turn that only guides says in place of a plan. */
export function buildGuidanceReplyFromPrompt(prompt: string): string {
  if (/seller/i.test(prompt) && /upload|list|item|product/i.test(prompt)) {
    return [
      'To let a seller upload/list items in your shop:',
      '',
      '- Sign in as a seller account.',
      '- Open the seller product form (example: `seller/add_product.php`).',
      '- Fill product fields (name, price, description, image/category as needed).',
      '- Submit the form so that the backend save handler (example: `seller/save_product.php`) stores the record.',
      '- Verify product appears in seller list/catalog page after save.',
      '',
      'If you want, I can now inspect your current seller flow and point out exactly what is missing.',
    ].join('\n');
  }
  return [
    'I understand you are asking for guidance, not automatic code changes.',
    '',
    '- I can explain the exact steps first.',
    '- Then, only if you ask, I will generate/apply code edits.',
    '',
    'Share the page or flow you want help with, and I will guide step-by-step.',
  ].join('\n');
}

// ---- what could come next

export interface OfferedTurn {
  readonly prompt: string;
  readonly hadImages: boolean;
  readonly isGuidance: boolean;
  readonly chat?: ChatContext;
  /** The workspace has rules of its own for replies. */
  readonly hasProjectRules: boolean;
  /** Name of the file on show in the editor; empty when there is none. */
  readonly activeFile: string;
}

/** One line about what the agent could do next; empty where the reply offers something itself or none is due. */
export function followUpOffer(reply: string, turn: OfferedTurn): string {
  const { prompt, hadImages, chat, hasProjectRules } = turn;
  if (!reply.trim() || isChatOnlyPrompt(prompt, chat) || isImageAnalysisPrompt(prompt, hadImages)) return '';
  return hasProjectRules || /if you want|i can also/i.test(reply) ? '' : offerFor(turn);
}

function offerFor({ prompt, isGuidance, activeFile }: OfferedTurn): string {
  if (isAskQavRunFailurePrompt(prompt)) {
    return 'If you want, switch to Agent and ask me to apply a minimal patch, then press F5 again.';
  }
  if (isAskQavRunPrompt(prompt)) {
    return 'If you want, I can help with run arguments, logging, or a debug breakpoint next.';
  }
  if (isGuidance && /\b(?:error|exception|traceback|bug|fix|fail|failed|failure)\b/i.test(prompt)) {
    return 'If you want, I can help debug this from the current error output and open files.';
  }
  if (isGuidance && /\b(?:explain|how|what|why)\b/i.test(prompt)) {
    return 'If you want, I can walk through this step-by-step against your open files.';
  }
  if (!isGuidance && /\b(?:refactor|rename|update|change|edit)\b/i.test(prompt)) {
    return 'If you want, I can explain the chosen edits before you apply them.';
  }
  const file = activeFile && `\`${activeFile}\` or `;
  return `If you want, I can also go deeper on ${file}the next change you have in mind.`;
}
