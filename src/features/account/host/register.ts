/** Answers what the page asks about the account, and tells it of changes that began elsewhere. */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { Shell } from '../../../shell/shell.ts';
import type { Config } from '../../config/host/config.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { accountChannels, UNASKED_ACCOUNT } from '../channels.ts';
import type { AccountState } from './account.ts';
import { createSignIn, type Outcome, wordsFor } from './sign-in.ts';
import { openTokenStore } from './token.ts';

interface AccountHost {
  readonly bridge: Bridge;
  readonly shell: Shell;
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly telemetry: Telemetry;
  readonly settings: SettingsFile;
  readonly account: AccountState;
}

/** Gives back what takes the token of a `kuv-ide:` link, and the mark that came with it. */
export function registerAccount(host: AccountHost): (token: string, mark: string) => Promise<void> {
  const { bridge, shell, config, platform, telemetry, settings, account } = host;
  const signIn = createSignIn({
    config,
    platform,
    telemetry,
    account,
    tokens: openTokenStore(settings, shell.keychain),
    openInBrowser: shell.openPath,
    // An empty address with isOpen false means that no page waits any more; it goes out through
    // pushToAll, though the page itself was pushed only to the window that began the sign-in.
    onWaitEnd: () => bridge.pushToAll(accountChannels.onSignInPage, { address: '', isOpen: false }),
    // Only an answer of exactly true counts as a yes. Without a window there is nobody to ask, so
    // the token is dropped just as if the person had declined.
    async confirmAccount(next) {
      const window = bridge.newest();
      if (!window) return false;
      void shell.focusNewest();
      return (await bridge.ask(window, UNASKED_ACCOUNT, next)) === true;
    },
  });

  // The account is described at the moment of the call, so this must run after any change. A
  // failed outcome still carries the account in force beside its message.
  const payloadOf = (outcome: Outcome) => ({
    ...account.describe(),
    ok: outcome.ok,
    message: outcome.ok ? '' : outcome.message,
  });
  const tell = (outcome: Outcome) => bridge.pushToAll(accountChannels.onAuthUpdated, payloadOf(outcome));

  bridge.handle(accountChannels.getAuthState, () => account.describe());
  bridge.handle(accountChannels.refreshUserProfile, async () => {
    const outcome = await signIn.refreshProfile();
    tell(outcome);
    return payloadOf(outcome);
  });
  bridge.handle(accountChannels.startLoginFlow, async (_, window) => {
    try {
      const result = await signIn.signIn((page) => bridge.push(window, accountChannels.onSignInPage, page));
      // A sign-in by link resolves with started true and authenticated false before the browser
      // has come back. Nothing has changed by then, so nothing is told; the link handler below
      // does that later.
      if (result.authenticated) tell({ ok: true });
      return result;
    } catch (error) {
      throw new Refusal(wordsFor(error, 'Signing in did not work. Try again.'), { authenticated: false });
    }
  });
  bridge.handle(accountChannels.cancelLoginFlow, () => {
    signIn.cancel();
    return {};
  });
  bridge.handle(accountChannels.clearAuthState, () => {
    signIn.signOut();
    tell({ ok: true });
    return {};
  });

  // The first window shows the stored account at once and what has become of it since a moment later.
  void new Promise(bridge.onOpened).then(signIn.refreshProfile).then(tell);

  return async (token, mark) => {
    // Rejects, for example, when the settings cannot be written; the catch makes that an outcome
    // the page can be told.
    const outcome = await signIn.takeLink(token, mark).catch(
      (error: Error): Outcome => ({
        ok: false,
        message: wordsFor(error, 'Signed in, but your profile could not be read.'),
      }),
    );
    // Undefined means that the link was declined, repeated a token just being taken, or was handed
    // to a waiting callback. In that last case startLoginFlow tells of the result.
    if (outcome) tell(outcome);
  };
}
