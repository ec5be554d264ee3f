import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startPlatform } from '../../../dev/platform/platform.ts';
import { openHost } from '../../../test/in-process.ts';
import { serialChannels, VIRTUAL_DEVICE } from '../serial/channels.ts';
import { buildVirtualIotDeviceLocalAnalysis } from './analysis.ts';

test('the local analysis names what the log shows, and no fault before there is one', () => {
  const before = buildVirtualIotDeviceLocalAnalysis('rst:0x1 (POWERON_RESET)\r\n[D][telemetry] tick=1');
  expect(before).toContain('Boot completed');
  expect(before).toContain('holds no hard fault yet');
  expect(before).not.toContain('MQTT broker');
  expect(buildVirtualIotDeviceLocalAnalysis('E i2c: NACK')).toContain('I2C bus fault');
});

test('a real log goes to the agent with the firmware it names, without secrets, and only with consent', async () => {
  const platform = await startPlatform();
  const host = await openHost({
    files: { 'w/src/main.cpp': 'int main() {}', 'w/.env': 'A=1' },
    env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' },
  });
  const log = { connected: true, baudRate: 9600, lineCount: 1, updatedAt: 1, simulated: false };
  let answer = {
    ...log,
    path: '/dev/ttyUSB0',
    text: 'src/main.cpp:3: panic\n./.env: bad\nwifi password: hunter22\n',
  };
  host.bridge.handle(serialChannels.iotGetLogBuffer, () => answer);
  const confirm = vi.fn(async () => false);
  vi.doMock('../dialogs/page/dialogs.tsx', async (original) => ({ ...(await original<object>()), confirm }));
  const page = await host.openWindow(async () => ({
    ...(await import('../workspace/page/folder.ts')),
    ...(await import('../account/page/install.ts')),
    ...(await import('../serial/page/state.ts')),
    ...(await import('../chat/page/chats.ts')),
    ...(await import('./page/analyze.ts')),
    ...(await import('../agent/page/run.ts')),
    ...(await import('../agent/page/install.tsx')),
  }));
  await page.installAccount();
  page.installAgent();
  const folder = join(host.home.folder, 'w');
  await page.desktopIDE.openWorkspace({ folderPath: folder });
  await page.adoptFolder(folder);

  await page.triggerAnalyzeWithQav();
  await expect.poll(() => platform.requests('sorvik/ai-chat-stream').length).toBe(1);
  const { message } = platform.requests('sorvik/ai-chat-stream')[0]!.body as { message: string };
  expect(message).toContain('Serial port: /dev/ttyUSB0');
  expect(message).toContain('int main() {}');
  expect(message).not.toContain('A=1');
  expect(message).not.toContain('hunter22');

  page.iotIncludeInAiContext.value = false;
  await expect.poll(() => page.currentRun.value).toBeNull();
  await page.triggerAnalyzeWithQav();
  expect(confirm).toHaveBeenCalledOnce();
  expect(platform.requests('sorvik/ai-chat-stream')).toHaveLength(1);

  answer = { ...answer, path: VIRTUAL_DEVICE };
  await page.triggerAnalyzeWithQav();
  expect(page.activeChat.value.bubbles.value).toHaveLength(2);
  expect(platform.requests('sorvik/ai-chat-stream')).toHaveLength(1);
  host.kill();
  await platform.close();
});
