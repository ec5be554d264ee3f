/**
 * From what the model sent to what the chat shows: its words, without claims that the turn's record refutes and
 * without keys. Files are read out of the reply as it came, never out of this text.
 */
import { counted } from '../../text.ts';
import {
  extractJsonPlan,
  FILE_ACTION_MARKER,
  fileActionsFromPlan,
  humanizeProtocolChatText,
  migrateLegacyMarkup,
} from '../changes/reply-markup.ts';
import { maskKeys } from '../secrets/texts.ts';
import { cutFalseClaims } from './claims.ts';
import type { Deeds } from './facts.ts';

const IMAGE_OPENER = /(?<=^|\n[^\S\n]*\n)Looking at your attached image[.…]{1,3}[^\S\n]*/gi;

/** The reply as it is shown, copied and saved with the chat. A reply that has words keeps some. */
export function shapeReply(raw: string, deeds: Deeds, tidy = (reply: string) => reply): string {
  const said = migrateLegacyMarkup(humanizeProtocolChatText(raw.trim())).replace(IMAGE_OPENER, '');
  const planned = said.includes(FILE_ACTION_MARKER) ? [] : fileActionsFromPlan(extractJsonPlan(raw));
  const text = tidy([said || proposed(planned.length), ...planned].filter(Boolean).join('\n\n')).trim();
  return maskKeys(cutFalseClaims(text, deeds) || text);
}

const proposed = (files: number): string => (files ? `${counted(files, 'file change')} proposed.` : '');
