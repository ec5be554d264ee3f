/**
 * Signing in through the system's browser, and reading who it was. An account only ever changes together with
 * its token: a new token is first shown to the platform, and one that is refused leaves all as it was.
 */
import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { JsonObject } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import { DISPLAY_NAME } from '../../messages/messages.ts';
import { BackendRequestError, textOf } from '../../platform/failures.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { Telemetry } from '../../reports/host/telemetry.ts';
import { type Account, NOBODY } from '../account.ts';
import type { SignInResult } from '../channels.ts';
import type { AccountState } from './account.ts';
import { awaitToken, type Callback } from './callback.ts';
import type { TokenStore } from './token.ts';

const MINUTE = 60_000;
const DESKTOP_BROWSER_LOGIN_TIMEOUT_MS = 5 * MINUTE;
const DESKTOP_AUTH_TTL_MS = 5 * MINUTE;
const DESKTOP_AUTH_POLL_MS = 1_800;

/** What came of reading the profile. `isKept`: the new token stays, to be tried again at the next start. */
export type Outcome =
  { readonly ok: true } | { readonly ok: false; readonly message: string; readonly isKept?: boolean };

export interface SignInOptions {
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly account: AccountState;
  readonly tokens: TokenStore;
  readonly telemetry: Pick<Telemetry, 'track'>;
  readonly openInBrowser: (address: string) => Promise<void>;
  /** Asks the person whether to sign in with an account that nobody here asked for. */
  readonly confirmAccount: (account: Account) => Promise<boolean>;
}

export type SignIn = ReturnType<typeof createSignIn>;

