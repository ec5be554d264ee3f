/*
 * Follows one saved plan through two windows of a host that runs in the test's own process. The
 * window that saved it keeps it from the other until it closes; then the other is offered it and
 * may clear it. Between these steps the file is overwritten by hand, to show that foreign content
 * is neither offered nor deleted.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

test('an interrupted plan is offered once, and only what is one', async () => {
  const host = await openHost({ files: { 'shop/a.txt': '' } });
  const open = () => host.openWindow(async () => ({}));
  const [one, two] = [await open(), await open()];
  const isOffered = async ({ desktopIDE }: typeof one) => {
    const answer = await desktopIDE.composerCheckpointLoad();
    return answer.needsPrompt;
  };
  expect(await isOffered(one)).toBe(false);
  const plan = { message: 'split', summaryJson: '', composerCacheId: null, actions: [] };
  expect(await one.desktopIDE.composerCheckpointSave(plan)).toMatchObject({ ok: false });

  await one.desktopIDE.openWorkspace({ folderPath: join(host.home.folder, 'shop') });
  await one.desktopIDE.composerCheckpointSave(plan);
  expect(await isOffered(two)).toBe(false);
  // Has no effect while the first window is open; the offer after its closing proves that the file
  // survived.
  await two.desktopIDE.composerCheckpointClear();
  one.close();
  expect(await isOffered(two)).toBe(true);

  const meta = join(host.home.userData, 'workspace-meta');
  const file = join(meta, readdirSync(meta)[0]!, 'composer_checkpoint.json');
  // One whole document with another status, and one cut off in the middle.
  for (const text of ['{"status":"done"}', '{"status":"unfin']) {
    writeFileSync(file, text);
    expect(await isOffered(two)).toBe(false);
    expect(existsSync(file)).toBe(true);
  }
  await two.desktopIDE.composerCheckpointClear();
  expect(existsSync(file)).toBe(false);
});
