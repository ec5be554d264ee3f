/*
 * Pins down where an identifier begins and ends, for the prefix being typed and for the collected
 * words.
 */
import { expect, test } from 'vitest';
import { collectWords, typedPrefix } from './words.ts';

test('the typed prefix is the identifier that ends at the cursor', () => {
  const lines = ['const Pri', 'a.b_1', 'x = 12', 'x = 12a', 'done ', '', 'Fußbö'];
  expect(lines.map(typedPrefix)).toEqual(['pri', 'b_1', '', '', '', '', 'fußbö']);
});

test('each identifier of three letters or more comes once, in order, up to the limit', () => {
  // "px" stands behind a digit and begins no word; "Price" counts beside "price", since case is
  // kept.
  const texts = ['let price = 3px; price + _tax', 'ab total Price'];
  expect(collectWords(texts, 500)).toEqual(['let', 'price', '_tax', 'total', 'Price']);
  expect(collectWords(['Öl für Bücherregale'], 500)).toEqual(['für', 'Bücherregale']);
  expect(collectWords(texts, 2)).toEqual(['let', 'price']);
});
