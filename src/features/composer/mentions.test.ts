/*
 * Tests how "@" mentions are read out of a prompt, what the menu behind an "@" offers, and how
 * quick open ranks files. Most tests build a small tree from a list of paths, flatten it, and
 * compare the order of what is found. The menu tests send one query through the finders of
 * folders, files and symbols and then through the menu, so a change in a finder's ranking shows up
 * there, too. In many ranking tests the expected file stands later in the tree than its rival, so
 * that the order of the tree alone cannot make them pass.
 */
import { describe, expect, it } from 'vitest';
import type { WorkspaceTreeNode } from '../workspace/channels.ts';
import { flattenDirTree, flattenFileTree, getQuickOpenCandidates } from '../workspace/tree.ts';
import {
  declaredNames,
  getFolderCandidates,
  getMentionCandidates,
  getSymbolCandidates,
  mentionBefore,
} from './mention-menu.ts';
import { findWorkspaceDirectory, parseComposerAtMentions } from './mentions.ts';

/**
 * Its last part, "shop", matters: one test below searches for that very word.
 */
const ROOT = '/home/anna/shop';

/** The tree of a folder that holds these files. */
function treeOf(...paths: string[]): WorkspaceTreeNode[] {
  // Groups the paths by their first part and calls itself with the rest: of `src/ui/button.ts`,
  // "src" becomes a folder and `ui/button.ts` goes one level down. A name with nothing below it is
  // a file, so an empty folder cannot be made. The set keeps the order in which names first
  // appear, so the tree has the order of the arguments.
  const build = (at: string, below: string[][]): WorkspaceTreeNode[] =>
    [...new Set(below.map(([name]) => name!))].map((name) => {
      const fullPath = `${at}/${name}`;
      const inside = below.filter((path) => path[0] === name && path.length > 1).map((path) => path.slice(1));
      return inside.length > 0
        ? { name, fullPath, isDirectory: true, children: build(fullPath, inside) }
        : { name, fullPath, isDirectory: false };
    });
  return build(
    ROOT,
    paths.map((path) => path.split('/')),
  );
}

describe('the mentions of a prompt', () => {
  const folders = flattenDirTree(treeOf('src/ui/button.ts', 'docs/a.md'));
  const parse = (prompt: string) => {
    // The lookup answers with a path as seen from the open folder; the 1 takes off the slash
    // behind the root.
    const found = parseComposerAtMentions(prompt, (word) =>
      findWorkspaceDirectory(folders, ROOT, word)?.fullPath.slice(ROOT.length + 1),
    );
    return { ...found, reserved: [...found.reserved] };
  };
  // Each row names just what it expects to find; the other lists must then be empty.
  const none = { reserved: [], files: [], folders: [], symbols: [] };

  it.each([
    ['look at @app.py, please', { ...none, files: ['app.py,'] }],
    ['(@app.py) and "@lib/b.ts" and @app.py', { ...none, files: ['app.py', 'lib/b.ts'] }],
    ['anna@shop.example', none],
    ['@Web @memory @memories/ @GIT', { ...none, reserved: ['web', 'memories', 'git'] }],
    ['@symbol @Symbol:render @symbol:', { ...none, reserved: ['symbol'], symbols: ['render'] }],
    ['@lib/ @lib\\ @/', { ...none, folders: ['lib'] }],
    ['In @UI, or @lib/.', { ...none, folders: ['src/ui', 'lib'] }],
    [
      'See @git, then @docs. Or @symbol:render!',
      { ...none, reserved: ['git', 'docs', 'symbol'], symbols: ['render'] },
    ],
    ['@docs', { ...none, reserved: ['docs'] }],
    ['これは@app.pyを直して、@webで調べて', { ...none, reserved: ['web'], files: ['app.py'] }],
  ])('%s', (prompt, found) => expect(parse(prompt)).toEqual(found));

  it('follows a known path over blanks and brackets', () => {
    const odd = ['app/[id]/page (old).tsx', 'app/[id]/', 'my notes.md'];
    const { files, folders } = parseComposerAtMentions(
      'See @my notes.md, @app/[id]/page (old).tsx and @app/[id]/ (not @my own.md).',
      undefined,
      odd,
    );
    expect({ files, folders }).toEqual({
      files: ['my notes.md', 'app/[id]/page (old).tsx', 'my'],
      folders: ['app/[id]'],
    });
  });
});

