/*
 * Tables check that a pattern finds the exact characters standing in a text, and that names fold
 * to plain typed letters.
 */
import { expect, test } from 'vitest';
import { patternFor, plainLetters } from './text.ts';

test.each([
  ['12.50 €', 'for 12.50\u202f€', '12.50\u202f€'],
  ['istanbul', 'Ü: İSTANBUL!', 'İSTANBUL'],
  ['IŞIK', 'bir ışık', 'ışık'],
  ['größe (cm)', 'Größe (cm)', 'Größe (cm)'],
  ['مشاركة', 'زر مُشارَكة', 'مُشارَكة'],
  ['الغاء المحادثه', 'إلغاء المحادثة', 'إلغاء المحادثة'],
  ['السعر: 12', 'السعر: \u200e12.50', 'السعر: \u200e12'],
  ['שָׁלוֹם', 'אמר שלום', 'שלום'],
  ['\u0651', 'شغّل', '\u0651'],
  ['Träger', 'alle Tra\u0308ger', 'Tra\u0308ger'],
  ['Tra\u0308ger', 'alle Träger', 'Träger'],
  ['cafe', 'café', undefined],
  ['a.b', 'acb', undefined],
])('"%s" in "%s"', (words, text, found) => {
  // No match gives undefined: `cafe` misses `café`, since marks are skipped only for Arabic and
  // Hebrew words.
  expect(patternFor(words).exec(text)?.[0]).toBe(found);
});

test.each([
  ['Straße.txt', 'strasse.txt'],
  ['Łódź', 'lodz'],
  ['ＲＥＡＤＭＥ２．md', 'readme2.md'],
  ['Tra\u0308ger', 'trager'],
  ['Smørrebrød', 'smorrebrod'],
])('"%s" is found as "%s"', (name, typed) => {
  expect(plainLetters(name)).toBe(typed);
  // Folding plain letters again changes nothing, so both sides can be folded.
  expect(plainLetters(typed)).toBe(typed);
});
