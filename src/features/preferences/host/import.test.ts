/*
 * Writes settings texts to a real file in a temporary folder and reads them back through
 * `readEditorSettings`. The tests share one path, so each call of `read` replaces the text before
 * it. Both the mapped fields and the refusals are checked.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readEditorSettings } from './import.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'import-'));
  mkdirSync(join(folder, 'VSCodium', 'User'), { recursive: true });
});
afterAll(() => rmSync(folder, { recursive: true }));

function read(text: string) {
  const path = join(folder, 'VSCodium', 'User', 'settings.json');
  writeFileSync(path, text);
  return readEditorSettings(path);
}

test('comments and trailing commas are no obstacle, and patterns are no comments', async () => {
  const text = `\uFEFF{
    // looks
    "files.exclude": { "**/*.pyc": true }, /* why not */
    "editor.tabSize": 4, // four
    "editor.fontSize": 30,
    "search.exclude": { "**/dist": true },
    "editor.wordWrap": "bounded",
    "workbench.colorTheme": "Default Light+",
  }`;
  expect(await read(text)).toEqual({
    fileLabel: 'settings.json (VSCodium)',
    editorPartial: { tabSize: 4, fontSize: 30, wordWrap: 'on', theme: 'vs' },
  });
});

// "null" is valid JSON but holds no settings. In the last row the tab size is text and not a
// number, so nothing is left to transfer.
test.each([
  ['{ "editor.tabSize": ', 'Could not parse this file'],
  ['null', 'Could not parse this file'],
  ['{ "files.eol": "x", "editor.tabSize": "4" }', 'No transferable fields found'],
])('%s: %s', async (text, problem) => {
  await expect(read(text)).rejects.toThrow(problem);
});
