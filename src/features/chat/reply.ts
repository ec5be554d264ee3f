/**
 * From what the model sent to what the chat shows: its words, whole, without the protocol around them and the colours of
 * programs, and with its keys masked. Files are read out of the reply as it came, never out of this text.
 */
import {
  extractJsonPlan,
  FILE_ACTION_MARKER,
  fileActionsFromPlan,
  humanizeProtocolChatText,
  migrateLegacyMarkup,
} from '../changes/reply-markup.ts';
import { stripAnsiSequences } from '../processes/output.ts';
import { maskKeys } from '../secrets/texts.ts';

/** The reply as it is shown, copied and saved with the chat. */
export function shapeReply(raw: string): string {
  const said = migrateLegacyMarkup(humanizeProtocolChatText(raw.trim()));
  const planned = said.includes(FILE_ACTION_MARKER) ? [] : fileActionsFromPlan(extractJsonPlan(raw));
  const words = said || (planned.length ? 'The agent sent only a plan.' : '');
  return maskKeys(stripAnsiSequences([words, ...planned].filter(Boolean).join('\n\n')).trim());
}
