/*
 * Checks which addresses get a sign-in and in what form, with a bridge that ignores its handlers
 * and secrets that come from a plain object. One `tokens` serves all tests, so what the last one
 * enters stays in it from then on. Scheme, host and port must all match; the path plays no part.
 */
import { expect, test } from 'vitest';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { Secrets } from '../../secrets/host/secrets.ts';
import { registerTokens } from './tokens.ts';

/**
 * No Bitbucket username is stored, which is why "x-token-auth" stands in for it below.
 */
const stored: Record<string, string> = { 'git.github.token': 'hub', 'git.bitbucket.token': 'bucket' };
const tokens = registerTokens(
  { handle() {} } as unknown as Bridge,
  { get: async (key: string) => stored[key] ?? '' } as unknown as Secrets,
);

// The second address has its scheme in capitals, yet the expected key has it in small letters, as
// the origin of a parsed URL does.
test.each([
  ['https://github.com/a/b.git', 'http.https://github.com/.extraHeader', 'AUTHORIZATION: bearer hub'],
  [
    'HTTPS://bitbucket.org/a/b',
    'http.https://bitbucket.org/.extraHeader',
    `AUTHORIZATION: Basic ${btoa('x-token-auth:bucket')}`,
  ],
])('%s gets the token of its host', async (address, key, value) => {
  expect(await tokens.environmentFor(address)).toEqual({
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: key,
    GIT_CONFIG_VALUE_0: value,
  });
});

// Near misses: plain HTTP, SSH in both spellings, a host that merely begins with the known name,
// and that name in a path. A comparison by substring would let several of them through.
test.each([
  'http://github.com/a/b.git',
  'git@github.com:a/b.git',
  'ssh://git@github.com/a/b.git',
  'https://github.com.example.org/a/b.git',
  'https://example.org/github.com/b.git',
  '/srv/git/b.git',
  '',
])('"%s" gets no token', async (address) => {
  expect(await tokens.environmentFor(address)).toEqual({});
});

test('what a person enters goes to that host alone, over HTTPS', async () => {
  tokens.enter('https://git.example.org/a/b.git', 'ada', 'pa55');
  expect(await tokens.environmentFor('https://git.example.org/c.git')).toMatchObject({
    GIT_CONFIG_KEY_0: 'http.https://git.example.org/.extraHeader',
    GIT_CONFIG_VALUE_0: `AUTHORIZATION: Basic ${btoa('ada:pa55')}`,
  });
  for (const address of [
    'http://git.example.org/a',
    'https://example.org/a',
    'https://git.example.org:8443/a',
  ]) {
    expect(await tokens.environmentFor(address)).toEqual({});
  }
});
