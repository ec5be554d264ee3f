/** From the welcome screen to the business pages and back. */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openWorkbench } from '../../../test/workbench.ts';
import { accountChannels } from '../account/channels.ts';

// The way back follows the "back" of each page and not a history of visits: from the data bridge
// to the reports, from there to the hub, and from the hub, which names no page, to the welcome
// screen.
test('each page leads back to where it belongs, and a folder that opens closes them', async () => {
  const options = { files: { 'w/a.txt': '' }, env: { KUV_IDE_USER_UUID: 'ada' } };
  const { page, desktopIDE, home, close } = await openWorkbench(options);
  const go = (name: string) => page.getByRole('button', { name, exact: true }).click();
  // Looked up afresh on each call, since changing the page replaces the heading. expect.poll calls
  // it until it fits.
  const heading = () => document.querySelector('h1')?.textContent;
  await go('QAV Business');
  // The hub waits for the sign-in and the profile before it opens, so the heading changes some
  // time after the click.
  await expect.poll(heading).toBe('QAV Business Solutions');
  await go('Open MIS Reports');
  await go('Open Data Bridge');
  await expect.poll(heading).toBe('Local Data Ingestion & Export');
  await go('Back to MIS Reports');
  await expect.poll(heading).toBe('AI-Powered Management Information System');
  await go('Back to Business Solutions');
  await go('Back to QAV Home');
  await expect.poll(heading).toBe('Quorvia');

  await go('QAV Business');
  await go('Open MIS Reports');
  // Opened from two pages deep: the folder has to clear the page itself, without going back step
  // by step.
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'w') });
  // The file in the tree shows that the folder has arrived. Without this wait, the next check
  // could run too early.
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  expect(document.querySelector('.business')).toBeNull();
  await close();
});

test('keys there change nothing that one does not see, and a new text comes to the front', async () => {
  const options = { files: { 'w/a.txt': '' }, env: { KUV_IDE_USER_UUID: 'ada' } };
  const { page, desktopIDE, home, close } = await openWorkbench(options);
  await page.getByRole('button', { name: 'QAV Business' }).click();
  await page.getByRole('button', { name: 'Open MIS Reports' }).click();
  // Sent to the body and bubbling, so that listeners further up, on the document or the window,
  // get it as they would a real key.
  const press = (key: string) =>
    document.body.dispatchEvent(
      new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true }),
    );
  for (const key of ['b', 'l', 'f']) press(key);
  const { statusText } = await import('../status/page/status.ts');
  expect(statusText.value).not.toMatch(/AI chat|Find in Files/);
  press('n');
  await page.getByRole('tab', { name: 'Untitled-1' }).waitFor();
  await page.getByRole('button', { name: 'Back to the start' }).click();
  await expect.poll(() => document.querySelector('.business h1')).not.toBeNull();

  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'w') });
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  // A panel that a key had switched behind the business page would show up only now, with the
  // folder's layout in view.
  expect(document.querySelector('.layout--hide-primary-sidebar')).toBeNull();
  expect(document.querySelector('.layout--hide-assistant')).not.toBeNull();
  await close();
});

test('whoever signs out, in whichever window, leaves the business pages', async () => {
  const { page, desktopIDE, bridge, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  // The real account data is sent along again, so that the pushed states differ in "authenticated"
  // alone.
  const auth = (await desktopIDE.getAuthState()).auth!;
  const tell = (authenticated: boolean) =>
    bridge.pushToAll(accountChannels.onAuthUpdated, { ok: true, message: '', authenticated, auth });
  // Each way starts from the hub; the empty one stays there.
  const ways = [
    [],
    ['Open MIS Reports'],
    ['Open MIS Reports', 'Open Data Bridge'],
    ['Open MIS Reports', 'Launch EV MIS Demo'],
  ];
  for (const way of ways) {
    for (const name of ['QAV Business', ...way]) await page.getByRole('button', { name }).click();
    await expect.poll(() => document.querySelector('.business h1')).not.toBeNull();
    tell(false);
    await expect.poll(() => document.querySelector('.business')).toBeNull();
    // The next round needs this: the hub does not open for somebody who is signed out.
    tell(true);
  }
  await close();
});
