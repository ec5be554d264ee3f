/** What the editor marks in a text: the component's own services, asked as it asks them. */
import { expect, test, vi } from 'vitest';

// Static imports run before any statement of a module. What expects a worker's `self` is therefore
// loaded with `import()` further down, when this stub is already in place.
vi.stubGlobal('self', {});
/**
 * The parameter keeps the path from the compiler, so the result is typed `any` and the missing
 * declarations are no error.
 */
const load = (path: string) => import(path);
const [{ CSSWorker }, { HTMLWorker }, { JSONWorker }] = await Promise.all([
  load('monaco-editor/languages/features/css/cssWorker.js'),
  load('monaco-editor/languages/features/html/htmlWorker.js'),
  load('monaco-editor/languages/features/json/jsonWorker.js'),
]);
// No name is taken from these three: they are loaded for what they do on loading, one after the
// other, and before any test asks a worker.
await import('./css.worker.ts');
await import('./html.worker.ts');
await import('./json.worker.ts');
const { startScriptWorker } = await import('./typescript.worker.ts');
/** Its answers are those of the component, which brings no types for them. */
type Reader = Awaited<ReturnType<typeof load>>;

interface Problem {
  readonly message: string;
  readonly range: { readonly start: { readonly line: number; readonly character: number } };
}

/**
 * With an empty name this is the bare root of 13 characters. The tests cut that many off an
 * address to get its name back.
 */
const address = (name: string) => `file:///shop/${name}`;

/**
 * Builds a worker around a single text, with the language taken from the last ending:
 * `package.json` gives `json`, while `css`, `scss` and `less` all go to the CSS worker.
 */
function workerFor(name: string, text: string) {
  const context = {
    // The worker finds its text by comparing addresses, so `toString` has to give the very string
    // that the tests pass to its methods. The version can stay at 1, as the text does not change.
    getMirrorModels: () => [{ uri: { toString: () => address(name) }, version: 1, getValue: () => text }],
  };
  const languageId = name.split('.').at(-1);
  if (languageId === 'html') return new HTMLWorker(context, { languageId, languageSettings: {} });
  return languageId === 'json'
    ? new JSONWorker(context, { languageId, languageSettings: { validate: true } })
    : new CSSWorker(context, { languageId, options: { validate: true, lint: {} } });
}

/** As "line:column message". */
async function check(name: string, text: string): Promise<string[]> {
  const problems: Problem[] = await workerFor(name, text).doValidation(address(name));
  return problems.map(
    ({ message, range: { start } }) => `${start.line + 1}:${start.character + 1} ${message}`,
  );
}

const SEMICOLON = 'Missing semicolon at end of declaration';

// A missing semicolon is marked at the last sign of the value, not at the next declaration: in `
// color: red` column 12 is the `d`, also where a comment or an empty line follows. The last
// declaration of a block needs none. The cases with an empty list hold as much weight as the
// others: they name what must stay unmarked, such as a comment and a trailing comma in
// `tsconfig.json`, which are marked in `package.json`.
test.each([
  ['a.css', 'a {\n  color: red\n  margin: 0;\n}\nb { top: 0 }', [`2:12 ${SEMICOLON}`]],
  [
    'a.css',
    'a {\r\n  color: red /* x */\r\n\r\n  margin: 0\r\n  top: 0\r\n}',
    [`2:12 ${SEMICOLON}`, `4:11 ${SEMICOLON}`],
  ],
  ['a.scss', '$a: 1px;\na {\n  color: red // why\n  margin: $a;\n}', [`3:12 ${SEMICOLON}`]],
  ['a.css', 'a {\n  Colour: red;\n}', ["2:3 Unknown property 'Colour' (did you mean 'color'?)"]],
  ['a.css', 'a:hover,\nb:hover {\n  top: 0;\n}\n/* { */', []],
  ['a.css', '@tailwind base;\nhr { height: 0; height: 1px }\n.later {}\np { -webkit-appearance: none }', []],
  ['a.less', '.@{b}-500px:before { top: 0; }\n@keyframes ~"@{b}-in" {\n  0% { top: 0; }\n}', []],
  ['a.css', 'a { top: 0; }\n}', ['2:1 at-rule or selector expected']],
  [
    'a.css',
    'a {\n  top: 0;\n  *zoom: 1;\n  /* old */ *display: inline }\na { left: 0; *:hover { top: 0 } }',
    [],
  ],
  ['package.json', '{\n  "$schema": "https://example.org/schema",\n  "a": 1,\n}', ['3:9 Trailing comma']],
  ['package.json', '{\n  "a": 1\n  "b": 2\n}', ['3:3 Expected comma']],
  ['tsconfig.json', '{\n  // why\n  "a": 1,\n}', []],
])('%s: %j', async (name, text, problems) => {
  // The whole list is compared, so one message too many fails as well as one that is missing.
  expect(await check(name, text)).toEqual(problems);
});

