/**
 * Signing in through the system's browser, and reading who it was. An account only ever changes together with
 * its token: a new token is first shown to the platform, and one that is refused leaves all as it was.
 */
import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { JsonObject } from '../../../json.ts';
import { textOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import { DISPLAY_NAME, sanitizeUserFacingMessage } from '../../messages/messages.ts';
import { BackendRequestError } from '../../platform/failures.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { type Account, NOBODY } from '../account.ts';
import type { SignInPage, SignInResult } from '../channels.ts';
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
  /** No sign-in waits for the browser any more. */
  readonly onWaitEnd: () => void;
  /** Asks the person whether to sign in with an account that nobody here asked for. */
  readonly confirmAccount: (account: Account) => Promise<boolean>;
}

/** A sign-in that waits for the browser to come back. */
interface Waiting {
  /** Only the page that was opened for it knows this. What brings it is taken without a question. */
  readonly mark: string;
  page?: SignInPage;
  callback?: Callback;
}

/** Tells the person who wants to sign in where to do it. */
type ShowPage = (page: SignInPage) => void;

const CANCELLED = 'Sign-in cancelled.';

export function createSignIn(options: SignInOptions) {
  const { config, platform, account, tokens, telemetry, confirmAccount } = options;
  const { endpoints } = config;
  let waiting: Waiting | undefined;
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
    message: wordsFor(error, 'Your profile could not be read'),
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

  function takeToken(token: string): Promise<Outcome> {
    arriving = token;
    return changeAccount(token).finally(() => {
      arriving = '';
    });
  }

  /** Signs in with a token. While the platform cannot be asked, one is kept only if it replaces none. */
  async function changeAccount(token: string): Promise<Outcome> {
    if (token === (await tokens.read())) return refreshProfile();
    const now = ++turn;
    let next: Account;
    try {
      next = readAccount(await askProfile({ Authorization: `Bearer ${token}` }, true), 'browser-sync');
      if (now !== turn) return { ok: false, message: CANCELLED };
    } catch (error) {
      if (now !== turn) return { ok: false, message: CANCELLED };
      const isKept = !isRefusal(error) && !account.identity().userUuid && !(await tokens.read());
      if (isKept) await tokens.keep(token);
      return { ...failed(error), isKept };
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

  /** A sign-in that waited until now waits no more. */
  function startWaiting(): Waiting {
    waiting = { mark: randomBytes(24).toString('hex') };
    return waiting;
  }

  function stopWaiting(own = waiting): void {
    if (!own || own !== waiting) return;
    waiting = undefined;
    options.onWaitEnd();
  }

  /** Opens the page in the browser. Where none opens, the person can still take the address to one. */
  async function openPage(own: Waiting, address: string, show: ShowPage): Promise<void> {
    const isOpen = await options.openInBrowser(address).then(
      () => true,
      () => false,
    );
    own.page = { address, isOpen };
    if (own === waiting) show(own.page);
  }

  const isSomebody = () => account.describe().authenticated;

  async function signInByCallback(show: ShowPage): Promise<SignInResult & { message: string }> {
    if (waiting) {
      if (waiting.page) show(waiting.page);
      throw new Error('Sign-in already in progress. Finish in the browser or wait.');
    }
    const own = startWaiting();
    // What the last sign-in brought may only be read now.
    if (!isSomebody() && (await refreshProfile()).ok) {
      stopWaiting(own);
      return signedIn({ ok: true });
    }
    own.callback = awaitToken({
      mark: own.mark,
      open: (callback) =>
        void openPage(own, `${endpoints.signInStart}?cb=${encodeURIComponent(callback)}`, show),
      confirm: isWanted,
      timeoutMs: DESKTOP_BROWSER_LOGIN_TIMEOUT_MS,
    });
    const token = await own.callback.token.finally(() => stopWaiting(own));
    const outcome = await takeToken(token);
    if (!outcome.ok && !outcome.isKept) throw new Error(outcome.message);
    return signedIn(outcome);
  }

  const signedIn = (outcome: Outcome) => ({
    started: false,
    authenticated: isSomebody(),
    message: outcome.ok
      ? `Signed in to ${DISPLAY_NAME}.`
      : `Signed in, but your profile could not be read: ${outcome.message.replace(/\.$/, '')}. Press Login to try again.`,
  });

  async function signInByLink(show: ShowPage): Promise<SignInResult & { message: string }> {
    const own = startWaiting();
    setTimeout(() => stopWaiting(own), DESKTOP_BROWSER_LOGIN_TIMEOUT_MS).unref();
    await openPage(own, `${endpoints.signInStart}?state=${own.mark}`, show);
    return {
      started: true,
      authenticated: false,
      message: 'Complete sign-in in your browser. The IDE opens when you finish.',
    };
  }

  async function signInByPolling(show: ShowPage): Promise<SignInResult & { message?: string }> {
    const own = startWaiting();
    const query = `?state=${own.mark}`;
    try {
      await openPage(own, endpoints.signInBridge + query, show);
      const end = Date.now() + DESKTOP_AUTH_TTL_MS;
      for (; Date.now() < end; await sleep(DESKTOP_AUTH_POLL_MS)) {
        const reply = await platform
          .getJsonWithHeaders(endpoints.signInPoll + query, platform.clientHeaders())
          .catch((): JsonObject => ({}));
        if (own !== waiting) throw new Error(CANCELLED);
        if (reply.authenticated === true && textOf(reply.user_uuid)) return await takePolled(reply);
      }
      throw new Error('Login timed out. Complete login in browser and try again.');
    } finally {
      stopWaiting(own);
    }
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

    /** `show` is told the address of the sign-in page once the browser was asked to open it. */
    signIn(show: ShowPage): Promise<SignInResult & { message?: string }> {
      if (config.signIn.legacyPoll) return signInByPolling(show);
      return config.signIn.httpCallback ? signInByCallback(show) : signInByLink(show);
    },

    cancel(): void {
      waiting?.callback?.fail(new Error(CANCELLED));
      stopWaiting();
    },

    /**
     * Takes a token that a link brought: at once when it has the mark of the sign-in that waits for it, else
     * only after the person has agreed. Undefined when nothing came of it.
     */
    async takeLink(token: string, mark: string): Promise<Outcome | undefined> {
      if (token === arriving) return undefined;
      if (token === (await tokens.read())) return refreshProfile();
      if (mark !== waiting?.mark && !(await isWanted(token))) return undefined;
      if (waiting?.callback) return void waiting.callback.finish(token);
      stopWaiting();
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

/** The platform's own refusals are for the person as they stand; what the system says is put into words. */
export const wordsFor = (error: unknown, fallback: string): string =>
  error instanceof BackendRequestError && error.message
    ? error.message
    : sanitizeUserFacingMessage(error instanceof Error ? error.message : '', { fallback });

/** Whether the platform has answered, and it was a no. */
const isRefusal = (error: unknown): boolean =>
  error instanceof BackendRequestError && error.status >= 400 && error.status < 500;
