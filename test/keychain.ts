/** A keychain for tests that keep a key: a machine without a desktop has none. */
import { vi } from 'vitest';

vi.doMock('@napi-rs/keyring', () => ({
  AsyncEntry: class {
    #secret: string | null = null;
    getPassword = async () => this.#secret;
    setPassword = async (secret: string) => void (this.#secret = secret);
  },
}));
