/** The card "Manage account" of the settings. */
import { useSignal } from '@preact/signals';
import { desktopIDE, hasDesktop } from '../../../bridge/page/bridge.ts';
import { Card } from '../../settings/page/card.tsx';
import { showInSettings } from '../../settings/page/message.ts';
import { showFailure, statusText } from '../../status/page/status.ts';
import { nameOf, wayOf } from '../account.ts';
import { account, readAccount } from './account.ts';
import { Avatar } from './badge.tsx';

/** How long a message stays that says what to do next, in ms. */
const READING_TIME = 6_000;

/**
 * Reading `account.value` while rendering subscribes the card to the signal, so a sign-in that
 * finishes later in the browser redraws it without any button being pressed. The signed-in branch
 * and the guest branch hand their work to the same `run`.
 */
export function AccountCard() {
  // Holds the `name` of the work in progress, or the empty string. The refresh button is disabled
  // while it reads 'refresh'.
  const busy = useSignal('');
  const { authenticated, userEmail } = account.value;

  /** Runs one button's work: what it gives back is shown, and the account read again. */
  const run = (name: string, says: string, work: () => Promise<string>, failure: string) => async () => {
    // `work` hands back its text instead of showing it, and a rejection becomes `failure`. So
    // `busy` is reset and the account read again however the work ended. The text comes last and
    // replaces `says`.
    busy.value = name;
    showInSettings(says, 0);
    const text = await work().catch(() => failure);
    busy.value = '';
    await readAccount();
    showInSettings(text, READING_TIME);
  };
  // Turns the answer into one text: a refusal first, then the host's own message, then a choice by
  // `started`. A rejected call is left to the `catch` in `run`.
  const signIn = async () => {
    const answer = await desktopIDE.startLoginFlow();
    if (!answer.ok) return answer.message || 'Login was not completed.';
    if (answer.message) return answer.message;
    return answer.started
      ? 'Complete sign-in in your browser; the IDE updates when you finish.'
      : 'Desktop login connected successfully.';
  };
  // The reason is trimmed first, so a message of blanks alone counts as none and gives the advice
  // to log in again.
  const refresh = async () => {
    const answer = await desktopIDE.refreshUserProfile();
    if (answer.ok) return 'Profile updated.';
    const reason = answer.message?.trim();
    return reason
      ? `Could not refresh profile: ${reason}`
      : 'Could not refresh profile. Try Logout, then Login again.';
  };
  const signOut = async () => {
    const answer = await desktopIDE.clearAuthState();
    return answer.ok ? 'Desktop login cleared.' : 'Could not clear desktop login.';
  };

  return (
    <Card
      title="Manage account"
      about="Sign in through your browser and sync your Quorvia account automatically."
    >
      <div class="account-card row">
        <Avatar size={36} />
        <div class="account-who">
          <output>
            {authenticated ? `Signed in as ${nameOf(account.value)} (${wayOf(account.value)})` : 'Guest'}
          </output>
          {authenticated && userEmail && userEmail !== nameOf(account.value) && <small>{userEmail}</small>}
        </div>
        {authenticated ? (
          <>
            <button
              type="button"
              id="settingsManageAccountBtn"
              data-tip="Open account in your default browser"
              onClick={() => void openAccountPage()}
            >
              Account
            </button>
            <button
              type="button"
              class="quiet"
              id="settingsRefreshProfileBtn"
              data-tip="Reload name, email, and plan from your account"
              disabled={busy.value === 'refresh'}
              onClick={run('refresh', 'Refreshing profile…', refresh, 'Profile refresh failed.')}
            >
              Refresh profile
            </button>
            {/* One signs out of the website there. */}
            {hasDesktop && (
              <button
                type="button"
                class="quiet"
                id="settingsLogoutBtn"
                data-tip="Clear desktop login state"
                onClick={run('logout', 'Signing out…', signOut, 'Could not clear desktop login.')}
              >
                Logout
              </button>
            )}
          </>
        ) : (
          <button
            type="button"
            class="primary"
            id="settingsLoginBtn"
            data-tip="Sign in from browser"
            onClick={run(
              'login',
              'Opening browser for sign-in…',
              signIn,
              'Signing in did not work. Try again.',
            )}
          >
            Login
          </button>
        )}
      </div>
    </Card>
  );
}

/**
 * The defaults serve the card's button; the `share` command passes texts of its own. A rejected
 * call becomes `undefined` and takes the same path as a refusal, without a message.
 */
export async function openAccountPage(
  says = 'Opening account page in browser…',
  failure = 'Could not open account page.',
): Promise<void> {
  const answer = await desktopIDE.openExternalUrl({ kind: 'account' }).catch(() => undefined);
  if (answer?.ok) return showInSettings(says);
  showFailure(answer?.message, failure);
  // Has to follow `showFailure`, because the settings repeat what the status line holds at that
  // moment.
  showInSettings(statusText.peek(), READING_TIME);
}
