/*
 * Feeds raw failure texts through normalizeAiErrorMessage and compares the one message that comes
 * out. The inputs range from bare text to JSON with field errors, so they also pin which rule wins
 * when several fit.
 */
import { expect, it } from 'vitest';
import {
  DEFAULT_GENERIC,
  DEFAULT_NETWORK,
  DEFAULT_SERVER,
  UNEXPECTED_RESPONSE,
} from '../messages/messages.ts';
import { isProviderRateLimitMessage } from './busy.ts';
import { CLARIFY_TARGET, normalizeAiErrorMessage, PROVIDER_BUSY } from './errors.ts';

// In the order in which the rules are tried; several rows would match a later rule too.
it.each([
  [' AI error: ', DEFAULT_GENERIC],
  ['AI error: Which file should I edit? (429)', CLARIFY_TARGET],
  ['HTTP 422 {"errors":{"email":["Taken.","Bad."],"x":["y"]},"message":"Invalid"}', 'Taken.'],
  ['{"errors":{"email":[" "]},"message":"Invalid"}', 'Invalid'],
  ['{"errors":["a"],"message":"Name the target file"}', CLARIFY_TARGET],
  [
    '{"message":"AI request failed. Session over.","requires_login":true}',
    'Session over. Sign in to continue.',
  ],
  ['{"error":"Please log in","requires_login":true}', 'Please log in'],
  ['{"message":"429 today"}', '429 today'],
  ['{"status":429}', PROVIDER_BUSY],
  ['Resource exhausted', PROVIDER_BUSY],
  ['Non-JSON response with 429', PROVIDER_BUSY],
  ['Non-JSON response', UNEXPECTED_RESPONSE],
  ['Traceback (most recent call last):\n  File "/srv/agent.py", line 2\nKeyError: 1', DEFAULT_SERVER],
  ['order 14290 was lost', 'order 14290 was lost'],
  ['SORVIK runs are paused; ask Sorvik', 'Quorvia AI runs are paused; ask Quorvia'],
  ['connect ECONNREFUSED https://x.example', DEFAULT_NETWORK],
])('puts %j into words', (raw, message) => {
  // The question about a file wins over its "(429)" because unclear targets are tested before a
  // busy provider. Likewise "429 today" inside JSON is returned as told, while a JSON body with
  // only a status of 429 has no words and falls through to the busy rule.
  expect(normalizeAiErrorMessage(raw)).toBe(message);
});

// Retry logic may see either form, so rewording PROVIDER_BUSY must keep a phrase that the busy
// test knows.
it('knows a busy provider by the raw text and by its message', () => {
  expect(isProviderRateLimitMessage('resource exhausted')).toBe(true);
  expect(isProviderRateLimitMessage(PROVIDER_BUSY)).toBe(true);
});
