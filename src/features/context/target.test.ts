/*
 * Runs the resolver over one fixed workspace, so each prompt differs from the next just in how it
 * names a file. The cases go from no name at all, through a bare name, a mention and a quoted
 * path, to a path that does not exist yet. Long repeated prompts then check its patterns for time.
 */
import { expect, test } from 'vitest';
import { isQuick, repeated } from '../../../test/quick.ts';
import { resolvePromptTargetFilePath } from './target.ts';

/**
 * The order matters: sub/x.html stands before x.html, yet "fix x.html" must find the exact path
 * first.
 */
const known = {
  folder: '/w',
  files: ['/w/docs/index.html', '/w/sub/x.html', '/w/src/app.js', '/w/x.html', '/w/shop/buyer.html'],
  open: ['/w/src/a/index.html', '/w/src/b/index.html'],
  current: '/w/src/app.js',
};

test.each([
  ['', '/w/src/app.js'],
  ['make it faster', '/w/src/app.js'],
  ['change the heading in index.html', '/w/src/a/index.html'],
  ['look at @web and @src/b/index.html', '/w/src/b/index.html'],
  ['@docs/index.html', '/w/docs/index.html'],
  ['send the form to ann@shop', '/w/src/app.js'],
  ['fix x.html', '/w/x.html'],
  ['fix lib/x.html', '/w/lib/x.html'],
  ['fix /w/src/app.js', '/w/src/app.js'],
  ['change the title in file index.html to Foo', '/w/src/a/index.html'],
  ["add a test to 'src/new one.js'", '/w/src/new one.js'],
  ['tidy up APP.JS', '/w/src/app.js'],
])('"%s" is about %s', (prompt, path) => expect(resolvePromptTargetFilePath(prompt, known)).toBe(path));

test.each(['a-', '/', '.', '"/', 'in file ', '@a '])('a long prompt of %j takes no time', (piece) => {
  const prompt = repeated(piece);
  expect(isQuick(() => resolvePromptTargetFilePath(prompt, known))).toBe(true);
});
