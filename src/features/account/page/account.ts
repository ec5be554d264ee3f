/** The account as this window knows it, and the sign-in that some features ask for first. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { openNews } from '../../../news.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { type Account, NOBODY } from '../account.ts';
import type { AuthState } from '../channels.ts';

export interface PageAccount extends Account {
  readonly authenticated: boolean;
}

const current = signal<PageAccount>({ ...NOBODY, authenticated: false });
export const account: ReadonlySignal<PageAccount> = current;

const left = openNews();
/** For what goes on by itself: who was signed in has signed out, or somebody else has signed in. */
export const onSignedOut = left.on;

/** Takes over what the host says; what went wrong there signs nobody out here. */
export function takeAccount(state: Partial<AuthState> & { readonly ok?: boolean }): void {
  if (state.ok === false) return;
  const before = current.peek().userUuid;
  current.value = { ...NOBODY, ...state.auth, authenticated: state.authenticated === true };
  if (before && before !== current.peek().userUuid) left.tell();
}

export async function readAccount(): Promise<void> {
  takeAccount(await desktopIDE.getAuthState().catch(() => ({ ok: false }) as const));
}

/** Whether somebody is signed in; starts a sign-in when not. */
export const requireSignIn = async (reason: string): Promise<boolean> =>
  current.peek().authenticated || signIn(reason);

/**
 * Signs in in the browser, also anew. `reason` is shown meanwhile. False also when the browser finishes later: `account`
 * then follows by itself.
 */
export async function signIn(reason: string): Promise<boolean> {
  showStatus(reason, 0);
  try {
    const answer = await desktopIDE.startLoginFlow();
    if (answer.ok) await readAccount();
    const comesLater = 'Complete sign-in in your browser; the IDE updates when you finish.';
    if (!answer.ok) showStatus(answer.message || 'Login was not completed.');
    else showStatus(answer.started ? comesLater : 'Desktop login connected successfully.');
  } catch (error) {
    showFailure(error, 'Signing in did not work. Try again.');
  }
  return current.peek().authenticated;
}
