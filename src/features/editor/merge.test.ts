/** The person has typed while the agent worked: both keep what they have written. */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { mergeTexts } from './merge.ts';

// Each row has a title, the base, what was typed, the agent's text and the merged one. Where both
// insert at the same place, what was typed comes first, because own changes are passed first and
// the sort keeps the order of equals.
test.each([
  ['elsewhere', 'a\nb\nc\n', 'a\nb\nc\ntyp', 'A\nb\nc\n', 'A\nb\nc\ntyp'],
  ['on the line below', 'a\nb\n', 'a\nb typed\n', 'A\nb\n', 'A\nb typed\n'],
  ['between', 'a\nb\nc\n', 'a\nb\ntyped\nc\n', 'A\nb\nC\n', 'A\nb\ntyped\nC\n'],
  ['at the same end', 'a\n', 'a\ntyp', 'a\nnew\n', 'a\nnew\ntyp'],
  ['at the same place', 'a\nb', 'a\ntyped\nb', 'a\nnew\nb', 'a\ntyped\nnew\nb'],
  ['without a last break', 'a\nb', 'a typed\nb', 'a\nb\nc', 'a typed\nb\nc'],
  ['with Windows breaks', 'a\r\nb\r\n', 'a\r\nb\r\ntyp', 'A\nb\n', 'A\r\nb\r\ntyp'],
  ['with breaks of both kinds', 'a\r\nb\nc', 'a\r\nb\nc typed', 'A\r\nb\nc', 'A\r\nb\nc typed'],
  ['with such breaks that the editor has made alike', 'a\nb\nc\n', 'a\r\nb\nc\n', 'a\nB\nc\n', 'a\r\nB\nc\n'],
  ['the same', 'a\nb', 'a\nB', 'a\nB', 'a\nB'],
  ['the same in one of two lines', 'a\nb\nc', 'a\nB\nc', 'a\nB\nC', 'a\nB\nC'],
  ['the same new line', 'a\nb\nc', 'a\nnew\nb\nc typed', 'a\nnew\nb\nc', 'a\nnew\nb\nc typed'],
  ['into an empty file', '', 'typed', 'typed', 'typed'],
  ['nothing in a line that was left blank', 'def a:\n    ', 'def a:\n', 'def a:\n    b', 'def a:\n    b'],
  [
    'in another sentence of a paragraph',
    'One. Two. Three.',
    'One. Two. Three. Typed.',
    'Uno. Two. Three.',
    'Uno. Two. Three. Typed.',
  ],
  [
    'behind sentences that went',
    'One. Two. Three.',
    'One. Two. Three. Typed.',
    'One. Three.',
    'One. Three. Typed.',
  ],
  ['where the agent has only left a line blank', 'a\n  \nb', 'a\n  typed\nb', 'a\n\nb', 'a\n  typed\nb'],
])('typed %s', (_, base, mine, agents, text) => {
  expect(mergeTexts(base, mine, agents)).toEqual({ text, takesOut: false });
});

test.each([
  ['on the same line', 'a\nb\nc', 'a\nb typed\nc', 'a\nB\nc', 'a\nB\nc'],
  [
    'into a sentence that has changed',
    'One. Two two. Three.',
    'One. Two typed. Three.',
    'Uno. Two, too. Three.',
    'Uno. Two, too. Three.',
  ],
  ['in a line of a program', 'a = b ? c : d', 'a = typed ? c : d', 'a = b ? c : e', 'a = b ? c : e'],
  ['in a condition', 'if a.empty? || b', 'unless a.empty? || b', 'if a.empty? && b', 'if a.empty? && b'],
  ['in a formula', 'x = 5. * y', 'x = 6. * y', 'x = 5. * z', 'x = 5. * z'],
  ['into what went', 'a\nb\nc\nd', 'a\nb\ntyped\nc\nd', 'a\nd', 'a\nd'],
  ['in a line and above it', 'a\nb\nc', 'A\nb typed\nc', 'a\nB\nc', 'a\nB\nc'],
])('typed %s: the agent would take it out', (_, base, mine, agents, text) => {
  expect(mergeTexts(base, mine, agents)).toEqual({ text, takesOut: true });
});

// With a line break the parts are merged as lines; with a full stop and a blank they all stand in
// one line, which leads to the merge by sentences.
test.each(['\n', '. '])('no word is lost that is not told of, in parts that end with %j', (end) => {
  const text = fc.array(fc.constantFrom('A', 'B', 'C', ''), { maxLength: 8 });
  const typed = fc.array(fc.tuple(fc.nat(8), fc.boolean()), { maxLength: 3 });
  fc.assert(
    fc.property(text, text, typed, (base, agents, places) => {
      const mine: string[] = [...base];
      // Places count in the text as earlier edits left it, so a later one may replace an earlier
      // Typed part. Beyond the end it appends: place 8 among two parts becomes 2, and nothing is
      // removed.
      for (const [index, [at, isNew]] of places.entries())
        mine.splice(Math.min(at, mine.length), isNew ? 0 : 1, `Typed${index}`);
      const [from, own, theirs] = [base, mine, agents].map((parts) => parts.join(end)) as [
        string,
        string,
        string,
      ];
      const merged = mergeTexts(from, own, theirs);
      // Taken from the finished text, since a later edit may have replaced an earlier word.
      const kept = mine.filter((part) => part.startsWith('Typed'));
      expect(merged.takesOut || kept.every((part) => merged.text.split(end).includes(part))).toBe(true);
      // Which text stands in a clash depends on the order of the two, but whether there is one
      // must not.
      const swapped = mergeTexts(from, theirs, own);
      expect(swapped.takesOut).toBe(merged.takesOut);
      // A side equal to the base brings no changes, so the other must come back exactly.
      expect(mergeTexts(from, from, theirs).text).toBe(theirs);
      expect(mergeTexts(from, own, from).text).toBe(own);
    }),
  );
});