test('a link in a page leads beside it, and one that only its server knows is none', async () => {
  // The first three lead somewhere: relative ones are resolved from `pages/`, so `../img/logo.svg`
  // becomes `img/logo.svg`, and `?v=2` is dropped as no part of the file name. A path from the
  // root of a server, a mail address and two template expressions must give no link.
  const addresses = [
    'css/a b.css?v=2',
    '../img/logo.svg',
    'https://example.org/a',
    '/css/site.css',
    'mailto:a@b.c',
    "{{ url_for('index') }}",
    '<%= item.url %>',
  ];
  const text = addresses.map((to) => `<a href="${to}">x</a>`).join('\n');
  const links: { target: string }[] = await workerFor('pages/a.html', text).findDocumentLinks(
    address('pages/a.html'),
  );
  expect(links.map(({ target }) => target)).toEqual([
    address('pages/css/a b.css'),
    address('img/logo.svg'),
    'https://example.org/a',
  ]);
});

test('of the outline of a lock file only so much reaches the page as it takes in without a stop', async () => {
  // Each package brings three entries: itself, `version` and `of`. With `name` and `packages` that
  // makes 12,002, far above the 5,000 expected below.
  const packages = Object.fromEntries(
    Array.from({ length: 4_000 }, (_, at) => [at, { version: '1', of: {} }]),
  );
  const worker = workerFor('package-lock.json', JSON.stringify({ name: 'shop', packages }));
  const outline = await worker.findDocumentSymbols(address('package-lock.json'));
  expect(outline[1].children).toHaveLength(4_000);
  // Every entry carries one `selectionRange`, so counting the word counts entries on all levels.
  // The upper levels go first: 2 at the top and 4,000 packages leave room for 998 of the entries
  // within packages.
  expect(JSON.stringify(outline).match(/"selectionRange"/g)).toHaveLength(5_000);
});

/** As the page does, gives a reader what it asks for. */
async function tellAll(reader: Reader, others: Record<string, string>, isAnew = false): Promise<void> {
  // The addresses of all `package.json` files are told in advance. Other files, `tsconfig.json`
  // among them, are handed over only once the reader names them as unknown.
  const packages = Object.keys(others)
    .filter((name) => name.endsWith('package.json'))
    .map(address);
  const { unknown } = await reader.imports({ isAnew, packages });
  // A file that `others` lacks goes back as a pair with `undefined`, so the reader gets an answer
  // for each address that it asked for.
  await reader.takeTexts(unknown.map((at: string) => [at, others[at.slice(address('').length)]]));
}

