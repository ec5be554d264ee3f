import { expect, test } from 'vitest';
import { startApp } from './app.ts';

test('without a window of its own the workbench opens once at the printed address', async () => {
  const app = await startApp();
  const [address] = await app.host.says(/http:\S+\/open\/\S+/);
  expect((await fetch(address)).status).toBe(403);
  await app.close();
});
