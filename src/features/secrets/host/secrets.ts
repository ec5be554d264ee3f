/**
 * Credentials, each encrypted with the system's keychain. They come from the page or the environment and only
 * the host's own features read them again.
 */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { recordOf } from '../../../json.ts';
import type { Keychain } from '../../../shell/shell.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { SECURE_CREDENTIAL_KEYS, type SecretKey, type SecretsState, secretChannels } from '../channels.ts';

const FILE = 'secure-secrets.v1.json';

export type Secrets = ReturnType<typeof openSecrets>;

export function openSecrets(userData: UserData, keychain: Keychain) {
  const read = () => recordOf(userData.readJson<unknown>(FILE, {}));

  /** Empty when there is none, or none that can be read. */
  async function get(key: SecretKey): Promise<string> {
    const stored = read()[key];
    if (typeof stored !== 'string' || !stored.trim()) return '';
    return keychain.decrypt(Buffer.from(stored, 'base64')).catch(() => '');
  }

  return {
    get,
    /** Fails, with words for the user, where there is no keychain or the file cannot be written. */
    async set(key: SecretKey, value: string): Promise<void> {
      if (!(await keychain.available())) throw new Refusal(UNAVAILABLE);
      try {
        const sealed = await keychain.encrypt(value);
        userData.writeJson(FILE, { ...read(), [key]: sealed.toString('base64') });
      } catch {
        throw new Refusal('Could not persist credential in OS secure storage.');
      }
    },
    /** Works without a keychain too. */
    remove(key: SecretKey): void {
      const { [key]: removed, ...others } = read();
      if (removed !== undefined) userData.writeJson(FILE, others);
    },
    async state(): Promise<SecretsState> {
      const values = await Promise.all(
        SECURE_CREDENTIAL_KEYS.map(async (key) => [key, (await get(key)).trim() !== ''] as const),
      );
      return {
        secureStorageAvailable: await keychain.available(),
        keys: Object.fromEntries(values) as SecretsState['keys'],
      };
    },
  };
}

const UNAVAILABLE = 'OS secure storage is unavailable on this system.';

interface SecretsHost {
  readonly bridge: Bridge;
  readonly secrets: Secrets;
  readonly keychain: Keychain;
  /** What the environment held at the start, by key; it replaces what is stored. */
  readonly fromEnvironment: ReadonlyMap<string, string>;
}

export function registerSecrets({ bridge, secrets, keychain, fromEnvironment }: SecretsHost): void {
  for (const [key, value] of fromEnvironment) {
    // Without a keychain they are gone with this start.
    secrets.set(knownKey(key), value).catch(() => {});
  }

  bridge.handle(secretChannels.secureCredentialSet, async ({ key, value }) => {
    const known = knownKey(key);
    const text = String(value ?? '');
    if (text.trim()) await secrets.set(known, text);
    else if (await keychain.available()) secrets.remove(known);
    else throw new Refusal(UNAVAILABLE);
    return { stored: text.trim() !== '' };
  });
  bridge.handle(secretChannels.secureCredentialClear, ({ key }) => {
    secrets.remove(knownKey(key));
    return {};
  });
  bridge.handle(secretChannels.secureCredentialState, () => secrets.state());
}

function knownKey(key: unknown): SecretKey {
  const known = SECURE_CREDENTIAL_KEYS.find((name) => name === String(key ?? '').trim());
  if (!known) throw new Refusal('Unsupported secure credential key.');
  return known;
}