/** The reader of scripts with some files open. It is given what it asks for of the others, as the page does. */
async function readerOf(open: Record<string, string>, others: Record<string, string>, places = {}) {
  // Only these count as open. Anything in `others` reaches the reader through `takeTexts` and
  // never becomes a model.
  const models = Object.entries(open).map(([name, text]) => ({
    uri: { path: `/shop/${name}`, toString: () => address(name) },
    version: 1,
    getValue: () => text,
  }));
  // `plain` and `places` are no options of TypeScript; they travel to the reader in the same
  // object. `places` leads from the address of an open file to a list of those where it lies now.
  const compilerOptions = {
    module: 99,
    moduleResolution: 2,
    target: 99,
    allowJs: true,
    jsx: 1,
    plain: 'ts',
    places,
  };
  const reader: Reader = startScriptWorker(
    { getMirrorModels: () => models },
    { compilerOptions, extraLibs: {} },
  );
  // A text that was just taken may import or extend further files, which become known as missing
  // only in the next round: `cart.ts` asks for `all.mts`, and that one for `price.js`. The number
  // of rounds is fixed, so names that are never found cannot keep this going. A longer chain in a
  // test needs more rounds. Only the first one starts anew.
  for (let round = 0; round < 5; round++) await tellAll(reader, others, round === 0);
  return reader;
}

test('what a script imports is found in files that are not open', async () => {
  const leads: Record<string, string> = {
    "{ total as a } from './price'": 'price.ts:2:14',
    "{ total as b } from './price.js'": 'price.ts:2:14',
    "{ total as c } from './price.ts'": 'price.ts:2:14',
    "{ total as d } from './all.mjs'": 'price.ts:2:14',
    "{ sum } from './all.mjs'": 'all.mts:2:14',
    "lib from './lib'": 'lib/index.js:1:25',
    "{ view } from './view'": 'view.tsx:1:17',
    "{ page } from './[id]/a page'": '[id]/a page.ts:1:14',
    "{ none } from './none'": 'cart.ts:9:10',
    "{ price } from 'price'": 'cart.ts:10:10',
  };
  const cart = Object.keys(leads)
    .map((names) => `import ${names};`)
    .join('\n');
  const others = {
    'price.ts': '\nexport const total = 1;',
    'all.mts': "export * from './price.js';\nexport const sum: number = 1;",
    'lib/index.js': 'export default function total() {}',
    'view.tsx': 'export function view() { return <b>1</b>; }',
    '[id]/a page.ts': 'export const page = 1;',
  };
  const reader = await readerOf({ 'cart.ts': cart }, others);
  for (const [names, place] of Object.entries(leads)) {
    // Two signs further is the first letter of a name behind `{ `, and in `lib from` still the
    // last letter of `lib`.
    const [found] = await reader.definitions(address('cart.ts'), cart.indexOf(names) + 2);
    const { startLineNumber: line, startColumn: column } = found.range;
    expect(`${found.address.slice(address('').length)}:${line}:${column}`, names).toBe(place);
  }
});

test('so is what it imports by an alias of its project', async () => {
  const texts: Record<string, string> = {
    'tsconfig.json': '{\n  // why\n  "extends": "./config/base",\n}',
    'config/base.json':
      '{ "compilerOptions": { "paths": { "@/*": ["../src/*"], "cart": ["../src/cart.ts"] } } }',
    'src/cart.ts': 'export const cart = 1;',
    'odd/tsconfig.json': '{ "compilerOptions": { "paths": { "cart": 5, "@/*": [5] } } }',
    'old/jsconfig.json': '{ "compilerOptions": { "baseUrl": "lib", } }',
    'old/lib/cart.js': 'export const cart = 1;',
    'web/tsconfig.json':
      '{ "files": [], "references": [{ "path": "./tsconfig.node.json" }, { "path": "./app" }] }',
    'web/tsconfig.node.json': '{}',
    'web/app/tsconfig.json': '{ "compilerOptions": { "baseUrl": ".", "paths": { "~/*": ["*"] } } }',
    'web/app/cart.tsx': 'export const cart = 1;',
  };
  for (const [name, alias, file] of [
    ['src/deep/a.ts', '@/cart', 'src/cart.ts'],
    ['a.ts', 'cart', 'src/cart.ts'],
    ['odd/a.ts', '@/cart', 'odd/a.ts'],
    ['old/a.js', 'cart', 'old/lib/cart.js'],
    ['web/app/a.ts', '~/cart', 'web/app/cart.tsx'],
    ['web/a.ts', '~/cart', 'web/app/cart.tsx'],
  ] as const) {
    const reader = await readerOf({ [name]: `import { cart } from '${alias}';` }, texts);
    // Offset 10 is the `a` of `cart` in `import { cart }`. An alias without a target leads to the
    // importing file itself, as for `odd/a.ts`.
    const [found] = await reader.definitions(address(name), 10);
    expect(found?.address, name).toBe(address(file));
  }
});

