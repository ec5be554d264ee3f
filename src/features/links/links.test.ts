/*
 * Tables of inputs and expected answers fix how `kuv-ide:` links are read and found among
 * arguments, and which web addresses may be opened.
 */
import { expect, test } from 'vitest';
import { findKuvIdeDeepLinkInArgv, readLink, refuseUrl } from './links.ts';

// Without a host, as in `kuv-ide:?token=a`, a token alone makes it a sign-in; with another host,
// the token does not help.
test.each([
  ['kuv-ide://auth?token=a%2Bb', { action: 'auth', token: 'a+b', mark: '' }],
  ['KUV-IDE://AUTH?token=a&state=1f', { action: 'auth', token: 'a', mark: '1f' }],
  ['kuv-ide:?token=a', { action: 'auth', token: 'a', mark: '' }],
  ['"kuv-ide://auth?token=a"', { action: 'auth', token: 'a', mark: '' }],
  ['kuv-ide://auth', undefined],
  ['kuv-ide://other?token=a', undefined],
  ['https://auth?token=a', undefined],
  ['kuv-ide', undefined],
  ['kuv-ide://corvel?prompt=Build%20a%20clock%20app', { action: 'corvel', prompt: 'Build a clock app' }],
  ['kuv-ide:///Corvel/x?prompt=Hi', { action: 'corvel', prompt: 'Hi' }],
  ['kuv-ide://corvel', { action: 'corvel', prompt: '' }],
])('%s', (text, link) => {
  expect(readLink(text)).toEqual(link);
});

test('the link is found among other arguments', () => {
  // The first of two matches wins and keeps its letter case.
  expect(findKuvIdeDeepLinkInArgv(['--x', 'Kuv-Ide:auth', 'kuv-ide:b'])).toBe('Kuv-Ide:auth');
  expect(findKuvIdeDeepLinkInArgv(['/kuv-ide:'])).toBe('');
});

const OTHER_SITE = 'Only GitHub/Bitbucket/GitLab links can be opened this way.';
// What stands before an `@` is a user name, so the host there is example.org. Port 3861 fails
// because a named page must match in its whole origin.
test.each([
  ['https://github.com/a/b', ''],
  ['https://GIST.GitHub.com/a', ''],
  ['http://127.0.0.1:3860/api', ''],
  ['http://127.0.0.1:3861/', OTHER_SITE],
  ['https://notgithub.com/', OTHER_SITE],
  ['https://github.com.example.org/', OTHER_SITE],
  ['https://github.com@example.org/', OTHER_SITE],
  ['ssh://github.com/a', 'Only http(s) links are allowed.'],
  ['github.com/a', 'Invalid URL.'],
])('opening %s: %s', (address, problem) => {
  expect(refuseUrl(address)).toBe(problem);
});
