/*
 * Runs createSignIn with the real settings file, account state and token store against a platform
 * started afresh for each test, while the test supplies the browser, the keychain and the person's
 * consent. Calling start() again acts as a restart: memory is new, and only the folder and the
 * keychain in `place` carry over. Tests steer the platform by scripting answers for the profile
 * request, and check both the account shown and the requests that the platform received.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { accountOf, tokenOf } from '../../../../dev/platform/accounts.ts';
import { held, json } from '../../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../../dev/platform/platform.ts';
import { type KeyPlace, openKeychain } from '../../../shell/keychain.ts';
import { loadConfig } from '../../config/host/config.ts';
import { createPlatformClient } from '../../platform/host/client.ts';
import { openSettingsFile } from '../../preferences/host/settings-file.ts';
import { openUserData } from '../../userdata/host/userdata.ts';
import type { SignInPage } from '../channels.ts';
import { loadAccount } from './account.ts';
import { createSignIn } from './sign-in.ts';
import { openTokenStore } from './token.ts';

let platform: Platform;
let folder: string;
/** The system's keychain; undefined on a machine without one. */
let place: KeyPlace | undefined;
beforeEach(async () => {
  platform = await startPlatform();
  folder = mkdtempSync(join(tmpdir(), 'account-'));
  // The secret belongs to the test and not to one start(), so a token encrypted before a restart
  // can be decrypted after it.
  let secret: string | null = null;
  place = { getPassword: async () => secret, setPassword: async (next) => void (secret = next) };
});
afterEach(async () => {
  rmSync(folder, { recursive: true });
  await platform.close();
});

const ADA = accountOf('ada@example.org', 'Ada');
const EVE = accountOf('eve@example.org', 'Eve');

/** The application, started on the same folder each time. */
function start({ env = {} as Record<string, string>, agrees = false, browser = signInAs(ADA) } = {}) {
  // The test's own variables come last and choose the way of signing in: the callback page unless
  // KUV_IDE_LOGIN_HTTP_CALLBACK is '0' or KUV_IDE_LOGIN_LEGACY_POLL is '1'.
  const config = loadConfig({ appFolder: '/nowhere', env: { APP_URL: platform.url, ...env } });
  const settings = openSettingsFile(openUserData(folder));
  const account = loadAccount(settings, config.userUuid);
  const keychain = openKeychain(async () => place ?? Promise.reject(new Error('There is no keychain')));
  const confirmAccount = vi.fn(async () => agrees);
  /** What the person is shown of a sign-in that waits. */
  const pages: (SignInPage | 'over')[] = [];
  const signIn = createSignIn({
    config,
    platform: createPlatformClient({ config, account: account.identity }),
    account,
    tokens: openTokenStore(settings, keychain),
    telemetry: { track: async () => {} },
    openInBrowser: browser,
    confirmAccount,
    // Recorded in the same list as the pages, so that a test can tell from the last entry whether
    // a sign-in still waits.
    onWaitEnd: () => pages.push('over'),
  });
  return {
    ...signIn,
    signIn: () => signIn.signIn((page) => pages.push(page)),
    // An empty mark equals neither the 48 hex characters of a waiting sign-in nor the undefined of
    // none, so a link without a mark leads to the question.
    takeLink: (token: string, mark = '') => signIn.takeLink(token, mark),
    settings,
    who: () => account.describe().auth.userName,
    confirmAccount,
    pages,
  };
}

/** A person who fills in the platform's form; the browser then goes where the platform sends it. */
const signInAs =
  ({ name, email }: { name: string; email: string }) =>
  async (address: string) => {
    // fetch follows redirects, so the status checked next is that of the last page the browser
    // reaches.
    const done = await fetch(address, { method: 'POST', body: new URLSearchParams({ name, email }) });
    expect(done.status).toBe(200);
    await done.text();
  };

const fullDisk = () => {
  throw new Error('ENOSPC: no space left on device');
};

const file = () => readFileSync(join(folder, 'ide-settings.json'), 'utf8');

