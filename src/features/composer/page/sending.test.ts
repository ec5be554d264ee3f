/*
 * Holds the re-encoding of an image open by hand, to show that a prompt sent meanwhile stays back
 * and then goes out once, with its image attached.
 */
import { expect, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

test('a prompt waits for the image that was chosen for it', async () => {
  const host = await openHost();
  let isRead = (_: File) => {};
  const reading = new Promise<File>((resolve) => (isRead = resolve));
  // `doMock` affects only later imports, so it must come before `openWindow` loads the page's
  // modules.
  vi.doMock('./reencode.ts', () => ({ sanitizeFile: () => reading }));
  const page = await host.openWindow(async () => ({
    ...(await import('./composer.ts')),
    ...(await import('./images.ts')),
  }));
  const sent: unknown[] = [];
  page.onSend((prompt) => sent.push([prompt, page.attachedImages.peek().length]));
  const photo = new File([new Uint8Array(60)], 'bed.png', { type: 'image/png' });
  const attached = page.attachImages([photo]);
  page.promptText.value = 'Which plant is ill?';
  void page.sendPrompt();
  // A second send during the wait must not add a second entry to `sent`.
  void page.sendPrompt();
  expect(sent).toEqual([]);
  isRead(photo);
  await attached;
  await expect.poll(() => sent).toEqual([['Which plant is ill?', 1]]);
  host.kill();
});