test('the name of one of its packages leads to what people wrote there, built or not', async () => {
  const texts: Record<string, string> = {
    'package.json': '{ "name": "shop", "workspaces": ["packages/*"] }',
    'types/package.json':
      '{ "name": "@shop/types", "exports": { ".": "./src/index.ts", "./money": "./src/money.ts" } }',
    'types/src/index.ts': "export type { Money } from './money.js';",
    'types/src/money.ts': 'export interface Money { cents: number }',
    'tools/package.json': '{ "name": "tools", "main": "dist/main.js", "types": "./dist/main.d.ts" }',
    'tools/src/main.ts': 'export const tool = 1;',
    'old/package.json': '{ "name": "old", "main": "./lib/old.js" }',
    'old/lib/old.js': 'export const old = 1;',
    'odd/package.json': '{ "name": 5,',
  };
  for (const [words, file] of [
    ["type Money } from '@shop/types'", 'types/src/money.ts'],
    ["Money } from '@shop/types/money'", 'types/src/money.ts'],
    ["tool } from 'tools'", 'tools/src/main.ts'],
    ["old } from 'old'", 'old/lib/old.js'],
    ["tool } from 'tool'", 'api/src/a.ts'],
  ] as const) {
    const reader = await readerOf({ 'api/src/a.ts': `import { ${words};` }, texts);
    // `import { ` takes 9 signs and a space stands before the bracket, so this is the last letter
    // of the name: in `tool } from 'tools'` the bracket is at 5, and offset 12 is the `l`.
    const [found] = await reader.definitions(address('api/src/a.ts'), words.indexOf('}') + 7);
    expect(found?.address, words).toBe(address(file));
  }
});

test('the uses of a name are found in all files that hold it, and only where they mean it', async () => {
  const cart = "import { total } from './price';\ntotal;";
  const others = {
    'price.ts': 'export const total = 1;',
    'all.ts': "export * from './price';",
    'bill.ts': "import { total } from './all';\ntotal;",
    'other.ts': 'const total = 2;\ntotal;',
  };
  const reader = await readerOf({ 'cart.ts': cart }, others);
  // The reader first hears which files to look through, then gets their texts by the usual rounds.
  // Asked before that, `references` could not know of `bill.ts`, which no open file imports.
  await reader.lookThrough(Object.keys(others).map(address));
  for (let round = 0; round < 3; round++) await tellAll(reader, others);
  const uses: { address: string }[] = await reader.references(address('cart.ts'), 10);
  const names = uses.map((use) => use.address.slice(address('').length)).sort();
  // Two places each in `bill.ts` and `cart.ts`, the import and the use, and the declaration in
  // `price.ts`. `all.ts` passes the name on without writing it, and `other.ts` has a `total` of
  // its own.
  expect(names).toEqual(['bill.ts', 'bill.ts', 'cart.ts', 'cart.ts', 'price.ts']);
  // Texts that were taken for a search are let go after it, so a later search has to call
  // `lookThrough` again.
  const { known } = await reader.imports();
  expect(known, 'afterwards').not.toContain(address('bill.ts'));
});

