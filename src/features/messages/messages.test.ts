/*
 * Holds raw failure texts against the words the user gets for them. Each row runs through the
 * whole of `sanitizeUserFacingMessage`: prefixes come off, system codes become sentences, and then
 * the text itself is shown or, if it looks technical, that of its category. The second test judges
 * which of the finished texts count as transient.
 */
import { expect, test } from 'vitest';
import {
  DEFAULT_CONFIG,
  DEFAULT_GENERIC,
  DEFAULT_NETWORK,
  DEFAULT_SERVER,
  DEFAULT_TIMEOUT,
  isTransientNetworkMessage,
  sanitizeUserFacingMessage,
} from './messages.ts';
import { CODE_NOT_LOADED } from './system-errors.ts';

// Near twins show where the rules part. "HTTP 502 from the gateway" lacks "status", so it is not
// technical and stays. "HTTP status 502" is technical but does not contain "http 5", so no
// category fits. "ETIMEDOUT" holds neither "timeout" nor "timed out" and ends the same way.
test.each([
  ['an empty text', '  ', 'Nothing came back.'],
  ['a bare prefix', 'Error:', 'Nothing came back.'],
  ['both prefixes in order', 'AI error: Error: The model is busy.', 'The model is busy.'],
  ['prefixes in the other order', 'Error: AI error: busy', 'AI error: busy'],
  ['what follows the long prefix', 'AI request failed. Pick another model.', 'Pick another model.'],
  ['a socket failure', 'connect ECONNREFUSED 10.0.0.1:443', DEFAULT_NETWORK],
  ['a connection that broke', 'read ECONNRESET', DEFAULT_NETWORK],
  ['a code without a category', 'connect ETIMEDOUT 10.0.0.1', DEFAULT_GENERIC],
  ['a missing setting', 'Missing APP_URL', DEFAULT_CONFIG],
  ['a plain time-out', 'The upload timed out.', 'The upload timed out.'],
  ['a short server code', 'HTTP 502 from the gateway', 'HTTP 502 from the gateway'],
  ['a long server code', 'HTTP status 502', DEFAULT_GENERIC],
  ['an address', 'Cloudflare blocked https://example.org/x?token=1', DEFAULT_SERVER],
  [
    'a file that is not there',
    "Error: ENOENT: no such file or directory, rename '/home/ada/it's.txt' -> '/tmp/b'",
    '"it\'s.txt" no longer exists.',
  ],
  [
    'a full disk',
    'ENOSPC: no space left on device, write',
    'The disk is full. Free some space and try again.',
  ],
  [
    'a port that is taken',
    'listen EADDRINUSE: address already in use 127.0.0.1:3000',
    'Port 3000 is in use by another program. End that one or choose another port.',
  ],
  [
    'code of the page that is gone',
    'Failed to fetch dynamically imported module: http://workbench.localhost/assets/run-DYC9.js',
    CODE_NOT_LOADED,
  ],
  ['a missing program', 'spawn /opt/git ENOENT', '"git" was not found on this computer.'],
  ['a code of the program itself', 'ESLINT: found, two errors', 'ESLINT: found, two errors'],
  ['runs of blanks', 'Two  words\n\nand more', 'Two words and more'],
])('shows %s fitly', (_, raw, shown) => {
  expect(sanitizeUserFacingMessage(raw, { fallback: 'Nothing came back.' })).toBe(shown);
});

test('offline and slow are transient, a broken service is not', () => {
  // The finished texts are searched for markers themselves, so their wording counts: "offline" and
  // "timed out" are found, while DEFAULT_SERVER holds none and falls to DEFAULT_GENERIC.
  expect([DEFAULT_NETWORK, DEFAULT_TIMEOUT, DEFAULT_SERVER].map(isTransientNetworkMessage)).toEqual([
    true,
    true,
    false,
  ]);
});
