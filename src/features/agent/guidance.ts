/** What follows a reply in the modes that change no files. */
import type { FileActionRecord } from '../changes/actions.ts';
import { type ComposerMode, getComposerModeMeta } from '../prompt/modes.ts';

/** Says below a reply why its suggestions were not applied, unless the reply says so itself. */
export function appendAskModeGuidanceFooter(reply: string, mode: ComposerMode): string {
  const text = reply.trim();
  const saysSo = /switch to.*agent/i.test(text) && /\b(?:ask|plan|debug)\s+mode\b/i.test(text);
  if (!text || saysSo) return text;
  const { label, purpose, limitation } = getComposerModeMeta(mode);
  const refusal = limitation.replace(/^does not/, 'do not') || "can't edit your files";
  return `${text}\n---\n\n**${label} mode** — I can ${purpose}, but I **${refusal}**.\n\nTo apply these suggestions, switch to **Agent** mode in the composer below and send your message again.`;
}

/** Where no file can be changed, the texts that the agent has for them stand in its reply, to be copied. */
export function appendFileTexts(reply: string, actions: readonly FileActionRecord[]): string {
  const files = actions.map(({ path: name, content, edits = [] }) => {
    const text = content || edits.map(({ new_text }) => new_text).join('\n\n');
    const longest = Math.max(2, ...[...text.matchAll(/`+/g)].map(([ticks]) => ticks.length));
    const fence = '`'.repeat(longest + 1);
    const language = /\.(\w+)$/.exec(name)?.[1] ?? '';
    return text ? `**${name}**\n\n${fence}${language}\n${text}\n${fence}` : `**${name}**`;
  });
  if (!files.length) return reply;
  const said = [reply.trim(), 'Only the desktop app changes files, so nothing was written:', ...files];
  return said.filter(Boolean).join('\n\n');
}
