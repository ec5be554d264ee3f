/*
 * Drives sign-in and links from end to end, with a local platform and a home folder that are new
 * for each test. A script in place of `xdg-open` notes the address in the home, `openedAddress`
 * reads it back, and `signIn` visits it in a separate browser context. Tests start and close the
 * application themselves; as the home is handed in, closing leaves it there, and a second start
 * finds the same files.
 */
import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { accountOf, tokenOf } from '../dev/platform/accounts.ts';
import { type Platform, startPlatform } from '../dev/platform/platform.ts';
import { type App, startApp, startHost } from './app.ts';
import { eventually } from './eventually.ts';
import { type Home, makeHome } from './home.ts';

let platform: Platform;
let home: Home;
beforeEach(async () => {
  platform = await startPlatform();
  home = makeHome();
  // The system's way to open an address: here it only notes it down.
  chmodSync(home.write('bin/xdg-open', '#!/bin/sh\necho "$1" >> "$HOME/opened"\n'), 0o755);
});
afterEach(async () => {
  await platform.close();
  home.remove();
});

/**
 * A function, because platform and home are others in each test. The home's `bin` comes first in
 * PATH, so that its `xdg-open` is found before the system's.
 */
const env = () => ({
  KUV_IDE_APP_URL: platform.url,
  PATH: `${join(home.folder, 'bin')}:${process.env.PATH}`,
});
const start = (): Promise<App> => startApp({ home, env: env() });

/** Presses Login and gives back the address that the application opens. */
async function pressLogin(page: Page): Promise<string> {
  await page.locator('#welcomeUserBadge').click();
  await page.getByRole('button', { name: 'Login' }).click();
  return openedAddress();
}

/**
 * The script appends to the file, so this is a single address only while the test has had one
 * opened; two would come back as one text with a line break between them.
 */
function openedAddress(): Promise<string> {
  const file = join(home.folder, 'opened');
  return eventually(() => (existsSync(file) ? readFileSync(file, 'utf8').trim() : ''), 'the browser');
}

/** At the platform's sign-in page, in a browser that knows nothing of the workbench. */
async function signIn(address: string, { page: workbench }: App): Promise<string> {
  // A new context shares no cookies or storage with the workbench, so the address alone has to
  // link the two.
  const stranger = await workbench.context().browser()!.newContext();
  const page = await stranger.newPage();
  await page.goto(address);
  await page.getByRole('button', { name: 'Sign in' }).click();
  const heading = await page.getByRole('heading').textContent();
  await stranger.close();
  return heading ?? '';
}

const badge = (page: Page) => page.getByRole('contentinfo').locator('.user-badge');

test('a person signs in through the browser and is still signed in after a restart', async () => {
  const app = await start();
  expect(await signIn(await pressLogin(app.page), app)).toBe('Signed in successfully');
  await app.page.getByText('Signed in as Ada (via browser login)').waitFor();
  await app.page.getByText('Signed in to Quorvia.').first().waitFor();
  await app.close();
  // No keychain here, so nothing of the token is on the disk.
  expect(readFileSync(join(home.userData, 'ide-settings.json'), 'utf8')).not.toContain('desktopToken');

  const again = await start();
  await expect.poll(() => badge(again.page).textContent()).toBe('Ada');
  await again.page.locator('#welcomeUserBadge').click();
  await again.page.getByRole('button', { name: 'Logout' }).click();
  await expect.poll(() => badge(again.page).textContent()).toBe('Guest');
  await again.close();
});

