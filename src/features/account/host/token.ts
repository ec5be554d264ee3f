/**
 * The token that speaks for the account. It is stored only as the system's keychain encrypts it; without a
 * keychain it lives in memory until the application ends.
 */
import { recordOf } from '../../../json.ts';
import type { Keychain } from '../../../shell/shell.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';

export interface TokenStore {
  /** Empty when there is none, or none that can be read. */
  read(): Promise<string>;
  /** Fails, and keeps the old one, when the settings cannot be written. */
  keep(token: string): Promise<void>;
  forget(): void;
}

export function openTokenStore(settings: SettingsFile, keychain: Keychain): TokenStore {
  let held = '';

  /** Writes the token's members of the account's record and leaves the others. */
  function write(members: { desktopTokenEnc?: string; desktopTokenSafeStorage?: true }): void {
    const { desktopTokenEnc: _, desktopTokenSafeStorage: __, ...others } = recordOf(settings.read().auth);
    settings.write('auth', { ...others, ...members });
  }

  return {
    async read() {
      const { desktopTokenEnc, desktopTokenSafeStorage } = recordOf(settings.read().auth);
      if (held || typeof desktopTokenEnc !== 'string' || !desktopTokenEnc.trim()) return held;
      const bytes = Buffer.from(desktopTokenEnc, 'base64');
      if (desktopTokenSafeStorage === true) {
        held = await keychain.decrypt(bytes).catch(() => '');
        return held;
      }
      // An older version stored it in the clear.
      const token = bytes.toString();
      const sealed = await keychain.encrypt(token).catch(() => undefined);
      if (sealed) write({ desktopTokenEnc: sealed.toString('base64'), desktopTokenSafeStorage: true });
      held = token;
      return held;
    },
    async keep(token) {
      const sealed = await keychain.encrypt(token).catch(() => undefined);
      write(sealed ? { desktopTokenEnc: sealed.toString('base64'), desktopTokenSafeStorage: true } : {});
      held = token;
    },
    forget() {
      held = '';
      if (settings.read().auth) write({});
    },
  };
}