test('the uses of what a file exports in the older way are found, too', async () => {
  // `totals` begins with the name that is sought and stands beside it in two files, but must not
  // be counted. The two places in `price.js` are the declaration and the entry in
  // `module.exports`.
  const price = 'function total() {}\nfunction totals() {}\nmodule.exports = { total, totals };';
  const others = {
    'cart.js': "const { total, totals } = require('./price');\ntotal(totals);",
    'bill.js': "const price = require('./price');\nprice.total();",
    'other.js': 'const total = 2;',
  };
  const reader = await readerOf({ 'price.js': price }, others);
  await reader.lookThrough(Object.keys(others).map(address));
  for (let round = 0; round < 3; round++) await tellAll(reader, others);
  const uses: { address: string }[] = await reader.references(address('price.js'), 10);
  const names = uses.map((use) => use.address.slice(address('').length)).sort();
  expect(names).toEqual(['bill.js', 'cart.js', 'cart.js', 'price.js', 'price.js']);
});

test('the uses of a name of one letter are found as soon as those of a long one', async () => {
  // The letter `i` occurs eight times within the words of each line, so 48,000 times in 20 files
  // of 300 lines, and not once as a name. `other` occurs nowhere in them.
  const line = (_: unknown, at: number) => `const width${at} = limit(initial, minimum${at});`;
  const text = Array.from({ length: 300 }, line).join('\n');
  const others = Object.fromEntries(Array.from({ length: 20 }, (_, at) => [`part${at}.js`, text]));
  const reader = await readerOf({ 'loop.js': 'let i, other;' }, others);
  const timeFor = async (at: number) => {
    // Has to be repeated for each measurement, since a search gives up its texts. The clock starts
    // only when they are there again, so it measures the search alone.
    await reader.lookThrough(Object.keys(others).map(address));
    for (let round = 0; round < 3; round++) await tellAll(reader, others);
    const start = performance.now();
    expect(await reader.references(address('loop.js'), at)).toHaveLength(1);
    return performance.now() - start;
  };
  const long = await timeFor(7);
  // Measured against the long name on the same machine instead of a fixed time; the 100 ms keep
  // small times from deciding. Offsets 7 and 4 are `other` and `i`.
  expect(await timeFor(4)).toBeLessThan(5 * long + 100);
});

test('files that are not open bring no errors, and neither a new name nor a fix changes them', async () => {
  const cart = "import { Price, rate } from './price';\nnew Price().sum = rate;";
  const price = 'export class Price {}\nexport const rate = 1;';
  // The same two texts twice: here both are open, below `price.ts` is only known to the reader.
  // Any difference in the answers comes from that.
  const isOpen = await readerOf({ 'cart.ts': cart, 'price.ts': price }, {});
  const isClosed = await readerOf({ 'cart.ts': cart }, { 'price.ts': price });
  const at = address('cart.ts');
  // Two signs before the end is the last letter of `rate`, in front of the semicolon. The result
  // has one name for each place, so a file may occur several times.
  const changed = async (reader: typeof isOpen) =>
    (await reader.findRenameLocations(at, cart.length - 2, false, false, false)).map(
      ({ fileName }: { fileName: string }) => fileName,
    );
  const UNKNOWN = 2339;
  expect((await isOpen.getSemanticDiagnostics(at)).map(({ code }: { code: number }) => code)).toEqual([
    UNKNOWN,
  ]);
  // `Price` has no `sum`, which is an error while its file is open. With that file closed the same
  // line stays unmarked.
  expect(await isClosed.getSemanticDiagnostics(at)).toEqual([]);
  expect(await changed(isOpen)).toContain(address('price.ts'));
  expect(new Set(await changed(isClosed))).toEqual(new Set([at]));
  const sum = cart.indexOf('sum');
  // Even with both files open there is no fix: declaring `sum` would mean a change in `price.ts`,
  // not in the file that was asked about.
  expect(await isOpen.getCodeFixesAtPosition(at, sum, sum + 3, [UNKNOWN], {})).toEqual([]);
});

