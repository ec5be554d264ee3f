/*
 * Checks that an action with several edits can be split into hunks that still hit the right lines
 * when only some are applied. The helpers build edits by line range or by old text, and
 * `applyOnly` splits them, picks hunks by index and applies these in order to one text. Fixed
 * cases show single shifts, and a random property compares the outcome with a model kept line by
 * line.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { FileActionEdit } from './actions.ts';
import { expandActionsToHunks } from './hunks.ts';
import { mergedTextOf } from './new-text.ts';

const lines = (start_line: number, end_line: number, new_text: string): FileActionEdit => ({
  range: { start_line, end_line },
  new_text,
});

const cut = (old_text: string): FileActionEdit => ({ old_text, new_text: '' });

function applyOnly(text: string, edits: FileActionEdit[], chosen: readonly number[]): string {
  // Line numbers of later edits count in the text that the earlier ones leave. `base` is what lets
  // each hunk carry that text; without it a skipped edit could not be allowed for.
  const hunks = expandActionsToHunks([{ type: 'apply_edit', path: 'a', edits, meta: { base: text } }]);
  return hunks
    .filter((_, index) => chosen.includes(index))
    .reduce((now, hunk) => mergedTextOf(now, hunk).text, text);
}

it('splits an edit and leaves everything else in its place', () => {
  const single = { type: 'apply_edit', path: 'b', edits: [cut('a')] };
  const other = { type: 'delete_file', path: 'c' };
  const edits = [cut('a'), cut('c'), cut('b')];
  const hunks = expandActionsToHunks([
    single,
    { type: 'apply_edit', path: 'a', edits, meta: { tool: 't' } },
    other,
  ]);
  // One untouched action, three hunks and another untouched one. Index 3 is therefore the last
  // cut, whose `hunk_index` counts from 1.
  expect(hunks).toHaveLength(5);
  expect(hunks[0]).toBe(single);
  expect(hunks[3]).toEqual({
    type: 'apply_edit',
    path: 'a',
    edits: [cut('b')],
    meta: { tool: 't', hunk_index: 3, hunk_total: 3 },
  });
  expect(hunks[4]).toBe(other);
});

describe('a hunk applied without the ones before it', () => {
  const TEXT = '1\n2\n3\n4\n5\n6';

  it.each<[string, FileActionEdit[], number[], string]>([
    ['moves up by lines added above', [lines(1, 1, 'a\nb\nc'), lines(6, 6, 'x')], [1], '1\n2\n3\nx\n5\n6'],
    ['moves down by lines removed above', [cut('1\n2\n'), lines(1, 1, 'x')], [1], '1\n2\nx\n4\n5\n6'],
    ['stays when they lie below', [lines(5, 5, 'a\nb\nc'), lines(2, 2, 'x')], [1], '1\nx\n3\n4\n5\n6'],
    [
      'counts those that are applied',
      [lines(1, 1, 'a\nb'), lines(3, 3, 'c\nd'), lines(6, 6, 'x')],
      [0, 2],
      'a\nb\n2\n3\nx\n5\n6',
    ],
    [
      'is found when equal lines stand beside it',
      [{ old_text: '1', new_text: '1\n2' }, lines(4, 4, 'x')],
      [1],
      '1\n2\nx\n4\n5\n6',
    ],
  ])('%s', (_name, edits, chosen, result) => expect(applyOnly(TEXT, edits, chosen)).toBe(result));

  it('changes the very lines that it would have changed with them', () => {
    const places = fc.uniqueArray(fc.nat(19), { minLength: 1, maxLength: 6 });
    const sizes = fc.array(fc.integer({ min: 1, max: 4 }), { minLength: 6, maxLength: 6 });
    fc.assert(
      fc.property(places, sizes, fc.nat(63), (places, sizes, mask) => {
        const original = Array.from({ length: 20 }, (_, index) => `${index % 9}`);
        // One slot for each original line, holding the lines that it has become.
        const now = original.map((line) => [line]);
        const edits = places.map((place, index) => {
          // Counts the lines in the slots before this one, as edited so far. Places are unique, so
          // the slot itself still holds a single line.
          const start = now.slice(0, place).flat().length + 1;
          // The added lines repeat the original one, so text alone cannot tell them apart: place 2
          // with size 3 gives `new 2`, `2`, `2`.
          now[place] = Array.from({ length: sizes[index]! }, () => `${place % 9}`).with(0, `new ${place}`);
          return lines(start, start, now[place]!.join('\n'));
        });
        // Bit `index` of the mask picks that edit: 5 picks the first and the third. Bits beyond
        // the last edit have no effect.
        const chosen = places.map((_, index) => index).filter((index) => mask & (1 << index));
        const kept = new Set(chosen.map((index) => places[index]!));
        const expected = original.flatMap((line, place) => (kept.has(place) ? now[place]! : [line]));
        expect(applyOnly(original.join('\n'), edits, chosen)).toBe(expected.join('\n'));
      }),
    );
  });
});
