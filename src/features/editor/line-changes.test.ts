/** What is put into an open file leaves all else in it where it was. */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { withChanges } from './drafts.ts';
import { textChanges } from './line-changes.ts';

test('changes make one text of the other, whatever the two are', () => {
  const text = fc.array(fc.constantFrom('a', 'b', '😀', '😁', '\n', '\n', '\r\n'), { maxLength: 12 });
  fc.assert(
    fc.property(text, text, (before, after) => {
      const [old, now] = [before.join(''), after.join('')];
      // The last one first, so that places count in the old text.
      expect(withChanges(old, textChanges(old, now).toReversed())).toBe(now);
    }),
    { numRuns: 2000 },
  );
});

test('what lies between two changes is no part of them', () => {
  expect(textChanges('one\ntwo\nthree\n', 'One\ntwo\nthree!\nfour\n')).toEqual([
    { at: 0, length: 1, text: 'O' },
    { at: 13, length: 0, text: '!\nfour' },
  ]);
});
