import { chmodSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { json } from '../../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../../dev/platform/platform.ts';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import { loadConfig } from '../../config/host/config.ts';
import { DEFAULT_SERVER } from '../../messages/messages.ts';
import { createPlatformClient } from '../../platform/host/client.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';
import { openWorkspace } from '../../workspace/host/active.ts';
import type { HealthRequest, SystemHealth } from '../channels.ts';
import { checkTool, registerHealth } from './health.ts';

let platform: Platform;
let folder: string;
beforeAll(async () => {
  platform = await startPlatform();
  folder = mkdtempSync(join(tmpdir(), 'health-'));
});
afterAll(async () => {
  rmSync(folder, { recursive: true });
  await platform.close();
});

/** Asks as the page does. */
function openHealth(): (request?: HealthRequest) => Promise<SystemHealth> {
  const config = loadConfig({ appFolder: '/nowhere', env: { APP_URL: platform.url } });
  const client = createPlatformClient({ config, account: () => ({ userUuid: '', userEmail: '' }) });
  const handlers = new Map<string, (request: HealthRequest) => Promise<SystemHealth>>();
  registerHealth({
    bridge: { handle: (channel, handler) => void handlers.set(channel.name, handler as never) } as Bridge,
    config,
    platform: client,
    settings: {} as SettingsFile,
  });
  return (request = {}) => handlers.get('ide:system-health')!(request);
}

test('without a platform and without a folder', async () => {
  platform.script('api/ide/diagnostics', json({}, 500));
  const { checks } = await openHealth()();
  expect(checks).toMatchObject({
    backend_api: { ok: false, message: DEFAULT_SERVER },
    gcp_api: { ok: false, message: 'AI service is not reachable from the server.' },
    workspace_disk: { ok: false, message: 'No workspace folder open' },
  });
});

test('each check tells its own state, and one that stops work shows in the whole', async () => {
  const service = { configured: true, reachable: false, message: 'No quota' };
  platform.script('api/ide/diagnostics', json({ gcp_api: service }));
  openWorkspace(folder);
  // A host was killed while it looked.
  writeFileSync(join(folder, '.kuv_ide_health_probe_77.tmp'), 'ok');
  const { checks, overall_ok } = await openHealth()();
  expect(overall_ok).toBe(false);
  expect(checks).toMatchObject({
    backend_api: { ok: true, url: `${platform.url}/api/ide/diagnostics` },
    gcp_api: { ok: false, ...service },
    workspace_disk: { ok: true, path: folder },
    compilers: { node: { ok: true, version: process.version } },
  });
  expect(readdirSync(folder)).toEqual([]);
});

test('another folder is looked at alone; who asks for all gets all', async () => {
  const check = openHealth();
  const asked = () => platform.requests('api/ide/diagnostics').length;
  const before = asked();
  await Promise.all([check({ isFolderNew: true }), check({ isFolderNew: true })]);
  openWorkspace(tmpdir());
  const { checks, overall_ok } = await check({ isFolderNew: true });
  expect([checks.workspace_disk, overall_ok]).toEqual([{ ok: true, path: tmpdir() }, true]);
  expect(asked()).toBe(before + 1);
  await check();
  expect(asked()).toBe(before + 2);
});

test.skipIf(process.platform === 'win32').each([
  ['echo 8.2; echo more', { ok: true, version: '8.2' }],
  ['echo 8.2 >&2', { ok: true, version: 'installed' }],
  ['echo no licence >&2; exit 3', { ok: false, message: 'no licence' }],
  ['exit 3', { ok: false, message: 'Exit 3' }],
])('a tool that does "%s"', async (script, result) => {
  const tool = join(folder, 'tool');
  writeFileSync(tool, `#!/bin/sh\n${script}\n`);
  chmodSync(tool, 0o755);
  expect(await checkTool(tool)).toEqual(result);
});
