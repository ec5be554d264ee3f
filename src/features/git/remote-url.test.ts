/*
 * Pins how a pasted clone command yields its address and branch, and which git errors get a tip.
 * The tables feed raw text straight to the parsers, so no repository or network takes part.
 */
import { expect, test } from 'vitest';
import { branchInClone, humanizeGitRemoteError, normalizeGitRemoteUrl } from './remote-url.ts';

// Two addresses in one command give '' instead of a choice. In the `--newest-option dev` row, dev
// is a plain word too, but a word shaped like an address goes before it.
test.each([
  [' https://example.org/a.git ', 'https://example.org/a.git'],
  ['../old work', '../old work'],
  ['git clone', ''],
  ['git clone --depth 1 https://example.org/a.git b', 'https://example.org/a.git'],
  ['git clone https://evil.example/a.git   https://example.org/a.git', ''],
  ['git clone -b dev ../shop', '../shop'],
  ['git clone --single-branch "../shop" new', '../shop'],
  ['git clone --branch=dev file:///srv/shop.git', 'file:///srv/shop.git'],
  ['git clone -b dev me@host:shop.git', 'me@host:shop.git'],
  ['git clone --newest-option dev git@host:shop.git', 'git@host:shop.git'],
])('of %j the address is %j', (pasted, address) => expect(normalizeGitRemoteUrl(pasted)).toBe(address));

// The option counts only after whitespace, so the `-b` inside `a-b.git` names no branch.
test.each([
  ['https://example.org/a.git', undefined],
  ['git clone --bare https://example.org/a-b.git', undefined],
  ['git clone -b dev ../shop', 'dev'],
  ['git clone ../shop --branch=dev', 'dev'],
  ['git clone --branch dev ../shop', 'dev'],
  ['git clone -bdev ../shop', 'dev'],
])('%j asks for the branch %j', (pasted, branch) => expect(branchInClone(pasted)).toBe(branch));

test('nobody is told to pull where a server takes no push to that branch', () => {
  const said = ' ! [remote rejected] main -> main (protected branch hook declined)';
  expect(humanizeGitRemoteError(said)).toBe(said.trim());
});