test('what a foreign page tries changes nothing, while a sign-in waits and afterwards', async () => {
  const eve = tokenOf(accountOf('eve@example.org', 'Eve'));
  const app = await start();
  const address = await pressLogin(app.page);
  // `cb` carries the address at which the application waits for the browser to come back. Only its
  // origin is kept, so both requests reach that listener without the rest of the address.
  const { origin } = new URL(new URL(address).searchParams.get('cb')!);
  await fetch(`${origin}/guess?token=${eve}`);
  await fetch(`${origin}/?token=${eve}`);
  const question = app.page.getByRole('dialog').filter({ hasText: /this account\?eve@example.org\s+Eve/ });
  await question.getByRole('button', { name: 'Cancel' }).click();
  const openLink = async () => {
    // A second launch on the same home: it ends with 0, and the question comes up in the page that
    // is already open.
    const launch = startHost(home, { env: env(), args: [`kuv-ide://auth?token=${eve}`] });
    expect(await launch.ended).toBe(0);
    await question.waitFor();
  };
  await openLink();
  await question.getByRole('button', { name: 'Cancel' }).click();
  // The address from before the two refusals still has to work.
  await signIn(address, app);
  await expect.poll(() => badge(app.page).textContent()).toBe('Ada');

  await openLink();
  // Someone who goes on typing has not agreed.
  await app.page.keyboard.press('Enter');
  // This click needs the question to be open still: had Enter answered it either way, the button
  // would be gone and the click would time out.
  await question.getByRole('button', { name: 'Cancel' }).click();
  await expect.poll(() => badge(app.page).textContent()).toBe('Ada');
  await app.close();
});

test('where no browser opens, the address to sign in at is there to copy', async () => {
  // Replaces the script from `beforeEach`. This one fails and notes nothing down, so the address
  // is taken from the dialog's field further on.
  chmodSync(home.write('bin/xdg-open', '#!/bin/sh\nexit 3\n'), 0o755);
  const app = await start();
  const login = app.page.getByRole('button', { name: 'Login' });
  const waiting = app.page.getByRole('dialog', { name: 'No browser could be opened' });
  await app.page.locator('#welcomeUserBadge').click();
  await login.click();
  await waiting.getByRole('button', { name: 'Cancel' }).click();
  await app.page.getByText('Sign-in cancelled.').first().waitFor();
  await login.click();
  // Whoever has put it aside finds it again.
  await waiting.waitFor();
  // Escape only puts the dialog aside, whereas Cancel above has ended the sign-in.
  await app.page.keyboard.press('Escape');
  await login.click();
  await signIn(await waiting.getByLabel('Address').inputValue(), app);
  await app.page.getByText('Signed in as Ada (via browser login)').waitFor();
  await expect.poll(() => waiting.count()).toBe(0);
  await app.close();
});

test('a prompt that a link hands over fills the composer once, and is sent once somebody has signed in', async () => {
  home.write('project/a.txt', '');
  const app = await start();
  await app.page.getByRole('button', { name: 'Open project' }).click();
  await app.page.getByRole('combobox', { name: 'Path' }).fill(join(home.folder, 'project'));
  await app.page.keyboard.press('Enter');
  await app.page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  const launch = startHost(home, { env: env(), args: ['kuv-ide://corvel?prompt=Build%20a%20clock'] });
  expect(await launch.ended).toBe(0);
  const prompt = app.page.locator('#aiComposer textarea');
  // Nothing clicks into the field before the typing below, so the composer must have the keyboard
  // by now, and what is typed must take the place of the link's words.
  await expect.poll(() => prompt.inputValue()).toBe('Build a clock');
  // What somebody types next is no more of a stranger's prompt.
  await app.page.keyboard.type('Build a watch');
  // The host tells it again after half a second and after 1.4 s.
  await app.page.waitForTimeout(1_700);
  await expect.poll(() => prompt.inputValue()).toBe('Build a watch');

  await prompt.press('Enter');
  await app.page.getByRole('button', { name: 'Login & run' }).click();
  // Nothing sends the prompt again after this: it was held back and has to go out by itself.
  await signIn(await openedAddress(), app);
  await app.page.getByText('This is the local platform').waitFor();
  expect(await app.page.getByText('Sign in to use Agent tools.').count()).toBe(0);
  expect(await prompt.inputValue()).toBe('');
  await app.close();
});