describe('the menu behind an "@"', () => {
  it.each([
    ['@', { start: 0, query: '' }],
    ['see (@src/pr', { start: 5, query: 'src/pr' }],
    ['mail@shop', undefined],
    ['@web now', undefined],
    ['次は@メモ', { start: 2, query: 'メモ' }],
    ['＠', { start: 0, query: '' }],
    ['no mention', undefined],
  ])('opens or not: %j', (text, mention) => expect(mentionBefore(text)).toEqual(mention));

  const offer = (
    query: string,
    tree: WorkspaceTreeNode[],
    openFiles: { name: string; path: string }[] = [],
  ) =>
    getMentionCandidates(query, {
      root: ROOT,
      answered: new Set(['codebase', 'git']),
      openFiles,
      folders: getFolderCandidates(flattenDirTree(tree), ROOT, query),
      files: getQuickOpenCandidates(flattenFileTree(tree), { root: ROOT, query }),
      symbols: getSymbolCandidates([{ path: 'src/a.ts', names: ['loadPrices', 'Price'] }], query),
    });
  const inserts = (...args: Parameters<typeof offer>) => offer(...args).map(({ insert }) => insert);

  // Seven kinds come first, then 12 files, 2 folders and 2 symbols, which fill places 0 to 22. The
  // files left over go on at place 23 with `src/12.ts`, and the list is cut at 40. The folder
  // "docs/" is kept beside the kind "docs", as its slash makes it a different entry.
  it('lists kinds of context, then the first of each sort, then the rest', () => {
    const files = Array.from({ length: 50 }, (_, n) => `src/${n}.ts`);
    const offered = inserts('', treeOf(...files, 'docs/a.md'));
    expect(offered).toHaveLength(40);
    expect(offered.slice(0, 8)).toEqual([
      ...['web', 'codebase', 'selection', 'git', 'docs', 'problems', 'folder'],
      'src/0.ts',
    ]);
    expect(offered.slice(19, 24)).toEqual([
      'src/',
      'docs/',
      'symbol:loadPrices',
      'symbol:Price',
      'src/12.ts',
    ]);
  });

  // `prices/a.ts` comes last since just its folder holds the word, not its name. What lies in
  // node_modules is not offered, though its path holds the word as well.
  it('finds by name, path and second line, each thing once, open files first', () => {
    const tree = treeOf('src/prices.ts', 'src/tax.ts', 'prices/a.ts', 'node_modules/price/index.js');
    const open = [{ name: 'tax-of-price.ts', path: `${ROOT}/src/tax-of-price.ts` }];
    expect(inserts('PRICE', tree, open)).toEqual([
      ...['src/tax-of-price.ts', 'src/prices.ts', 'prices/'],
      ...['symbol:loadPrices', 'symbol:Price', 'prices/a.ts'],
    ]);
    // The word stands in the second line of that entry alone, "Semantic search".
    expect(inserts('semantic', tree)).toEqual(['codebase']);
    expect(offer('tax.ts', tree)).toEqual([
      { kind: 'file', insert: 'src/tax.ts', primary: 'tax.ts', secondary: 'src', title: 'src/tax.ts' },
    ]);
  });

  // "problems" begins with the query, while "docs" merely has "project" in its second line.
  // Memories speak of a "project", too, but nothing answers them here.
  it('puts what only speaks of a word behind what is named so', () => {
    expect(inserts('pr', treeOf('src/prices.ts'))).toEqual([
      ...['problems', 'src/prices.ts', 'symbol:loadPrices', 'symbol:Price'],
      'docs',
    ]);
  });

  // Each absolute path holds "shop", so a search over those would find all 101 files. Paths must
  // be compared as seen from the open folder.
  it('finds a file by a word that the path of the open folder holds too', () => {
    const others = Array.from({ length: 100 }, (_, n) => `a/${n}.ts`);
    expect(inserts('shop', treeOf(...others, 'z/shop.ts'))).toEqual(['z/shop.ts']);
  });

  // "total" comes last because the patterns run one after the other, and the one for `export
  // const` is the second. "Cart" is found several times and kept once; "x" is dropped, as a name
  // needs two characters.
  it('knows what a file declares', () => {
    const text =
      'export const total = 1\nasync function load() {}\nclass Cart {}\ndef x():\nexport default class Cart {}';
    expect(declaredNames(text)).toEqual(['load', 'Cart', 'total']);
  });
});

