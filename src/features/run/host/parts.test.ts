/*
 * Writes small projects to disk and asks `isPartOf` which of their files a program takes in. Each
 * test joins names to the folder first, because `isPartOf` compares whole paths.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { makeHome } from '../../../../test/home.ts';
import { isPartOf } from './parts.ts';

function write(files: Record<string, string>): string {
  // The folder goes when the running test ends, so this can only be called from within a test.
  const { folder, remove } = makeHome(files);
  onTestFinished(remove);
  return folder;
}

// Each row gives a program, its text and the file which that names. For `server.ts`,
// "./lib/cart.js" is no file, so the other script endings are tried and `lib/cart.ts` is found.
// `cart.c` counts because it lies beside `main.c`.
test.each([
  ['server.js', "const { total } = require('./lib/cart');", 'lib/cart.js'],
  ['server.mjs', "import {\n  total,\n} from './lib/cart.js';", 'lib/cart.js'],
  ['server.ts', "export * from './lib/cart.js';", 'lib/cart.ts'],
  ['server.js', "app.use('/shop', require('./routes'));", 'routes/index.js'],
  ['main.py', 'import os, lib.cart as cart', 'lib/cart.py'],
  ['main.py', 'import os\nfrom lib import (\n  other,\n  cart,\n)', 'lib/cart.py'],
  ['tests/test_cart.py', 'from lib.cart import total', 'lib/cart.py'],
  ['tests/test_cart.py', 'from lib.cart import total', 'src/lib/cart.py'],
  ['serve.py', 'uvicorn.run("cart:app", reload=True)', 'cart.py'],
  ['shop/main.py', 'from . import cart', 'shop/cart.py'],
  ['shop/main.py', 'from ..lib.cart import total', 'lib/cart.py'],
  ['index.php', "<?php require_once __DIR__ . '/lib/cart.php';", 'lib/cart.php'],
  ['main.rb', "require_relative 'lib/cart'", 'lib/cart.rb'],
  ['main.sh', '. ./lib/cart.sh', 'lib/cart.sh'],
  ['main.c', '#include "cart.h"', 'cart.c'],
])('%s takes in what it names: %s', (program, text, part) => {
  const folder = write({ [program]: text, [part]: '', [`other/${part}`]: '' });
  const isPart = (name: string) => isPartOf(join(folder, program), folder)(join(folder, name));
  expect(isPart(part)).toBe(true);
  expect(isPart(`other/${part}`), 'of another project').toBe(false);
});

test('in Go the packages of its module are parts of a program, and its tests are none', () => {
  const folder = write({
    'shop/go.mod': 'module example.org/shop',
    'shop/cmd/web/main.go': 'package main',
    'shop/internal/cart/cart.go': 'package cart',
    'shop/internal/cart/cart_test.go': 'package cart',
    'other/go.mod': 'module example.org/other',
    'other/cart.go': 'package cart',
    'single.go': 'package main',
    'beside.go': 'package main',
  });
  const isPart = (program: string, name: string) =>
    isPartOf(join(folder, program), folder)(join(folder, name));
  // `main.go` imports nothing here: both files have `shop` as the nearest folder with a `go.mod`,
  // and that is enough.
  expect(isPart('shop/cmd/web/main.go', 'shop/internal/cart/cart.go')).toBe(true);
  expect(isPart('shop/cmd/web/main.go', 'shop/internal/cart/cart_test.go')).toBe(false);
  expect(isPart('shop/cmd/web/main.go', 'other/cart.go')).toBe(false);
  // With no `go.mod` above them, the folder of each file stands for its module, and these two
  // share one.
  expect(isPart('single.go', 'beside.go')).toBe(true);
});

test('what a part takes in is one, too; a package of the same name and a word in the text are none', () => {
  // `a.js` and `server.js` name each other, which must not go round forever. "express" has no
  // leading dot, so `express.js` beside it is not meant.
  const folder = write({
    'server.js': "require('./a'); require('express'); const cart = 1;",
    'a.js': "require('./server'); require('./b');",
    'b.js': '',
    'cart.js': '',
    'express.js': '',
  });
  const isPart = (name: string) => isPartOf(join(folder, 'server.js'), folder)(join(folder, name));
  expect(['a.js', 'b.js', 'cart.js', 'express.js'].filter(isPart)).toEqual(['a.js', 'b.js']);
});