test('a new name in the script of a page reaches its other scripts, and none of the page beside', async () => {
  const total = 'function total() {}';
  // None of these imports anything, so TypeScript sees their functions as global and would take
  // both `total` for one. What belongs together has to be told by folder: `ada/js/cart.js` goes
  // with `ada/app.js`, `bob/app.js` does not.
  const open = { 'ada/app.js': total, 'ada/js/cart.js': 'total();', 'bob/app.js': `${total}\ntotal();` };
  const reader = await readerOf(open, {});
  const changed: { fileName: string }[] = await reader.findRenameLocations(
    address('ada/app.js'),
    total.indexOf('total'),
    false,
    false,
    false,
  );
  expect(changed.map(({ fileName }) => fileName)).toEqual(['ada/app.js', 'ada/js/cart.js'].map(address));
});

test('a file that was saved elsewhere or renamed imports and is imported from where it lies now', async () => {
  // The imports fit the new places, not the names: from `cart/cart.ts`, `../lib/price` is
  // `lib/price.ts`, where `old.ts` lies now. `./old` in `shop.ts` therefore leads nowhere and
  // gives back `shop.ts` itself. `Untitled-1` has no ending that would tell its language.
  const texts = {
    'Untitled-1': "import { total } from '../lib/price';\nexport const cart = total;",
    'shop.ts': "import { cart } from './cart/cart';\nimport { old } from './old';\ncart;",
    'old.ts': 'export const total = 1;',
  };
  const places = {
    [address('Untitled-1')]: [address('cart/cart.ts')],
    [address('old.ts')]: [address('lib/price.ts')],
  };
  const reader = await readerOf(texts, {}, places);
  const leadsTo = async (name: keyof typeof texts, word: string) => {
    const found: { address: string }[] = await reader.definitions(address(name), texts[name].indexOf(word));
    return found.map((place) => place.address);
  };
  expect(await leadsTo('Untitled-1', 'total')).toEqual([address('old.ts')]);
  expect(await leadsTo('shop.ts', 'cart')).toEqual([address('Untitled-1')]);
  expect(await leadsTo('shop.ts', 'old')).toEqual([address('shop.ts')]);
  const changed: { fileName: string }[] = await reader.findRenameLocations(
    address('old.ts'),
    13,
    false,
    false,
    true,
  );
  expect(new Set(changed.map(({ fileName }) => fileName))).toEqual(
    new Set([address('old.ts'), address('Untitled-1')]),
  );
  // The search finds it by that name, too.
  const found = { 'cart/cart.ts': texts['Untitled-1'] };
  await reader.lookThrough(Object.keys(found).map(address));
  await tellAll(reader, found);
  const uses: { address: string }[] = await reader.references(address('old.ts'), 13);
  expect(uses.map((use) => use.address).sort()).toEqual(['Untitled-1', 'Untitled-1', 'old.ts'].map(address));
});

test('a fix takes away the unused name that is marked, wherever beside it the cursor stands', async () => {
  const text = "import { render, screen, unused } from './all';\nrender(screen);";
  const reader = await readerOf({ 'a.ts': text }, { 'all.ts': '' });
  const UNUSED = 6133;
  const start = text.indexOf('unused');
  // Before, within and right behind the name: the range is empty, as with a mere cursor, and both
  // edges count as touching.
  for (const at of [start, start + 3, start + 'unused'.length]) {
    const [fix] = await reader.getCodeFixesAtPosition(address('a.ts'), at, at, [UNUSED], {});
    const changes: { span: { start: number; length: number } }[] = fix.changes[0].textChanges;
    // Goes from the last change to the first, so that a cut does not shift the offsets of those
    // still to come.
    const left = changes.reduceRight(
      (whole, { span }) => whole.slice(0, span.start) + whole.slice(span.start + span.length),
      text,
    );
    expect(left).toContain('import { render, screen } from');
  }
  expect(await reader.getCodeFixesAtPosition(address('a.ts'), 7, 7, [UNUSED], {})).toEqual([]);
  // Where nothing is marked, nothing is checked either: the component asks at every step of the cursor.
  const check = vi.spyOn(reader._languageService, 'getSemanticDiagnostics');
  // No codes means that nothing is marked here. The spy lets calls through and only counts them
  // from now on, so the checks of the loop above do not matter.
  expect(await reader.getCodeFixesAtPosition(address('a.ts'), 7, 7, [], {})).toEqual([]);
  expect(check).not.toHaveBeenCalled();
});

