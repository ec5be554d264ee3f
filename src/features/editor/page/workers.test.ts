/** What the editor marks in a text: the component's own services, asked as it asks them. */
import { expect, test, vi } from 'vitest';

// Static imports are evaluated before any statement of the module, so the worker modules are
// loaded with `import()`, once `self` exists.
vi.stubGlobal('self', {});
/**
 * With the path in a variable TypeScript takes the result as `any`, so the worker classes need no
 * type declarations here.
 */
const load = (path: string) => import(path);
const [{ CSSWorker }, { JSONWorker }] = await Promise.all([
  load('monaco-editor/languages/features/css/cssWorker.js'),
  load('monaco-editor/languages/features/json/jsonWorker.js'),
]);
await import('./css.worker.ts');
await import('./json.worker.ts');

interface Problem {
  readonly message: string;
  readonly range: { readonly start: { readonly line: number; readonly character: number } };
}

const address = (name: string) => `file:///shop/${name}`;

function workerFor(name: string, text: string) {
  const context = {
    // The address must come out the same here and in the call to the worker, which finds its text
    // by it.
    getMirrorModels: () => [{ uri: { toString: () => address(name) }, version: 1, getValue: () => text }],
  };
  // The last extension decides: "package-lock.json" gives "json", and whatever else comes, such as
  // "scss" or "less", goes to the CSS worker.
  const languageId = name.split('.').at(-1);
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

// A missing semicolon is marked on the last character of the value, even with a comment or an
// empty line behind it: in "  color: red" the "d" is column 12.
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
  ['package.json', '{\n  "$schema": "https://example.org/schema",\n  "a": 1,\n}', ['3:9 Trailing comma']],
  ['package.json', '{\n  "a": 1\n  "b": 2\n}', ['3:3 Expected comma']],
  ['tsconfig.json', '{\n  // why\n  "a": 1,\n}', []],
])('%s: %j', async (name, text, problems) => {
  expect(await check(name, text)).toEqual(problems);
});

test('of the outline of a lock file only so much reaches the page as it takes in without a stop', async () => {
  // In full this would be 12,002 symbols: the two top keys, 4,000 packages and two keys in each.
  // The limit of 5,000 is filled level by level, so all packages stay and 998 places are left for
  // what is inside them.
  const packages = Object.fromEntries(
    Array.from({ length: 4_000 }, (_, at) => [at, { version: '1', of: {} }]),
  );
  const worker = workerFor('package-lock.json', JSON.stringify({ name: 'shop', packages }));
  const outline = await worker.findDocumentSymbols(address('package-lock.json'));
  expect(outline[1].children).toHaveLength(4_000);
  expect(JSON.stringify(outline).match(/"selectionRange"/g)).toHaveLength(5_000);
});
