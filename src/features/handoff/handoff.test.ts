import { expect, test } from 'vitest';
import { openHost } from '../../../test/in-process.ts';
import { handoffChannels } from './channels.ts';

test('a prompt that is handed over leaves the one that is being written in its chat', async () => {
  const host = await openHost();
  const page = await host.openWindow(async () => ({
    ...(await import('./page/install.ts')),
    ...(await import('../chat/page/chats.ts')),
    ...(await import('../composer/page/composer.ts')),
  }));
  page.installHandoff();
  const drafts = () => page.chats.value.map(({ draft }) => draft.value);
  const handOver = (prompt: string, ts: number) =>
    host.bridge.pushToAll(handoffChannels.onCorvelBridge, { prompt, source: 'deeplink', ts });
  handOver('Build a clock', 1000);
  await expect.poll(drafts).toEqual(['Build a clock']);
  page.promptText.value = 'Build a watch';
  handOver('Build a sundial', 3000);
  await expect.poll(drafts).toEqual(['Build a watch', 'Build a sundial']);
  expect(page.promptText.value).toBe('Build a sundial');
});