test('what stands between tags is told from code', async () => {
  const text = [
    "const Save = 'a';",
    'export const page = (',
    '  <Modal title="b">',
    "    <b>Don't Save {Save + 1 + sum(2)}",
    '      So</b>',
    '  </Modal>',
    ');',
  ];
  const reader = await readerOf({ 'a.tsx': text.join('\n') }, {});
  const words: number[] = await reader.wordsInTags(address('a.tsx'), 0, 1000);
  const found: string[] = [];
  let [line, column] = [0, 0];
  for (let at = 0; at < words.length; at += 5) {
    // Five numbers make a word: lines down, columns along, length and kind; the fifth is not
    // needed here. Places are relative to the word before.
    const [down, along, length, kind] = words.slice(at, at + 4) as [number, number, number, number];
    // On the same line the column adds up, on a new one it counts from the beginning: after a word
    // at column 3, `0, 6` means column 9, while `1, 6` means column 6 of the next line.
    [line, column] = [line + down, down ? along : column + along];
    found.push(`${text[line]!.slice(column, column + length).trim()} ${kind}`);
  }
  const [TYPE, TAG, ATTRIBUTE, TEXT, CALL] = [11, 19, 22, 23, 26];
  // Brackets and other signs are filtered out. The apostrophe in `Don't` must not begin a string,
  // and the `Save` in that text is text, while the one in braces is a name. The first line has no
  // entry, as it stands outside the tags.
  expect(found.filter((word) => /^\w/.test(word))).toEqual([
    `Modal ${TYPE}`,
    `title ${ATTRIBUTE}`,
    `b ${TAG}`,
    `Don't Save ${TEXT}`,
    `Save ${TYPE}`,
    '1 4',
    `sum ${CALL}`,
    '2 4',
    `So ${TEXT}`,
    `b ${TAG + 1}`,
    `Modal ${TYPE}`,
  ]);
});

test('a parameter whose type only a package knows is not marked, a name that nobody uses is', async () => {
  // Nobody gives the reader `preact/hooks`, so `a` and `b` get no type from it. Only the hint
  // about `unused` may remain.
  const page =
    "import { useMemo } from 'preact/hooks';\nconst unused = 1;\nexport const sort = useMemo((a, b) => a - b);";
  const reader = await readerOf({ 'page.tsx': page }, {});
  const hints: { start: number }[] = await reader.getSuggestionDiagnostics(address('page.tsx'));
  expect(hints.map(({ start }) => page.slice(start).split(' ')[0])).toEqual(['unused']);
});

test('an export in one line is formatted in one step', async () => {
  const rows = Array.from({ length: 5_000 }, (_, id) => ({ id, name: 'Köln' }));
  const worker = workerFor('a.json', JSON.stringify(rows));
  // Without a range the whole text is formatted. One edit for all of it spares the page thousands
  // of small ones, and the new text ends with a line break that the old one did not have.
  const steps = await worker.format(address('a.json'), null, { tabSize: 2, insertSpaces: true });
  expect(steps).toHaveLength(1);
  expect(steps[0].newText).toBe(`${JSON.stringify(rows, null, 2)}\n`);
});
