/*
 * Holds withChanges against a plain replay: random edits are made one by one on a whole string,
 * and their list has to lead to the same text in one go.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { type TextChange, withChanges } from './drafts.ts';

/** Makes the changes one by one, each in a text of the length that the earlier ones have left. */
function made(text: string, steps: readonly (readonly [at: number, length: number, put: string])[]) {
  const changes: TextChange[] = [];
  for (const [place, most, put] of steps) {
    // The remainder keeps the place within the present text, its very end included: in "abc", 7
    // becomes 3.
    const at = place % (text.length + 1);
    const length = Math.min(most, text.length - at);
    changes.push({ at, length, text: put });
    text = text.slice(0, at) + put + text.slice(at + length);
  }
  return { text, changes };
}

test('a text after its changes reads as it did when they were made', () => {
  const steps = fc.array(fc.tuple(fc.nat(50), fc.nat(5), fc.string({ maxLength: 5 })));
  fc.assert(
    fc.property(fc.string(), steps, (before, steps) => {
      const { text, changes } = made(before, steps);
      expect(withChanges(before, changes)).toBe(text);
    }),
  );
});

test('a day of typing is there at once', () => {
  // Each key lands right behind the one before, so nothing has to be moved back between the two
  // sides.
  const keys = Array.from({ length: 200_000 }, (_, at) => ({ at, length: 0, text: 'x' }));
  expect(withChanges('end', keys)).toBe(`${'x'.repeat(keys.length)}end`);
});
