/** The account in force, and its record in the settings file. */
import { recordOf } from '../../../json.ts';
import { openNews } from '../../../news.ts';
import type { Identity } from '../../platform/host/client.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';
import type { Account } from '../account.ts';
import type { AuthState } from '../channels.ts';

export interface AccountState {
  /** As requests to the platform name the user. */
  identity(): Identity;
  source(): Account['source'];
  /** What the page gets to know. */
  describe(): AuthState;
  /** Puts an account in force and keeps it for the next start; fails, and changes nothing, when it cannot. */
  change(account: Account): void;
  /** Runs after every change. */
  onChange(run: () => void): void;
}

/** `envUser`: id of the user that the environment names, for as long as no account does. */
export function loadAccount(settings: SettingsFile, envUser: string): AccountState {
  const stored = recordOf(settings.read().auth);
  const text = (name: string) => (typeof stored[name] === 'string' ? stored[name].trim() : '');
  let updatedAt = text('updatedAt');
  let account: Account = {
    userUuid: text('userUuid'),
    userName: text('userName'),
    userEmail: text('userEmail'),
    source: text('desktopTokenEnc')
      ? 'browser-sync'
      : text('userUuid')
        ? 'desktop-login'
        : envUser
          ? 'env'
          : 'none',
  };
  const userUuid = () => account.userUuid || envUser;
  const changed = openNews();

  return {
    identity: () => ({ userUuid: userUuid(), userEmail: account.userEmail }),
    source: () => account.source,
    describe: () => ({
      authenticated: userUuid() !== '',
      auth: { ...account, userUuid: userUuid(), updatedAt },
    }),
    change(next) {
      const now = new Date().toISOString();
      const { source: _, ...kept } = next;
      settings.write('auth', { ...recordOf(settings.read().auth), ...kept, updatedAt: now });
      account = next;
      updatedAt = now;
      changed.tell();
    },
    onChange: changed.on,
  };
}
