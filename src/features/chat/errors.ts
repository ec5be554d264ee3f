/** What the user reads when a run or a request of the agent fails, whatever the backend or the network said. */
import { isJsonObject, type JsonObject, parseJson, wordsOf } from '../../json.ts';
import {
  DEFAULT_GENERIC,
  DEFAULT_SERVER,
  DISPLAY_NAME,
  sanitizeUserFacingMessage,
  UNEXPECTED_RESPONSE,
} from '../messages/messages.ts';
import { isProviderRateLimitMessage } from './busy.ts';

export const CLARIFY_TARGET =
  "That’s an interesting request, but I'm not quite sure which file you're referring to. Could you clarify, or should I search the codebase for you?";
/** Reads as "busy" itself, so that a failure is known for it before and after it was put into words. */
export const PROVIDER_BUSY = 'Trying another model to finish your request…';
const SIGN_IN = ' Sign in to continue.';

/** Where a program of the platform's own has failed: a person would look for that place in theirs. */
const OWN_TRACE = /^Traceback \(most recent call last\)|^\s+at \S+ \(.+:\d+:\d+\)$|\bStack trace:\n#0/m;

const UNCLEAR_TARGET =
  /which file|ambiguous|unclear|(?:cannot|could not) determine target file|missing target file|target file is required|file path is required|file not specified/i;
const UNCLEAR_TARGET_IN_ANSWER = /which file|ambiguous|unclear|target file|file path is required/i;

/** The one message for a failure; never empty. */
export function normalizeAiErrorMessage(raw: string): string {
  const text = stripAiUserMessagePrefixes(withOurName(raw));
  if (!text) return DEFAULT_GENERIC;
  if (UNCLEAR_TARGET.test(text)) return CLARIFY_TARGET;
  const answer = jsonIn(text);
  const told = answer && (firstDetail(answer.errors) || messageOf(answer));
  if (told) return told;
  if (isProviderRateLimitMessage(text)) return PROVIDER_BUSY;
  if (/non-json response/i.test(text)) return UNEXPECTED_RESPONSE;
  if (OWN_TRACE.test(text)) return DEFAULT_SERVER;
  return sanitizeUserFacingMessage(text, { fallback: DEFAULT_GENERIC });
}

const stripAiUserMessagePrefixes = (text: string): string =>
  text
    .trim()
    .replace(/^AI\s+error:\s*/i, '')
    .replace(/^AI\s+request\s+failed\.?\s*/i, '')
    .trim();

/** The backend goes by another name. */
const withOurName = (text: string): string =>
  text.replace(/\bsorvik\b( runs\b)?/gi, (_, runs) => DISPLAY_NAME + (runs ? ' AI runs' : ''));

function jsonIn(text: string): JsonObject | null {
  const start = text.indexOf('{');
  const end = text.lastIndexOf('}') + 1;
  const value = parseJson(start >= 0 && end > start ? text.slice(start, end) : text);
  return isJsonObject(value) ? value : null;
}

/** Of a form's errors by field, the first of the first field. */
function firstDetail(errors: unknown): string {
  const first = isJsonObject(errors) ? Object.values(errors)[0] : undefined;
  return wordsOf(Array.isArray(first) ? first[0] : first);
}

function messageOf({ message, error, requires_login }: JsonObject): string {
  const text = stripAiUserMessagePrefixes(wordsOf(message)) || stripAiUserMessagePrefixes(wordsOf(error));
  if (!text) return '';
  if (UNCLEAR_TARGET_IN_ANSWER.test(text)) return CLARIFY_TARGET;
  return requires_login === true && !text.includes('log in') ? text + SIGN_IN : text;
}