export function createSignIn(options: SignInOptions) {
  const { config, platform, account, tokens, telemetry, openInBrowser, confirmAccount } = options;
  const { endpoints } = config;
  /** The sign-in that waits for the browser to come back. */
  let waiting: Callback | undefined;
  /** Until then a link may end a sign-in that only a link can end. */
  let linkExpectedUntil = 0;
  let isAsking = false;
  /** The token that is being taken: the browser's page brings the same one again, as a link. */
  let arriving = '';
  /** Grows with every sign-in and sign-out: what was read for an earlier account no longer counts. */
  let turn = 0;

  /** Asks the platform who the token's user is; a new token does not travel with the old user's id. */
  async function askProfile(credentials: Record<string, string>, isNew: boolean): Promise<JsonObject> {
    const headers: Record<string, string> = { ...platform.clientHeaders(), ...credentials };
    if (isNew) {
      delete headers['X-KUV-IDE-USER-UUID'];
      delete headers['X-KUV-IDE-USER-EMAIL'];
    }
    const reply = await platform.getJsonWithHeaders(endpoints.userProfile, headers);
    if (reply.ok === true) return reply;
    throw new BackendRequestError(textOf(reply.message) || 'Profile rejected', { status: 403 });
  }

  const readAccount = (reply: JsonObject, source: Account['source'], id = ''): Account => ({
    userUuid: textOf(reply.uuid) || id,
    userName: textOf(reply.name),
    userEmail: textOf(reply.email),
    source,
  });

  const failed = (error: unknown): Outcome & { ok: false } => ({
    ok: false,
    message: (error instanceof Error && error.message) || 'Profile request failed',
  });

  /** Reads the profile of the account in force again; a failure leaves it as it is. */
  async function refreshProfile(): Promise<Outcome> {
    const now = turn;
    const token = await tokens.read();
    const id = account.identity().userUuid;
    const reportsToken = config.reports.token;
    if (!token && !(id && reportsToken)) return { ok: false, message: 'Sign in to load your profile.' };
    try {
      const credentials: Record<string, string> = token
        ? { Authorization: `Bearer ${token}` }
        : { 'X-KUV-IDE-Client-Error-Token': reportsToken };
      const reply = await askProfile(credentials, false);
      if (!token && textOf(reply.uuid) && textOf(reply.uuid) !== id) {
        return { ok: false, message: 'Profile UUID mismatch' };
      }
      if (now !== turn) return { ok: true };
      account.change(readAccount(reply, token ? 'browser-sync' : 'desktop-login', id));
    } catch (error) {
      return failed(error);
    }
    void telemetry.track('auth.profile_hydrated');
    return { ok: true };
  }

  /** Signs in with a token. While the platform cannot be asked, one is kept only if it replaces none. */
  async function takeToken(token: string): Promise<Outcome> {
    if (token === (await tokens.read())) return refreshProfile();
    let next: Account;
    arriving = token;
    try {
      next = readAccount(await askProfile({ Authorization: `Bearer ${token}` }, true), 'browser-sync');
    } catch (error) {
      const isKept = !isRefusal(error) && !account.identity().userUuid && !(await tokens.read());
      if (isKept) await tokens.keep(token);
      return { ...failed(error), isKept };
    } finally {
      arriving = '';
    }
    turn++;
    await tokens.keep(token);
    account.change(next);
    void telemetry.track('auth.profile_hydrated');
    return { ok: true };
  }

  /** Asks about the account of a token that came unasked; one that names nobody is dropped. */
  async function isWanted(token: string): Promise<boolean> {
    if (isAsking) return false;
    isAsking = true;
    try {
      const reply = await askProfile({ Authorization: `Bearer ${token}` }, true);
      return await confirmAccount(readAccount(reply, 'browser-sync'));
    } catch {
      return false;
    } finally {
      isAsking = false;
    }
  }

  async function signInByCallback(): Promise<SignInResult & { message: string }> {
    if (waiting) throw new Error('Sign-in already in progress. Finish in the browser or wait.');
    waiting = awaitToken({
      open: (callback) => openInBrowser(`${endpoints.signInStart}?cb=${encodeURIComponent(callback)}`),
      confirm: isWanted,
      timeoutMs: DESKTOP_BROWSER_LOGIN_TIMEOUT_MS,
    });
    const token = await waiting.token.finally(() => {
      waiting = undefined;
    });
    const outcome = await takeToken(token);
    if (!outcome.ok && !outcome.isKept) throw new Error(outcome.message);
    return {
      started: false,
      authenticated: account.describe().authenticated,
      message: outcome.ok
        ? `Signed in to ${DISPLAY_NAME}.`
        : `Signed in, but profile refresh failed: ${outcome.message}. Use Refresh profile in Settings.`,
    };
  }

  async function signInByLink(): Promise<SignInResult & { message: string }> {
    await openInBrowser(endpoints.signInStart);
    linkExpectedUntil = Date.now() + DESKTOP_BROWSER_LOGIN_TIMEOUT_MS;
    return {
      started: true,
      authenticated: false,
      message: 'Complete sign-in in your browser. The IDE opens when you finish.',
    };
  }

  async function signInByPolling(): Promise<SignInResult & { message?: string }> {
    const query = `?state=${randomBytes(24).toString('hex')}`;
    await openInBrowser(endpoints.signInBridge + query);
    for (const end = Date.now() + DESKTOP_AUTH_TTL_MS; Date.now() < end; await sleep(DESKTOP_AUTH_POLL_MS)) {
      const reply = await platform
        .getJsonWithHeaders(endpoints.signInPoll + query, platform.clientHeaders())
        .catch((): JsonObject => ({}));
      if (reply.authenticated === true && textOf(reply.user_uuid)) return takePolled(reply);
    }
    throw new Error('Login timed out. Complete login in browser and try again.');
  }

  /** The platform itself named the user, so the account holds even when its profile cannot be read now. */
  async function takePolled(reply: JsonObject): Promise<SignInResult & { message?: string }> {
    const token = textOf(reply.desktop_token);
    turn++;
    if (token) await tokens.keep(token);
    else tokens.forget();
    account.change({
      userUuid: textOf(reply.user_uuid),
      userName: textOf(reply.user_name),
      userEmail: textOf(reply.user_email),
      source: token ? 'browser-sync' : 'desktop-login',
    });
    const outcome = await refreshProfile();
    void telemetry.track('auth.login_success', {
      auth_source: outcome.ok ? account.source() : 'desktop-login',
      has_user_uuid: true,
      ...(!outcome.ok && { profile_hydrate_failed: true }),
    });
    return { ...account.describe(), ...(!outcome.ok && { message: outcome.message }) };
  }

  return {
    refreshProfile,

    signIn(): Promise<SignInResult & { message?: string }> {
      if (config.signIn.legacyPoll) return signInByPolling();
      return config.signIn.httpCallback ? signInByCallback() : signInByLink();
    },

    /**
     * Takes a token that a link brought: at once when a sign-in waits for it, else only after the person has
     * agreed. Undefined when nothing came of it.
     */
    async takeLink(token: string): Promise<Outcome | undefined> {
      if (token === arriving) return undefined;
      if (waiting) return void waiting.finish(token);
      const isExpected = Date.now() < linkExpectedUntil || token === (await tokens.read());
      if (!isExpected && !(await isWanted(token))) return undefined;
      linkExpectedUntil = 0;
      return takeToken(token);
    },

    signOut(): void {
      turn++;
      tokens.forget();
      account.change(NOBODY);
      void telemetry.track('auth.logout', { auth_source: 'manual_clear' });
    },
  };
}

/** Whether the platform has answered, and it was a no. */
const isRefusal = (error: unknown): boolean =>
  error instanceof BackendRequestError && error.status >= 400 && error.status < 500;
