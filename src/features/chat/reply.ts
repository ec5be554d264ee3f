/**
 * From what the model sent to what the chat shows: its words, without claims that the turn's record refutes and
 * without secrets. Files are read out of the reply as it came, never out of this text.
 */
import { counted } from '../../text.ts';
import {
  extractJsonPlan,
  FILE_ACTION_MARKER,
  fileActionsFromPlan,
  humanizeProtocolChatText,
  migrateLegacyMarkup,
} from '../changes/reply-markup.ts';
import { cutFalseClaims } from './claims.ts';
import type { Deeds } from './facts.ts';

const IMAGE_OPENER = /(?<=^|\n[^\S\n]*\n)Looking at your attached image[.…]{1,3}[^\S\n]*/gi;

/** The reply as it is shown, copied and saved with the chat. A reply that has words keeps some. */
export function shapeReply(raw: string, deeds: Deeds, tidy = (reply: string) => reply): string {
  const said = migrateLegacyMarkup(humanizeProtocolChatText(raw.trim())).replace(IMAGE_OPENER, '');
  const planned = said.includes(FILE_ACTION_MARKER) ? [] : fileActionsFromPlan(extractJsonPlan(raw));
  const text = tidy([said || proposed(planned.length), ...planned].filter(Boolean).join('\n\n')).trim();
  return maskSecrets(cutFalseClaims(text, deeds) || text);
}

const proposed = (files: number): string => (files ? `${counted(files, 'file change')} proposed.` : '');

/** Begins every access key of the platform. */
const PLATFORM_KEY = 'KUV_KEY_';

const KEYS: readonly RegExp[] = [
  new RegExp(`\\b(${PLATFORM_KEY}[\\w-]{4})[\\w-]{4,}\\b`, 'g'),
  /\b(sk-[A-Za-z0-9]{6})[A-Za-z0-9]{10,}\b/g,
  /\b(AIza[\w-]{6})[\w-]{12,}\b/g,
];

/** The closing quote may still be on its way. */
const ASSIGNED_SECRET =
  /\b((?:api[_-]?key|access[_-]?token|secret|password)\s*[:=]\s*)(["'`]?)[^\s"'`]{6,}\2?/gi;

export function maskSecrets(text: string): string {
  const masked = KEYS.reduce((part, key) => part.replace(key, '$1********'), text);
  return masked.replace(ASSIGNED_SECRET, '$1[MASKED]');
}
