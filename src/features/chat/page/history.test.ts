/** The exchanges that a folder's history holds, with two windows open on it. */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

const load = async () => {
  const page = {
    ...(await import('./history.ts')),
    ...(await import('../../workspace/page/folder.ts')),
  };
  // From here on the entries follow the folder, so the tests only have to adopt one.
  page.followHistory();
  return page;
};

test('the newest thirty stay with what is pinned, and neither window loses what the other has changed', async () => {
  const host = await openHost();
  const [one, other] = [await host.openWindow(load), await host.openWindow(load)];
  for (const page of [one, other]) await page.adoptFolder(join(host.home.folder, 'shop'));
  vi.useFakeTimers();
  for (let at = 0; at < 31; at++) {
    // The time in ms names an entry, so two pushes at the same faked time could not be told apart.
    vi.advanceTimersByTime(1);
    one.pushAiHistory(`prompt ${at}`, 'Yes.');
  }
  // Of the 31 pushed, "prompt 0" has already gone. With the newest first, index 29 is the oldest
  // one left, "prompt 1".
  other.changeAiHistory((now) => now.map((entry, at) => (at === 29 ? { ...entry, pinned: true } : entry)));
  vi.advanceTimersByTime(1);
  // One pinned entry leaves room for 29 others, so "prompt 2" goes while the older "prompt 1"
  // stays. Taking out "prompt 30" then leaves 29.
  one.pushAiHistory('last', 'Yes.');
  other.changeAiHistory((now) => now.filter(({ prompt }) => prompt !== 'prompt 30'));
  const prompts = other.aiHistory.peek().map(({ prompt }) => prompt);
  expect([prompts.length, prompts[0], prompts[1], prompts.at(-1)]).toEqual([
    29,
    'last',
    'prompt 29',
    'prompt 1',
  ]);
  await one.adoptFolder(join(host.home.folder, 'blog'));
  expect(one.aiHistory.peek()).toEqual([]);
  vi.useRealTimers();
});

test('of many folders the storage holds the last ones, and the others come back from the host', async () => {
  const host = await openHost();
  const page = await host.openWindow(load);
  const open = (at: number) => page.adoptFolder(join(host.home.folder, `many${at}`));
  for (let at = 0; at < 9; at++) {
    await open(at);
    page.pushAiHistory(`prompt ${at}`, 'Yes.');
    // Folders are dropped by the time they were saved, so these times must differ.
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  // Each change keeps the four folders saved last and then writes its own.
  expect(Object.values(localStorage).filter((text) => /"prompt \d"/.test(text)).length).toBeLessThan(7);
  await open(0);
  await expect.poll(() => page.aiHistory.peek().map(({ prompt }) => prompt)).toEqual(['prompt 0']);
});

test('the history outlives a browser that ends before it has written its storage', async () => {
  const host = await openHost();
  const folderPath = join(host.home.folder, 'shop');
  const before = await host.openWindow(load);
  await before.adoptFolder(folderPath);
  before.pushAiHistory('first', 'Yes.');
  // The storage as it was before the second push and the removal.
  const older = { ...localStorage };
  await new Promise((resolve) => setTimeout(resolve, 2));
  before.pushAiHistory('second', 'Yes.');
  before.changeAiHistory((now) => now.filter(({ prompt }) => prompt !== 'first'));
  // Changes go to the host without being waited for, so it is asked once more before the storage
  // is set back.
  await before.desktopIDE.readAiHistory({ folderPath });
  localStorage.clear();
  Object.assign(localStorage, older);
  const after = await host.openWindow(load);
  await after.adoptFolder(folderPath);
  // The host's copy was saved later than the restored storage, so it wins, and "first" stays
  // removed.
  await expect.poll(() => after.aiHistory.peek().map(({ prompt }) => prompt)).toEqual(['second']);
});