test('a sign-in in the browser lasts beyond a restart, its token only encrypted', async () => {
  expect(await start().signIn()).toMatchObject({ authenticated: true, message: 'Signed in to Quorvia.' });
  expect(file()).not.toContain(tokenOf(ADA));

  const restarted = start();
  // The name is there before any request, so it comes from the settings file.
  expect(restarted.who()).toBe('Ada');
  expect(await restarted.refreshProfile()).toEqual({ ok: true });
  // The token store of this start began empty, so the right header proves that the token was
  // decrypted from the file.
  expect(platform.requests('api/user-profile').at(-1)!.headers.authorization).toBe(`Bearer ${tokenOf(ADA)}`);

  restarted.signOut();
  expect(file()).not.toMatch(/desktopToken|Ada/);
  expect(start().who()).toBe('');
});

test('a sign-in that cannot be stored leaves the account with its own token', async () => {
  await start().signIn();
  const app = start({ browser: signInAs(EVE) });
  // The token store holds this same settings object, so its next write throws. That happens before
  // the new token is held and before the account changes, which is why both stay Ada's.
  Object.assign(app.settings, { write: fullDisk });
  await expect(app.signIn()).rejects.toThrow('ENOSPC');
  expect(app.who()).toBe('Ada');
  await app.refreshProfile();
  expect(platform.requests('api/user-profile').at(-1)!.headers.authorization).toBe(`Bearer ${tokenOf(ADA)}`);
});

test('without a keychain the token lives until the application ends', async () => {
  place = undefined;
  const app = start();
  await app.signIn();
  expect(await app.refreshProfile()).toEqual({ ok: true });
  expect(file()).not.toContain('desktopToken');
  // The first start kept the token only in memory; the second finds none in the file and answers
  // without asking the platform.
  expect(await start().refreshProfile()).toEqual({ ok: false, message: 'Sign in to load your profile.' });
});

test('a token that an older version stored in the clear is encrypted once that is possible', async () => {
  // Without the desktopTokenSafeStorage member, the token store takes these bytes for the token
  // itself, merely in base64.
  const auth = { userUuid: ADA.uuid, desktopTokenEnc: Buffer.from(tokenOf(ADA)).toString('base64') };
  start().settings.write('auth', auth);
  const keychain = place;
  // With no keychain the encryption fails; the token is still used, and the file stays as it was.
  place = undefined;
  expect(await start().refreshProfile()).toEqual({ ok: true });
  expect(file()).toContain(auth.desktopTokenEnc);
  place = keychain;
  expect(await start().refreshProfile()).toEqual({ ok: true });
  expect(file()).not.toContain(auth.desktopTokenEnc);
  // This start reads the rewritten record, and so shows that the encrypted form can be read back.
  expect(await start().refreshProfile()).toEqual({ ok: true });
});

test('while a sign-in waits, nobody else can end it', async () => {
  const tried: unknown[] = [];
  const app = start({
    // Runs while the sign-in waits, so each request below meets a live callback; Ada's form at the
    // end is what finishes it.
    async browser(address) {
      const callback = new URL(address).searchParams.get('cb')!;
      const token = `?token=${tokenOf(EVE)}`;
      const ask = async (url: URL, method = 'GET') => tried.push((await fetch(url, { method })).status);
      await ask(new URL(`/guess${token}`, callback));
      await ask(new URL(callback));
      await ask(new URL(callback + token), 'POST');
      // At the root path the token lacks the callback's own address, so the person is asked about
      // Eve. As agrees is false by default, the wait goes on.
      const page = await (await fetch(new URL(`/${token}`, callback))).text();
      expect(page).not.toContain(tokenOf(EVE));
      await expect(app.signIn()).rejects.toThrow('Sign-in already in progress');
      await signInAs(ADA)(address);
    },
  });
  await app.signIn();
  // In order: a wrong path, the right path without a token, and the right path with a token but by
  // POST.
  expect(tried).toEqual([404, 404, 405]);
  expect(app.confirmAccount).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ userName: 'Eve' }));
  expect(app.who()).toBe('Ada');
});

