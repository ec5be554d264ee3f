/*
 * Checks which file of the open folder each action's path is taken to mean. The actions of one
 * answer are read together, as one path that leads to a known file settles how the others are
 * read. Where a path stays but resembles a known file, the result names that file as its twin.
 */
import { expect, it } from 'vitest';
import { asMeant } from './meant.ts';

const FILES = ['src/app.js', 'cart.py'];
const edit = (path: string) => ({ type: 'apply_edit', path });
const whole = (path: string) => ({ type: 'create_file', path });

// An edit of "/src/app.js" finds a known file behind the slash, so "/src/new.js" loses its slash
// too. "/etc/profile" finds none and stays. A whole text at "shop/cart.py" is no proof that
// "shop/" is the open folder, because it may begin a package.
it.each([
  ['the folder as the root', [edit('/src/app.js'), whole('/src/new.js')], ['src/app.js', 'src/new.js']],
  ['a whole text there', [whole('/shop/src/app.js')], ['src/app.js']],
  ['from above the folder', [edit('shop/src/app.js'), whole('shop/new.js')], ['src/app.js', 'new.js']],
  ['one path so and one as it is', [edit('/src/app.js'), edit('cart.py')], ['src/app.js', 'cart.py']],
  [
    'a whole path beside one so',
    [edit('/w/shop/cart.py'), edit('/src/app.js')],
    ['/w/shop/cart.py', 'src/app.js'],
  ],
  ['a place elsewhere', [edit('/etc/profile')], ['/etc/profile']],
  ['the whole path', [edit('/w/shop/src/app.js')], ['/w/shop/src/app.js']],
  ['a new package', [whole('shop/cart.py'), edit('shop/cart.py')], ['shop/cart.py', 'shop/cart.py']],
  ['a move into it', [whole('shop/cart.py'), edit('cart.py')], ['shop/cart.py', 'cart.py']],
])('%s', (_, actions, paths) =>
  expect(asMeant(actions, '/w/shop', FILES).map(({ path }) => path)).toEqual(paths),
);

// Only edits and full rewrites look for a mere name in other folders; a deletion must not hit
// another file.
it.each([
  ['edits in the file that is there', [edit('Src/App.js')], ['src/app.js']],
  ['edits the one of that name in some folder', [edit('app.js')], ['src/app.js']],
  ['deletes none of that name elsewhere', [{ type: 'delete_file', path: 'app.js' }], ['app.js']],
  ['begins another with a whole text', [whole('Cart.py'), edit('Cart.py')], ['Cart.py', 'Cart.py']],
  [
    'renames in capital letters',
    [whole('Cart.py'), { type: 'delete_file', path: 'cart.py' }],
    ['Cart.py', 'cart.py'],
  ],
])('of a name in other letters it %s', (_, actions, paths) =>
  expect(asMeant(actions, '/w/shop', FILES).map(({ path }) => path)).toEqual(paths),
);

// Without a list of edits, the content is all there is to write; "cart.py" exists, so its action
// keeps its type.
it('lets an edit that names no old text begin a file, where there is none', () => {
  const begin = (path: string) => ({ type: 'apply_edit', path, content: 'text' });
  const types = asMeant([begin('new.js'), begin('cart.py')], '/w/shop', FILES).map(({ type }) => type);
  expect(types).toEqual(['create_file', 'apply_edit']);
});

it('tells of a file that is called so but for capital letters', () =>
  expect(asMeant([whole('Cart.py')], '/w/shop', FILES)[0]!.meta).toEqual({ twin: 'cart.py' }));

// A rewrite expects a file to be there, while a creation does not, so only the first gets a twin
// from another folder.
it('tells of the file in some folder whose name a rewritten one has', () => {
  const written = { type: 'write_full_file', path: 'app.js' };
  expect(asMeant([written], '/w/shop', FILES)[0]!.meta).toEqual({ twin: 'src/app.js' });
  expect(asMeant([whole('app.js')], '/w/shop', FILES)[0]!.meta).toBeUndefined();
});

// The file is listed in decomposed form and asked for in composed form. The new file matches no
// whole path, only the folder, whose known spelling replaces the start.
it('finds names whose letters are two signs, and begins no second folder beside theirs', () => {
  const there = 'Übungen/Lösung.py'.normalize('NFD');
  const paths = asMeant([whole('Übungen/Lösung.py'), whole('Übungen/neu.py')], '/w/shop', [there]);
  expect(paths.map(({ path }) => path)).toEqual([there, `${'Übungen'.normalize('NFD')}/neu.py`]);
});

// "shop/urls.py" shows that the folder has a "shop" of its own; without it this edit would go to
// "cart.py".
it('keeps to a folder of the same name inside', () => {
  const actions = [edit('shop/cart.py')];
  expect(asMeant(actions, '/w/shop', [...FILES, 'shop/urls.py'])).toEqual(actions);
});

it('reads the new name of a file like the old one', () =>
  expect(asMeant([{ type: 'rename_file', path: '/cart.py', to: '/src/cart.py' }], '/w/shop', FILES)).toEqual([
    { type: 'rename_file', path: 'cart.py', to: 'src/cart.py' },
  ]));
