/**
 * Encryption for secrets that are kept in files. The system's keychain holds one random key; the values are
 * sealed with it, so that a changed or foreign one is refused instead of read wrong.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { Keychain } from './shell.ts';

/** The one place of the keychain that is used. */
export interface KeyPlace {
  /** Null when nothing is there yet; fails when there is no keychain or it stays locked. */
  getPassword(): Promise<string | null>;
  setPassword(secret: string): Promise<void>;
}

const NONCE = 12;
const TAG = 16;

export function openKeychain(openPlace: () => Promise<KeyPlace> = systemKeychain): Keychain {
  let key: Promise<Buffer> | undefined;
  const readKey = () => {
    key ??= findKey(openPlace);
    // A keychain that was locked may be open the next time.
    key.catch(() => {
      key = undefined;
    });
    return key;
  };
  return {
    available: () =>
      readKey().then(
        () => true,
        () => false,
      ),
    async encrypt(text) {
      const nonce = randomBytes(NONCE);
      const cipher = createCipheriv('aes-256-gcm', await readKey(), nonce);
      const sealed = [cipher.update(text, 'utf8'), cipher.final()];
      return Buffer.concat([nonce, cipher.getAuthTag(), ...sealed]);
    },
    async decrypt(bytes) {
      const decipher = createDecipheriv('aes-256-gcm', await readKey(), bytes.subarray(0, NONCE));
      decipher.setAuthTag(bytes.subarray(NONCE, NONCE + TAG));
      return decipher.update(bytes.subarray(NONCE + TAG), undefined, 'utf8') + decipher.final('utf8');
    },
  };
}

async function findKey(openPlace: () => Promise<KeyPlace>): Promise<Buffer> {
  const place = await openPlace();
  const stored = await place.getPassword();
  if (stored) return Buffer.from(stored, 'base64');
  const made = randomBytes(32);
  await place.setPassword(made.toString('base64'));
  return made;
}

async function systemKeychain(): Promise<KeyPlace> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Left to itself it would fall back to memory that a restart clears.
  const entry = new AsyncEntry('Quorvia', 'secrets', { linux: { store: 'secret-service' } });
  return { getPassword: () => entry.getPassword(), setPassword: (secret) => entry.setPassword(secret) };
}
