/*
 * Drives the credential store on a real temporary folder, with the system's keychain replaced by
 * one variable in memory. Each `open` builds a new store over the same folder and whatever `place`
 * holds, which is how a restart is played. Tests change `place` or the file between two such
 * calls, so the order of those steps decides what a store finds.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type KeyPlace, openKeychain } from '../../../shell/keychain.ts';
import { openUserData } from '../../userdata/host/userdata.ts';
import { openSecrets } from './secrets.ts';

let folder: string;
let place: KeyPlace | undefined;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secrets-'));
  // Shared by all stores of one test; the next test begins with null again.
  let secret: string | null = null;
  place = { getPassword: async () => secret, setPassword: async (next) => void (secret = next) };
});
afterEach(() => rmSync(folder, { recursive: true }));

const open = () => {
  const keychain = openKeychain(async () => place ?? Promise.reject(new Error('There is no keychain')));
  return openSecrets(openUserData(folder), keychain);
};
const file = () => join(folder, 'secure-secrets.v1.json');

test('credentials come back after a restart, stored at once or one by one, and never in the clear', async () => {
  const secrets = open();
  // Both start before either has finished. `set` reads the file again after encrypting, so neither
  // write drops the other's key.
  await Promise.all([secrets.set('git.github.token', 'gh-1'), secrets.set('gcp.vertex.model', 'm-2')]);
  expect(readFileSync(file(), 'utf8')).not.toMatch(/gh-1|m-2/);
  const again = open();
  expect([await again.get('git.github.token'), await again.get('gcp.vertex.model')]).toEqual(['gh-1', 'm-2']);
  again.remove('git.github.token');
  expect(await again.state()).toMatchObject({
    secureStorageAvailable: true,
    keys: { 'git.github.token': false, 'gcp.vertex.model': true, 'git.bitbucket.token': false },
  });
});

test('without a keychain nothing is stored or read, but what is there can be removed', async () => {
  await open().set('git.github.token', 'gh-1');
  place = undefined;
  const secrets = open();
  await expect(secrets.set('gcp.vertex.model', 'm')).rejects.toThrow('OS secure storage is unavailable');
  expect(await secrets.state()).toMatchObject({
    secureStorageAvailable: false,
    keys: { 'git.github.token': false },
  });
  // Nothing is decrypted for this: the key is taken out of the JSON as it stands.
  secrets.remove('git.github.token');
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toEqual({});
});

test('a damaged file counts as empty, and a value from another machine as none', async () => {
  // The string was not encrypted with this keychain, so decrypting fails and gives ''; the number
  // is turned away before that.
  writeFileSync(file(), JSON.stringify({ 'git.github.token': 'Zm9yZWlnbg==', 'gcp.vertex.model': 7 }));
  expect([await open().get('git.github.token'), await open().get('gcp.vertex.model')]).toEqual(['', '']);
  // Valid JSON, but no record: nothing of the array may be carried into the next write.
  writeFileSync(file(), '[1]');
  await open().set('git.github.token', 'gh-1');
  expect(Object.keys(JSON.parse(readFileSync(file(), 'utf8')))).toEqual(['git.github.token']);
});
