/*
 * Seals and opens secrets with a key kept in memory instead of the system's keychain. Keychains
 * opened over one place share its key; separate places have different ones.
 */
import { expect, test, vi } from 'vitest';
import { type KeyPlace, openKeychain } from './keychain.ts';

/**
 * Null at first, so that the first use makes a key and stores it here.
 */
function memoryPlace(): KeyPlace {
  let secret: string | null = null;
  return {
    getPassword: async () => secret,
    setPassword: async (next) => void (secret = next),
  };
}

test('a secret comes back after a restart, and differs each time it is written', async () => {
  const place = memoryPlace();
  const sealed = await openKeychain(async () => place).encrypt('pässword');
  const reopened = openKeychain(async () => place);
  expect(await reopened.decrypt(sealed)).toBe('pässword');
  expect(await reopened.encrypt('pässword')).not.toEqual(sealed);
});

test('what was changed, cut short or written elsewhere is refused', async () => {
  const keychain = openKeychain(async () => memoryPlace());
  const sealed = await keychain.encrypt('secret');
  const changed = Buffer.from(sealed);
  // The last byte is of the sealed text, behind 12 bytes of nonce and 16 of tag.
  changed[changed.length - 1]! ^= 1;
  const foreign = await openKeychain(async () => memoryPlace()).encrypt('secret');
  // 14 bytes hold the nonce and only 2 of the tag.
  for (const bytes of [changed, sealed.subarray(0, 14), Buffer.alloc(0), foreign]) {
    await expect(keychain.decrypt(bytes)).rejects.toThrow();
  }
});

test('the keychain is left alone until it is needed, and asked again after it was locked', async () => {
  // The failed attempt must not be remembered, or the second question would fail like the first.
  const open = vi.fn<() => Promise<KeyPlace>>().mockRejectedValueOnce(new Error('locked'));
  open.mockResolvedValue(memoryPlace());
  const keychain = openKeychain(open);
  expect(open).not.toHaveBeenCalled();
  expect(await keychain.available()).toBe(false);
  expect(await keychain.available()).toBe(true);
});
