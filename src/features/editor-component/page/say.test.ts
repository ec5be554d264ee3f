/** What is said beside the cursor. */
import type * as Monaco from 'monaco-editor/editor.js';
import { expect, test, vi } from 'vitest';
import { sayMeanwhile } from './say.ts';

test('what takes long says so beside the cursor until it is there, and what is quick says nothing', async () => {
  vi.useFakeTimers();
  const said: string[] = [];
  const messages = {
    showMessage: (text: string) => said.push(text),
    closeMessage: () => said.push('closed'),
  };
  const editor = {
    getContribution: () => messages,
    getPosition: () => ({ lineNumber: 1, column: 1 }),
    // Without the focus nothing is said, however long the work takes.
    hasTextFocus: () => true,
  } as unknown as Monaco.editor.ICodeEditor;
  const take = async (ms: number) => {
    const work = new Promise((resolve) => setTimeout(resolve, ms, 'found'));
    // Not awaited before the clock moves: under fake timers the work would never end.
    const answer = sayMeanwhile(editor, 'Looking…', work);
    await vi.advanceTimersByTimeAsync(ms);
    return answer;
  };
  // 400 ms stay below the 500 of `LONG`, so the timer is cleared before it fires.
  expect(await take(400)).toBe('found');
  expect(said).toEqual([]);
  expect(await take(2_000)).toBe('found');
  // Said at 500 ms, closed at 2000 with the work's end; the quick one before added nothing.
  expect(said).toEqual(['Looking…', 'closed']);
  vi.useRealTimers();
});
