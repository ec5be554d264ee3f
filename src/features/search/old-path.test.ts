/*
 * Checks which lines still name a file by a place it has left. Each row gives a line and whether
 * it counts: `wordsFor` makes words from the old name, and one of them has to pass `namesOldPath`.
 * The addresses come from the files that exist now, and a path leading to one of those means that
 * file instead.
 */
import { expect, test } from 'vitest';
import { addressesOf, namesOldPath, wordsFor } from './old-path.ts';

/** `src/money.js` is `src/cash.js` by now, and `shop/tax.py` is `shop/dues.py`. */
const files = [
  'src/cash.js',
  'src/cart.js',
  'old/money.js',
  'old/a b.js',
  'shop/dues.py',
  'shop/bill.py',
  'src/index.html',
];

test.each([
  ['src/cart.js', "import { round } from './money.js';", true],
  ['src/cart.ts', "import { round } from './money';", true],
  ['test/cart.js', "require('../src/money')", true],
  ['src/cart.js', "import { round } from '@/money';", true],
  ['src/index.html', '<script src="money.js?v=2"></script>', true],
  ['README.md', 'See [it](src/money.js).', true],
  // another one, which is there
  ['src/cart.js', "import { round } from '../old/money.js';", false],
  ['old/a b.js', "import { round } from './money';", false],
  ['src/cart.js', "import { spend } from './money.test.js';", false],
  ['src/cart.js', "import { spend } from './more-money.js';", false],
  ['src/cart.js', 'const money = 100 / money;', false],
])('%s: %s', (from, line, isMeant) => {
  // Gives `money.js` and `/money`. From `src/cart.js`, `./money` leads to `/src/money`, where
  // nothing is; from `old/a b.js` it leads to `/old/money`, which exists.
  const words = wordsFor('money.js', false);
  expect(words.some((word) => namesOldPath(line, word, from, addressesOf(files)))).toBe(isMeant);
});

test.each([
  ["config({ path: '.env' })", true],
  ['const { PORT } = process.env;', false],
])('%s', (line, isMeant) => {
  // The name has no ending to take off, so it is the only word; the letter before it rules out
  // `process.env`.
  const words = wordsFor('.env', false);
  expect(words.some((word) => namesOldPath(line, word, 'server.js', addressesOf(files)))).toBe(isMeant);
});

test.each([
  ['from shop.tax import due', true],
  ['from .tax import due', true],
  ['import tax', true],
  ['import taxes', false],
])('%s', (line, isMeant) => {
  // `.tax import` may follow a package name, while `import tax` must not run on into `taxes`.
  const words = wordsFor('tax.py', false);
  expect(words.some((word) => namesOldPath(line, word, 'shop/bill.py', addressesOf(files)))).toBe(isMeant);
});

test.each([
  ["import { due } from './tax.js';", true],
  ["import { due } from './tax';", true],
  ["import { due } from './old/tax.js';", false],
])('%s', (line, isMeant) => {
  // Adds `/tax.js`, as imports name the built script. `./old/tax.js` leads to the built name of a
  // file that exists.
  const words = wordsFor('tax.ts', false);
  const others = addressesOf(['shop/old/tax.ts', 'shop/dues.ts']);
  expect(words.some((word) => namesOldPath(line, word, 'shop/bill.ts', others))).toBe(isMeant);
});

test.each([
  ['import shop.Tax;', true],
  ['        Tax tax = new Tax(19);', true],
  ['class TaxTest {', false],
])('%s', (line, isMeant) => {
  // The bare class name `Tax` is a word too, but not as the beginning of `TaxTest`.
  const words = wordsFor('Tax.java', false);
  const others = addressesOf(['src/shop/Dues.java']);
  expect(words.some((word) => namesOldPath(line, word, 'src/shop/Bill.java', others))).toBe(isMeant);
});
