import { expect, test, vi } from 'vitest';
import { watchPageFailures } from './failures.ts';

test('what the editor calls off for a closed file is no failure, all else is told and reported', () => {
  const page = new EventTarget();
  vi.stubGlobal('window', page);
  const said: string[] = [];
  const report = vi.fn(async () => {});
  watchPageFailures({ showStatus: (message) => said.push(message), showFailure: () => {}, report });
  for (const message of ['Model not found', 'broken']) {
    const event = new Event('unhandledrejection', { cancelable: true });
    page.dispatchEvent(Object.assign(event, { reason: new Error(message) }));
  }
  expect(said).toEqual(['Renderer async error: broken']);
  expect(report).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});