// A query of blanks counts as none. A recent path that is no longer among the files is passed
// over, and the files not used lately follow in the order of the tree.
it('quick open lists the files used last first, by their paths', () => {
  const files = flattenFileTree(treeOf('a/index.ts', 'b/index.ts', 'main.ts', 'util.ts'));
  const recent = ['/util.ts', '/gone.ts', '/b/index.ts'].map((path) => ROOT + path);
  const found = getQuickOpenCandidates(files, { root: ROOT, query: ' ', recent });
  expect(found.map(({ fullPath }) => fullPath.slice(ROOT.length))).toEqual([
    '/util.ts',
    '/b/index.ts',
    '/a/index.ts',
    '/main.ts',
  ]);
});

// `ModalTexts.ts` was used last and still comes third: a name that is the query itself counts for
// more than recent use.
it('quick open lists the script that one works in before the style sheet of its name', () => {
  const files = flattenFileTree(treeOf('modal/Modal.css', 'modal/Modal.tsx', 'ModalTexts.ts'));
  const recent = ['/ModalTexts.ts', '/modal/Modal.tsx'].map((path) => ROOT + path);
  const found = getQuickOpenCandidates(files, { root: ROOT, query: 'modal', recent });
  expect(found.map(({ name }) => name)).toEqual(['Modal.tsx', 'Modal.css', 'ModalTexts.ts']);
});

it('of files with the same name the one beside the file at hand comes first, and then those used last', () => {
  const files = flattenFileTree(treeOf('a/stats.py', 'b/main.py', 'b/stats.py', 'c/stats.py', 'd/states.py'));
  // The first path is the file at hand; the others are those used before it, latest first.
  const [at, ...recent] = ['/b/main.py', '/d/states.py', '/c/stats.py'].map((path) => ROOT + path);
  const found = getQuickOpenCandidates(files, { root: ROOT, query: 'stat', recent, at });
  // The letters are the folders of the files found. `d/states.py` leads as the one used last;
  // among the three `stats.py`, b lies beside the file at hand, c was used lately, and a has
  // neither.
  expect(found.map(({ fullPath }) => fullPath.slice(ROOT.length + 1, ROOT.length + 2)).join('')).toBe('dbca');
});

// The test is the file used last, yet "ada stats" must lead to the plain one. Typing "test" turns
// that round.
it('a test is meant by who types so, also after a part of its folder', () => {
  const files = flattenFileTree(treeOf('ada lee/stats.py', 'ada lee/test_stats.py'));
  const recent = [`${ROOT}/ada lee/test_stats.py`];
  const first = (query: string) => getQuickOpenCandidates(files, { root: ROOT, query, recent })[0]?.name;
  expect([first('ada stats'), first('ada test')]).toEqual(['stats.py', 'test_stats.py']);
});

// The built files stand first in the tree and have the same names, so their folder has to count
// against them. A folder called "cache" must not do so by itself, since the source lies in one,
// too.
it('quick open names what people wrote before what was built of it, also where a package of theirs is named "cache"', () => {
  const files = flattenFileTree(
    treeOf(
      'target/classes/shop/cache/PriceCache.class',
      'target/classes/texts.properties',
      'src/main/java/shop/cache/PriceCache.java',
      'src/main/resources/texts.properties',
    ),
  );
  for (const query of ['PriceC', 'PriceCache', 'texts', 'texts.properties']) {
    expect(getQuickOpenCandidates(files, { root: ROOT, query })[0]?.fullPath).toContain('/src/main/');
  }
});

// NFD splits "ü" into a "u" and a mark of its own. Both the query with the one-character "ü" and
// the one with a plain "u" have to match that.
it.each(['müller/üb', 'muller/ub'])('finds a name whose "ü" has two characters: %s', (query) => {
  const files = flattenFileTree(treeOf('Müller/Übersicht.txt'.normalize('NFD'), 'a.txt'));
  expect(getQuickOpenCandidates(files, { root: ROOT, query })).toHaveLength(1);
});

