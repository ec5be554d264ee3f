import { expect, test, vi } from 'vitest';

const log = vi.hoisted(() => ({ text: '', reads: 0, atOnce: 0, readingTime: 20, change: () => {} }));

vi.mock('../../../bridge/page/bridge.ts', () => ({
  hasDesktop: true,
  desktopIDE: {
    onDevLogPush: () => {},
    onFilesChanged(listener: (changes: { folders: string[] }) => void) {
      log.change = () => listener({ folders: ['/var/log'] });
    },
    // The text only grows, so its length serves as a time that differs after each addition.
    getFileTime: async () => ({ ok: true, mtimeMs: log.text.length }),
    async readFile(path: string) {
      // Taken before the wait: what is added during a read is missing from its result, and takes
      // another read.
      const { length } = log.text;
      log.atOnce = Math.max(log.atOnce, ++log.reads);
      await new Promise((resolve) => setTimeout(resolve, log.readingTime));
      log.reads -= 1;
      const content = log.text.slice(0, length);
      return { ok: true, content, resolvedPath: path, mtimeMs: length, hash: content };
    },
  },
}));

vi.stubGlobal('addEventListener', () => {});
vi.useFakeTimers();
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('a log that grows faster than it can be read is read once at a time, to its end', async () => {
  const { openFileByPath } = await import('./documents.ts');
  const { installFollowDisk } = await import('./follow-disk.ts');
  const opening = openFileByPath('/var/log/messages');
  // The read waits on a fake timer, so awaiting the opening first would never end.
  await pass(log.readingTime);
  const document = (await opening)!;
  installFollowDisk();
  for (let n = 0; n < 50; n += 1) {
    log.text += `line ${n}\n`;
    log.change();
    await pass(2);
  }
  await pass(3000);
  expect(document.read()).toBe(log.text);
  expect(log.atOnce).toBe(1);
});

test('after a read that has taken long, what is written next shows soon', async () => {
  const { documentAt } = await import('./documents.ts');
  // Nine times 800 ms would be a rest of 7200; the limit of 2000 for short texts fits into the
  // 3000 below.
  log.readingTime = 800;
  log.text += 'slow\n';
  log.change();
  await pass(log.readingTime);
  log.readingTime = 20;
  log.text += 'next\n';
  log.change();
  await pass(3000);
  expect(documentAt('/var/log/messages')?.read()).toBe(log.text);
});

test('a long log behind another tab is read once it shows', async () => {
  const { documentAt, openFileByPath } = await import('./documents.ts');
  // This takes the text past the 2 ** 22 characters above which it is left unread while behind
  // another tab.
  log.text += `${'x'.repeat(2 ** 22)}\n`;
  log.change();
  await pass(3000);
  const document = documentAt('/var/log/messages')!;
  const before = document.read();
  expect(before).toBe(log.text);
  const other = openFileByPath('/var/log/other');
  await pass(log.readingTime);
  await other;
  log.text += 'more\n';
  log.change();
  await pass(3000);
  expect(document.read()).toBe(before);
  // No change is told here: showing the document is what makes the follower look.
  void openFileByPath('/var/log/messages');
  await pass(3000);
  expect(document.read()).toBe(log.text);
});

test('a long log in front goes on soon after a machine that was asleep while it was read', async () => {
  const { documentAt } = await import('./documents.ts');
  log.readingTime = 3_600_000;
  log.text += 'before\n';
  log.change();
  await pass(log.readingTime);
  log.readingTime = 20;
  log.text += 'after\n';
  log.change();
  // Covers the longest rest for a long text, 10,000 ms, and the 20 ms read after it.
  await pass(12_000);
  expect(documentAt('/var/log/messages')!.read()).toBe(log.text);
});
