/** What helps while one types: problems that are marked and listed, completions, ghost text. */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

let app: App;
afterEach(() => app?.close());

const open = async (name: string) => {
  await app.page.getByRole('treeitem', { name, exact: true }).click();
  await app.page.locator('[role="tab"][aria-selected="true"]').getByText(name, { exact: true }).waitFor();
};

async function start(files: Record<string, string>, options: Parameters<typeof startApp>[0] = {}) {
  const inShop = Object.entries(files).map(([name, text]) => [`shop/${name}`, text]);
  app = await startApp({ ...options, files: { ...options.files, ...Object.fromEntries(inShop) } });
  app.page.setDefaultTimeout(10_000);
  const folderPath = join(app.home.folder, 'shop');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
}

/** Finds what a line of the file lacks, as the language's own program does. */
const PHP = `#!/bin/sh
grep -q 'b = ;' "$2" || exit 0
echo "PHP Parse error:  syntax error, unexpected token ';' in $2 on line 3" >&2
exit 255
`;

test('a broken line is marked in every language, a click leads there, and mended it is gone', async () => {
  const broken: Record<string, [string, string]> = {
    'a.js': ['const a = 1;\n\nconst b = ;\n', 'const b = 2;'],
    'a.json': ['{\n  "a": [\n    1 2\n  ]\n}\n', '1, 2'],
    'a.css': ['a {\n  top: 0;\n  left 0;\n}\n', 'left: 0;'],
    'a.html': ['<main>\n  <p>one</p>\n  <b>two</i>\n</main>\n', '<b>two</b>'],
    'a.py': ['a = 1\n\nb = (\n', 'b = ()'],
    'a.php': ['<?php\n$a = 1;\n$b = ;\n', '$b = 2;'],
  };
  const names = Object.keys(broken);
  const texts = Object.fromEntries(names.map((name) => [name, broken[name]![0]]));
  await start(texts, { files: { '.local/bin/php': PHP } });
  chmodSync(join(app.home.folder, '.local/bin/php'), 0o755);
  const { page } = app;
  const { keyboard } = page;
  await keyboard.press('Control+j');
  await page.getByRole('tab', { name: 'Problems' }).click();
  const places = () => page.locator('.problem code').allTextContents();
  const row = (name: string) => page.locator('.problem').filter({ hasText: `${name}:3` });

  for (const name of names) {
    await open(name);
    await expect.poll(places, { timeout: 20_000 }).toContain(`${name}:3`);
  }
  expect(await places()).toHaveLength(names.length);
  expect(await page.getByRole('tab', { name: 'Problems, 6' }).count()).toBe(1);

  // the last one on both sides, then another one beside it
  await keyboard.press('Control+\\');
  const beside = page.locator('#editorAreaSecondary .squiggly-error').first();
  await beside.waitFor();
  await open('a.css');
  await beside.waitFor();

  for (const name of names) {
    await row(name).click();
    await page.locator('[role="tab"][aria-selected="true"]').getByText(name, { exact: true }).waitFor();
    await page.locator('#editorArea .squiggly-error').first().waitFor();
    await keyboard.press('Home');
    await keyboard.press('Shift+End');
    await keyboard.insertText(broken[name]![1]);
    await keyboard.press('Control+s');
    await row(name).waitFor({ state: 'detached' });
  }
  expect(await page.locator('.squiggly-error').count()).toBe(0);
});
