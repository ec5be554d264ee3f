/*
 * Follows telemetry sessions by the requests that they leave at a local platform. Each test gets a
 * new platform and a new temporary settings folder, both removed afterwards, so device numbers and
 * requests do not leak between tests. The calls are awaited, so the requests can be read at once
 * without polling.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { json } from '../../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../../dev/platform/platform.ts';
import { loadConfig } from '../../config/host/config.ts';
import { createPlatformClient } from '../../platform/host/client.ts';
import { openSettingsFile } from '../../preferences/host/settings-file.ts';
import { openUserData } from '../../userdata/host/userdata.ts';
import { createTelemetry } from './telemetry.ts';

let platform: Platform;
let folder: string;
beforeEach(async () => {
  platform = await startPlatform();
  folder = mkdtempSync(join(tmpdir(), 'telemetry-'));
});
afterEach(async () => {
  rmSync(folder, { recursive: true });
  await platform.close();
});

/**
 * Stands for one run of the host: it starts without a session but shares the test's folder, so a
 * second call acts as a restart on the same device.
 */
function open() {
  const config = loadConfig({ appFolder: '/nowhere', env: { APP_URL: platform.url } });
  const client = createPlatformClient({ config, account: () => ({ userUuid: '', userEmail: '' }) });
  return createTelemetry({
    config,
    platform: client,
    settings: openSettingsFile(openUserData(folder)),
    authSource: () => 'none',
  });
}

type Sent = Record<string, string>;
/**
 * Puts the last part of the path beside the body's fields, so that one object shows both where a
 * request went and what it said.
 */
const sent = (): Sent[] =>
  platform.requests().map(({ path, body }) => ({ path: path.split('/').at(-1)!, ...(body as Sent) }));

test('a session opens, tells events, and ends', async () => {
  const telemetry = open();
  // Without a session id the event is dropped, which is why the first request below is the
  // session's start.
  await telemetry.track('too.early');
  await telemetry.startSession();
  await telemetry.track('n'.repeat(80), { files: 3 });
  await telemetry.endSession();

  const [start, ...rest] = sent();
  expect(start).toMatchObject({ path: 'session-start', auth_source: 'none' });
  // Sixteen random bytes written as hex give 32 digits.
  expect(start!.session_id).toMatch(/^[\da-f]{32}$/);
  expect(rest).toMatchObject([
    { path: 'event', event_name: 'ide.started', session_id: start!.session_id },
    { path: 'event', event_name: 'n'.repeat(64), event_payload: { files: 3 } },
    { path: 'event', event_name: 'ide.stopped', event_payload: { reason: 'app_quit' } },
    { path: 'session-end', session_id: start!.session_id },
  ]);
});

test('the device keeps its number, the session gets a new one', async () => {
  await open().startSession();
  await open().startSession();
  const [first, second] = sent().filter(({ path }) => path === 'session-start');
  expect(second!.device_id).toBe(first!.device_id);
  expect(second!.session_id).not.toBe(first!.session_id);
  const settings = JSON.parse(readFileSync(join(folder, 'ide-settings.json'), 'utf8'));
  expect(settings.telemetry.deviceId).toBe(first!.device_id);
});

test('events still go out when the platform refused the session', async () => {
  // After a refusal there is no heartbeat and no "ide.started", but the session id stays set, and
  // that is all that tracking asks for.
  platform.script('desktop-ide/telemetry/session-start', json({}, 500));
  const telemetry = open();
  await telemetry.startSession();
  await telemetry.track('workspace.opened', { via: 'open-workspace' });
  expect(sent().map(({ event_name }) => event_name)).toEqual([undefined, 'workspace.opened']);
});