test('the page that brings the token runs nothing that came with it', async () => {
  const app = start({
    async browser(address) {
      const callback = new URL(address).searchParams.get('cb')!;
      const answer = await fetch(`${callback}?token=${encodeURIComponent('"><script>alert(1)</script>')}`);
      // Looks for the script's end with a bare angle bracket, so a copy of the token with its
      // brackets escaped would pass.
      expect(await answer.text()).not.toContain('alert(1)<');
      expect(answer.headers.get('content-security-policy')).toMatch(/script-src 'nonce-/);
    },
  });
  await expect(app.signIn()).rejects.toThrow('Sign in again.');
});

test('a link that nobody asked for changes the account only when the person agrees', async () => {
  await start().signIn();
  const declines = start();
  expect(await declines.takeLink(tokenOf(EVE))).toBeUndefined();
  expect(await declines.takeLink('nonsense')).toBeUndefined();
  // One question for two links: the platform names nobody for the second token, so it is dropped
  // before the person is asked.
  expect([declines.who(), declines.confirmAccount.mock.calls.length]).toEqual(['Ada', 1]);

  const agrees = start({ agrees: true });
  expect(await agrees.takeLink(tokenOf(EVE))).toEqual({ ok: true });
  expect(start().who()).toBe('Eve');
});

test('a link with its mark ends the sign-in that waits for one; a refused token changes nothing', async () => {
  await start().signIn();
  let mark = '';
  // Signing in by link resolves at once and leaves the mark waiting, so the test can bring the
  // link afterwards.
  const app = start({
    env: { KUV_IDE_LOGIN_HTTP_CALLBACK: '0' },
    browser: async (address) => void (mark = new URL(address).searchParams.get('state')!),
  });
  expect(await app.signIn()).toMatchObject({ started: true, authenticated: false });
  // The mark matches, so no question is asked, and the refusal comes from the platform. The token
  // is not kept, since Ada's is in place.
  expect(await app.takeLink('expired', mark)).toMatchObject({ ok: false, message: 'Sign in again.' });
  expect([app.who(), await app.refreshProfile()]).toEqual(['Ada', { ok: true }]);

  // The refused link has used up the first wait, so a new sign-in is needed; it sets `mark` anew.
  await app.signIn();
  expect(await app.takeLink(tokenOf(EVE), mark)).toEqual({ ok: true });
  expect([app.who(), app.confirmAccount.mock.calls.length]).toEqual(['Eve', 0]);
  const asked = platform.requests('api/user-profile').at(-1)!;
  // Ada was still the account in force when Eve's token was shown, so her id had to be taken out
  // of the headers.
  expect(asked.headers['x-kuv-ide-user-uuid']).toBeUndefined();
});

test.each([
  ['its own page', {}],
  ['a link', { KUV_IDE_LOGIN_HTTP_CALLBACK: '0' }],
])('while a sign-in waits for %s, a link without its mark is asked about', async (_, env) => {
  // This browser opens without an error but never comes back, which keeps the sign-in waiting.
  const app = start({ env, browser: async () => {} });
  // The catch is attached at once because cancel() rejects the callback's sign-in; the one by link
  // has already resolved by then.
  const signedIn = app.signIn().catch((error: Error) => error.message);
  // The page is shown only once the wait is set up, so links sent after this meet a waiting
  // sign-in.
  await expect.poll(() => app.pages).toHaveLength(1);
  for (const mark of ['', 'guess']) expect(await app.takeLink(tokenOf(EVE), mark)).toBeUndefined();
  expect(app.confirmAccount.mock.calls).toMatchObject([[{ userName: 'Eve' }], [{ userName: 'Eve' }]]);
  app.cancel();
  await signedIn;
  expect(app.who()).toBe('');
});

test('where no browser opens, one can go to the address oneself, or call it off', async () => {
  const app = start({ browser: () => Promise.reject(new Error('spawn xdg-open ENOENT')) });
  const shown = () => expect.poll(() => app.pages.at(-1)).toMatchObject({ isOpen: false });
  // The expectation is attached before cancel() is called, so that the rejection finds a handler.
  const cancelled = expect(app.signIn()).rejects.toThrow('Sign-in cancelled.');
  await shown();
  app.cancel();
  await cancelled;
  expect(app.pages.at(-1)).toBe('over');

  const signedIn = app.signIn();
  // The last entry is still 'over' from the cancelled sign-in, so this waits for the page of the
  // new one.
  await shown();
  await signInAs(ADA)((app.pages.at(-1) as SignInPage).address);
  expect(await signedIn).toMatchObject({ authenticated: true });
  expect(app.pages.at(-1)).toBe('over');
});

test('a platform that cannot be reached is told of in words', async () => {
  const app = start();
  await app.signIn();
  await platform.close();
  const outcome = await app.refreshProfile();
  // Started again before the expectation, so that afterEach has a running platform to close even
  // if the check fails.
  platform = await startPlatform();
  expect(outcome).toMatchObject({ message: expect.stringMatching(/^The local account server cannot/) });
});

test('a platform that cannot tell the profile just now keeps the new token for later', async () => {
  // A 503 is no refusal, as only 400 to 499 count as one. With no account and no earlier token to
  // replace, the new token is kept.
  platform.script('api/user-profile', json({ message: 'Busy' }, 503));
  const answer = await start().signIn();
  expect(answer).toMatchObject({
    authenticated: false,
    message: 'Signed in, but your profile could not be read: Busy. Press Login to try again.',
  });
  const restarted = start();
  await restarted.refreshProfile();
  expect(restarted.who()).toBe('Ada');
});

test('Login then takes that token, and opens the browser only where it is refused', async () => {
  const browser = vi.fn(signInAs(ADA));
  const app = start({ browser });
  platform.script('api/user-profile', json({ message: 'Busy' }, 503));
  await app.signIn();
  expect(await app.signIn()).toMatchObject({ authenticated: true, message: 'Signed in to Quorvia.' });
  // The second Login found the kept token and read the profile with it, so the browser was opened
  // only by the first.
  expect(browser).toHaveBeenCalledTimes(1);

  app.signOut();
  // The 503 meets the first sign-in below, whose token is kept. The 401 meets the second one's try
  // with that token, so the browser opens again: 1 before, then 2 and 3.
  platform.script('api/user-profile', json({ message: 'Busy' }, 503), json({ message: 'Expired' }, 401));
  await app.signIn();
  expect(await app.signIn()).toMatchObject({ authenticated: true });
  expect(browser).toHaveBeenCalledTimes(3);
});

test.each([
  ['has signed out', async (app: ReturnType<typeof start>) => app.signOut(), ''],
  [
    'has signed in as somebody else',
    async (app: ReturnType<typeof start>) => expect(await app.takeLink(tokenOf(EVE))).toEqual({ ok: true }),
    'Eve',
  ],
])('a slow answer signs nobody in who %s since', async (_, act, who) => {
  const app = start({ agrees: true });
  // Ada's profile is held back until release(), which leaves time to act between the request and
  // its answer.
  const slow = held(json({ ok: true, ...ADA }));
  platform.script('api/user-profile', slow);
  const signedIn = app.signIn().catch((error: Error) => error.message);
  // Waits until the platform has the request; acting sooner would not test an answer that arrives
  // late.
  await expect.poll(() => platform.requests('api/user-profile')).toHaveLength(1);
  await act(app);
  slow.release();
  // Signing out or taking Eve's token raised `turn`, so Ada's answer belongs to an earlier turn
  // and is discarded.
  expect(await signedIn).toBe('Sign-in cancelled.');
  expect(app.who()).toBe(who);
});

test('where the platform is asked again and again, its own word for the user counts', async () => {
  // This answer meets the profile request that follows a successful poll. The account was already
  // set from the poll's reply, so 'Busy' comes back as a message beside a signed-in Ada.
  platform.script('api/user-profile', json({ message: 'Busy' }, 503));
  const app = start({ env: { KUV_IDE_LOGIN_LEGACY_POLL: '1' } });
  expect(await app.signIn()).toMatchObject({
    authenticated: true,
    message: 'Busy',
    auth: { userName: 'Ada', source: 'browser-sync' },
  });
});
