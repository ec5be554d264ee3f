/*
 * Checks chord names on a stubbed Mac; the import comes after the stub because the module reads
 * `navigator.platform` on loading.
 */
import { expect, test, vi } from 'vitest';

test('on a Mac a chord is named as one presses it', async () => {
  vi.stubGlobal('navigator', { platform: 'MacIntel' });
  const { asPressed } = await import('./mac.ts');
  const chords = ['Ctrl+Shift+P', 'Alt+Ctrl+S', 'Ctrl+Shift+`', 'F5'];
  expect(chords.map(asPressed)).toEqual(['Cmd+Shift+P', 'Alt+Cmd+S', 'Ctrl+Shift+`', 'F5']);
});
