/** What the page may ask about the account; the token itself never reaches it. */
import { push, question, request } from '../../bridge/channel.ts';
import type { Account } from './account.ts';

export interface AuthState {
  readonly authenticated: boolean;
  /** `updatedAt`: ISO time of the last change, empty when there was none. */
  readonly auth: Account & { readonly updatedAt: string };
}

export interface SignInResult extends Partial<AuthState> {
  /** The browser is open, and the account comes later as a push. */
  readonly started?: boolean;
  readonly authenticated: boolean;
}

/** The page at which a sign-in waits for the person; an empty address once it waits no more. */
export interface SignInPage {
  readonly address: string;
  /** Whether the system's browser shows it. */
  readonly isOpen: boolean;
}

/** Tells besides the account whether reading the profile went well; `message` says what went wrong. */
export type AuthStatePayload = AuthState & { readonly ok: boolean; readonly message: string };

/** Whether to sign in with an account that nobody here asked for. */
export const UNASKED_ACCOUNT = question<Account, boolean>('unasked account');

export const accountChannels = {
  getAuthState: request<void, AuthState>('ide:get-auth-state'),
  startLoginFlow: request<void, SignInResult>('ide:start-login-flow'),
  cancelLoginFlow: request('ide:cancel-login-flow'),
  refreshUserProfile: request<void, AuthState>('ide:refresh-user-profile'),
  clearAuthState: request('ide:clear-auth-state'),
  onSignInPage: push<SignInPage>('ide:sign-in-page', 'as is'),
  onAuthUpdated: push<AuthStatePayload>('ide:auth-updated', 'or empty'),
};
