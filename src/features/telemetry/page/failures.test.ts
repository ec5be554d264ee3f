/*
 * Dispatches rejections by hand on a bare event target in place of the window, and records what
 * the watcher shows and reports.
 */
import { expect, test, vi } from 'vitest';
import { DEFAULT_GENERIC } from '../../messages/messages.ts';
import { watchPageFailures } from './failures.ts';

test('what the editor calls off for a closed file is no failure, all else is told without addresses, and reported', () => {
  const page = new EventTarget();
  vi.stubGlobal('window', page);
  const said: string[] = [];
  const report = vi.fn(async () => {});
  watchPageFailures({ showStatus: (message) => said.push(message), showFailure: () => {}, report });
  for (const message of ['Model not found', 'broken', 'No answer from https://a.example/?token=b']) {
    const event = new Event('unhandledrejection', { cancelable: true });
    page.dispatchEvent(Object.assign(event, { reason: new Error(message) }));
  }
  // Of three rejections, "Model not found" is passed over, "broken" is shown with a prefix, and
  // the one holding an address becomes the general message.
  expect(said).toEqual(['Renderer async error: broken', DEFAULT_GENERIC]);
  expect(report).toHaveBeenCalledTimes(2);
  vi.unstubAllGlobals();
});
