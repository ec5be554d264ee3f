/*
 * Runs the health checks through an in-process host against one fake platform, and `checkTool`
 * against small shell scripts. The platform starts once and is closed after the last test, so its
 * log of requests grows from test to test. `openHealth` opens a host whose environment points at
 * that platform and hands back the probe as a window would call it. Answers are scripted before
 * the probe that reads them.
 */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { json } from '../../../../dev/platform/answers.ts';
import { startPlatform } from '../../../../dev/platform/platform.ts';
import { makeHome } from '../../../../test/home.ts';
import { openHost } from '../../../../test/in-process.ts';
import { DEFAULT_SERVER } from '../../messages/messages.ts';
import type { HealthRequest, SystemHealth } from '../channels.ts';
import { checkTool } from './health.ts';

const platform = await startPlatform();
afterAll(() => platform.close());

async function openHealth(files: Record<string, string> = {}) {
  const { home, openWindow } = await openHost({ files, env: { KUV_IDE_APP_URL: platform.url } });
  const { desktopIDE } = await openWindow(async () => ({}));
  return {
    at: (path: string) => join(home.folder, path),
    openFolder: (folderPath: string) => desktopIDE.setWorkspace({ folderPath }),
    check: async (request: HealthRequest = {}) =>
      (await desktopIDE.probeSystemHealth(request)) as SystemHealth,
  };
}

test('without a platform and without a folder', async () => {
  platform.script('api/ide/diagnostics', json({}, 500));
  const { check } = await openHealth();
  // A partial match: internet and compilers hang on the machine that runs the tests and are left
  // out.
  expect((await check()).checks).toMatchObject({
    backend_api: { ok: false, message: DEFAULT_SERVER },
    gcp_api: { ok: false, message: 'AI service is not reachable from the server.' },
    workspace_disk: { ok: false, message: 'No workspace folder open' },
  });
});

test('each check tells its own state, and one that stops work shows in the whole', async () => {
  const service = { configured: true, reachable: false, message: 'No quota' };
  platform.script('api/ide/diagnostics', json({ gcp_api: service }));
  const { at, openFolder, check } = await openHealth({ 'w/a.txt': '' });
  await openFolder(at('w'));
  const { checks, overall_ok } = await check();
  expect(overall_ok).toBe(false);
  expect(checks).toMatchObject({
    backend_api: { ok: true, url: `${platform.url}/api/ide/diagnostics` },
    gcp_api: { ok: false, ...service },
    workspace_disk: { ok: true, path: at('w') },
    compilers: { node: { ok: true, version: process.version } },
  });
});

test('another folder is looked at alone; who asks for all gets all', async () => {
  const { at, openFolder, check } = await openHealth({ 'w/a.txt': '' });
  const asked = () => platform.requests('api/ide/diagnostics').length;
  // Tests above have asked this same platform already, so only the difference counts.
  const before = asked();
  // Both probes start before either has an answer: the first leaves its running checks for the
  // second to share, which makes one request out of two.
  await Promise.all([check({ isFolderNew: true }), check({ isFolderNew: true })]);
  await openFolder(at('w'));
  const { checks, overall_ok } = await check({ isFolderNew: true });
  expect([checks.workspace_disk, overall_ok]).toEqual([{ ok: true, path: at('w') }, true]);
  expect(asked()).toBe(before + 1);
  // Without the flag the kept result is replaced, so a second request goes out.
  await check();
  expect(asked()).toBe(before + 2);
});

// The scripts need `/bin/sh` and an execute bit, which Windows does not have.
test.skipIf(process.platform === 'win32').each([
  ['echo 8.2; echo more', { ok: true, version: '8.2' }],
  ['echo 8.2 >&2', { ok: true, version: 'installed' }],
  ['echo no licence >&2; exit 3', { ok: false, message: 'no licence' }],
  ['exit 3', { ok: false, message: 'Exit 3' }],
])('a tool that does "%s"', async (script, result) => {
  const home = makeHome();
  const tool = home.write('tool', `#!/bin/sh\n${script}\n`);
  chmodSync(tool, 0o755);
  expect(await checkTool(tool)).toEqual(result);
  home.remove();
});
