/** The exchanges that a folder's history holds, with two windows open on it. */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

const load = async () => {
  const page = {
    ...(await import('./history.ts')),
    ...(await import('../../workspace/page/folder.ts')),
  };
  page.followHistory();
  return page;
};

test('the newest thirty stay with what is pinned, and neither window loses what the other has changed', async () => {
  const host = await openHost();
  const [one, other] = [await host.openWindow(load), await host.openWindow(load)];
  for (const page of [one, other]) await page.adoptFolder(join(host.home.folder, 'shop'));
  const now = vi.spyOn(Date, 'now');
  for (let at = 0; at < 31; at++) {
    now.mockReturnValue(at + 1);
    await one.pushAiHistory(`prompt ${at}`, 'Yes.');
  }
  now.mockRestore();
  await other.changeAiHistory((all) =>
    all.map((entry, at) => (at === 29 ? { ...entry, pinned: true } : entry)),
  );
  await one.pushAiHistory('last', 'Yes.');
  await other.changeAiHistory((all) => all.filter(({ prompt }) => prompt !== 'prompt 30'));
  const promptsOf = ({ aiHistory }: typeof one) => aiHistory.peek().map(({ prompt }) => prompt);
  const prompts = promptsOf(other);
  expect([prompts.length, prompts[0], prompts[1], prompts.at(-1)]).toEqual([
    29,
    'last',
    'prompt 29',
    'prompt 1',
  ]);
  await expect.poll(() => promptsOf(one)).toEqual(prompts);
  await one.adoptFolder(join(host.home.folder, 'blog'));
  expect(promptsOf(one)).toEqual([]);
  await one.adoptFolder(join(host.home.folder, 'shop'));
  await expect.poll(() => promptsOf(one)).toEqual(prompts);
});
