/*
 * Gives `keepSize` a pipe that answers by method name, and waits for the last call it sends.
 */
import { expect, test, vi } from 'vitest';
import type { OpenWindow } from './page-dialogs.ts';
import type { Pipe } from './pipe.ts';
import { keepSize } from './window-bounds.ts';

test('a window that is too small grows to whole pixels also on a screen of odd width', async () => {
  const answers: Record<string, object> = {
    'Browser.getWindowForTarget': { windowId: 1, bounds: { width: 300, height: 300, windowState: 'normal' } },
    'Runtime.evaluate': { result: { value: { left: 0, top: 0, width: 1707, height: 960 } } },
  };
  const send = vi.fn(async (method: string, _said?: object) => answers[method]);
  keepSize({ send } as unknown as Pipe, {} as OpenWindow);
  // Half of 1707 is 853.5, rounded down to 853, which is less than 1024; the height goes from 300
  // to 700.
  const bounds = { width: 853, height: 700 };
  await expect.poll(() => send.mock.lastCall).toEqual(['Browser.setWindowBounds', { windowId: 1, bounds }]);
});