it.each(['./src/cart.js', 'src\\cart.js'])(
  'finds a file by its path, however that is written: %s',
  (query) => {
    // Made by hand, since `treeOf` joins its paths with "/" alone.
    const windows = ['src', 'lib'].map((folder) => {
      return { name: 'cart.js', fullPath: `C:\\shop\\${folder}\\cart.js`, isDirectory: false };
    });
    const here = flattenFileTree(treeOf('src/cart.js', 'lib/cart.js'));
    expect(getQuickOpenCandidates(windows, { root: 'C:\\shop', query })).toEqual([windows[0]]);
    expect(getQuickOpenCandidates(here, { root: ROOT, query })).toHaveLength(1);
  },
);

it("lists the project's own file before those of that name from deep within", () => {
  // The three files called `index.js` are sorted by depth, and `reindex.js` comes after them
  // although it lies at the top: the query stands within its name, not at its start.
  const files = flattenFileTree(treeOf('lib/deep/index.js', 'lib/index.js', 'index.js', 'reindex.js'));
  const found = getQuickOpenCandidates(files, { root: ROOT, query: 'Index' });
  expect(found.map(({ fullPath }) => fullPath.slice(ROOT.length))).toEqual([
    ...['/index.js', '/lib/index.js', '/lib/deep/index.js', '/reindex.js'],
  ]);
  // The whole name "price" wins over a test that lies nearer and over the longer `prices.js`.
  const shop = flattenFileTree(treeOf('price.test.js', 'src/lib/price.js', 'src/prices.js'));
  expect(getQuickOpenCandidates(shop, { root: ROOT, query: 'price' })[0]?.name).toBe('price.js');
  for (const [name, its] of [
    ['cart.ts', 'cart.test.ts'],
    ['cart.go', 'cart_test.go'],
  ] as const) {
    // The test file comes first in the tree, and "car" fits the beginning of both names, so the
    // plain file must win by not being a test.
    const tested = flattenFileTree(treeOf(`src/${its}`, `src/${name}`));
    for (const query of ['car', 'src/car', 'src car'])
      expect(getQuickOpenCandidates(tested, { root: ROOT, query })[0]?.name).toBe(name);
  }
  // "price.js" is also how `price.json` begins, and that file stands first; the complete name
  // decides.
  const named = flattenFileTree(treeOf('data/price.json', 'lib/price.js'));
  expect(getQuickOpenCandidates(named, { root: ROOT, query: 'price.js' })[0]?.name).toBe('price.js');
  // `dist/cart/total.js` matches "cart/total" just as well and is first in the tree, yet the
  // source has to come before it.
  const built = flattenFileTree(treeOf('dist/cart/total.js', 'dist/total.js', 'src/lib/cart/total.ts'));
  for (const query of ['total', 'cart/total']) {
    expect(getQuickOpenCandidates(built, { root: ROOT, query })[0]?.name).toBe('total.ts');
  }
  // Here the built file has exactly the name that was typed, and the source merely lies in a
  // folder called so.
  const compiled = flattenFileTree(treeOf('src/relay/main.rs', 'target/debug/relay'));
  expect(getQuickOpenCandidates(compiled, { root: ROOT, query: 'relay' })[0]?.name).toBe('main.rs');
});

// Each row names its files in the wrong order, and the test expects them reversed.
it.each([
  ['a script before the style sheet of its name', 'warenkorb', ['css/warenkorb.css', 'src/warenkorb.js']],
  ['a page near by before a script within', 'index', ['src/index.js', 'index.html']],
  ['a word in the name before a test', 'cache', ['tests/Cache.php', 'lib/deep/shop_cache.php']],
  ['the nearest of several notes', 'readme', ['plugins/acl/README', 'README.md']],
])('quick open lists %s', (_, query, paths) => {
  const found = getQuickOpenCandidates(flattenFileTree(treeOf(...paths)), { root: ROOT, query });
  expect(found.map(({ fullPath }) => fullPath.slice(ROOT.length + 1))).toEqual(paths.toReversed());
});

it('finds a file also by several parts of its path, in any order, and first by its name', () => {
  const paths = ['service/claims/init.py', 'service/claims/service.py', 'service/payments/service.py'];
  const find = (query: string) =>
    getQuickOpenCandidates(flattenFileTree(treeOf(...paths)), { root: ROOT, query }).map(({ fullPath }) =>
      fullPath.slice(ROOT.length + 1),
    );
  // "cla" rules out the payments folder. Of the two files left, `service.py` has "serv" in its own
  // name and so comes before `init.py`, which has it in a folder.
  expect(find('cla serv')).toEqual([paths[1], paths[0]]);
  expect(find('serv pay')).toEqual([paths[2]]);
});
