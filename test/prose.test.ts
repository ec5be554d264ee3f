/** Pages of text: lines as long as their paragraphs, signs that no program has, and links from one page to the next. */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

/**
 * One paragraph is a single line of 660 characters, so it must wrap. Its no-break blanks and curly
 * apostrophe are ordinary French, yet an editor may mark them as suspicious.
 */
const PARAGRAPH = 'Le bateau part à 8\u00a0h\u202f; la grue travaille jusqu’à midi. '.repeat(12);

/**
 * One app serves all the tests, and they build on each other: the marks are typed into the page
 * that the first test leaves open, and the preview later looks for the "Bon retour" written there.
 */
let app: App;
beforeAll(async () => {
  app = await startApp({
    files: {
      'docs/quai.md': `---\ntitle: Quai\n---\n\n${`${PARAGRAPH}\n\n`.repeat(12)}Voir [20 %](20%.md) et [la grue](grue%26co.md).\n\nBon vent`,
      'docs/grue&co.md': 'Dix tonnes\n',
      'docs/registre.md': `| No | Nom |\n|---|---|\n${'| 7 | Luc |\n'.repeat(4_500)}| 8 | ![Anne](http://localhost:9/anne.png) |\n\nFin du registre`,
      'docs/pdf.txt': 'Le tra\u0308ger (1)\nLe träger (1)',
      'docs/mots.csv': 'quai;quay',
      'docs/メモ.md': '移動度を向上',
    },
  });
  const folderPath = join(app.home.folder, 'docs');
  await app.page.evaluate((path) => window.desktopIDE.openWorkspace({ folderPath: path }), folderPath);
});
afterAll(() => app.close());

const text = () => app.page.locator('#editorArea .view-lines');
const press = async (...chords: string[]) => {
  for (const chord of chords) await app.page.keyboard.press(chord);
};
/**
 * Waits for the selected tab and then for the focused editor. Keys pressed sooner could still go
 * to the tree.
 */
const open = async (name: string) => {
  await app.page.getByRole('treeitem', { name }).dblclick();
  await app.page.locator('[role="tab"][aria-selected="true"]').getByText(name).waitFor();
  await app.page.locator('.monaco-editor.focused').waitFor();
};

test('a page shows again where it was left, also after a file whose lines do not wrap', async () => {
  await open('quai.md');
  await press('Control+End');
  await text().getByText('Bon vent').waitFor();
  await open('mots.csv');
  await text().getByText('quai;quay').waitFor();
  await open('quai.md');
  await text().getByText('Voir').waitFor();
  // The word stands only in the last line, and the editor draws just the lines near the view, so
  // finding it shows that the page is still scrolled to its end.
  expect(await text().innerText()).toContain('vent');
  expect(await app.page.locator('.unicode-highlight').count(), 'French blanks are no secret signs').toBe(0);
});

test('marks that are typed over words stand around them', async () => {
  // Selects "vent", the last word. Each asterisk then goes around the selection, which stays on
  // the word: *vent*, then **vent**.
  await press('Control+End', 'Control+Shift+ArrowLeft');
  await app.page.keyboard.type('**');
  await expect.poll(() => text().innerText()).toMatch(/Bon.\*\*vent\*\*$/);
  // Who writes a phrase anew ends it as they have begun it.
  await app.page.keyboard.type('retour**', { delay: 20 });
  await expect.poll(() => text().innerText()).toMatch(/Bon.\*\*retour\*\*$/);
});

test('Ctrl and a click lead from a link to its page, and Alt with the arrow back', async () => {
  // The link is written with %26, while the file has & in its name, so the title at the end also
  // shows that the path was decoded.
  const link = text().getByText('grue%26co.md');
  // The component looks for links once the text has come to rest.
  const follow = async () => {
    // Its page may come a moment after the click that has led there.
    if (await link.isVisible()) {
      await app.page.keyboard.down('Control');
      // A click may fail when the page changes under it. The failure is swallowed so that Control
      // is released in any case and the poll can try again.
      await link.click({ timeout: 1_000 }).catch(() => {});
      await app.page.keyboard.up('Control');
    }
    return app.page.title();
  };
  await expect.poll(follow).toMatch(/^grue&co\.md/);
  await app.page.locator('.monaco-editor.focused').waitFor();
  await press('Alt+ArrowLeft');
  await text().getByText('Voir').waitFor();
});

test('who reads comes back to the page from which a link has led', async () => {
  const { page } = app;
  // Matches the preview only while it has the focus itself, so each wait below also proves that
  // the keyboard has moved along with the page.
  const preview = page.getByLabel('Markdown preview').and(page.locator(':focus'));
  await press('Control+Shift+M');
  await preview.getByRole('link', { name: 'la grue' }).click();
  await preview.getByText('Dix tonnes').waitFor();
  await press('Alt+ArrowLeft');
  await preview.getByText('Bon retour').waitFor();
  await press('Alt+ArrowRight');
  await preview.getByText('Dix tonnes').waitFor();

  // Selecting all must take the text of the preview alone, not that of the workbench around it.
  await press('Control+a');
  expect(await page.evaluate(() => String(getSelection()).trim())).toBe('Dix tonnes');
  await page.keyboard.type('x');
  await page.getByText('This is the preview. To write, choose "Markdown" (Ctrl+Shift+M)').waitFor();
});

test('a search in a page finds accents that stand as signs of their own, and replaces them', async () => {
  // The file has the word once with a combining mark and once with a single sign, so "of 2" needs
  // both spellings to match. The capital T and the brackets must not get in the way either.
  await open('pdf.txt');
  await press('Control+h');
  await app.page.keyboard.type('Träger (1)');
  await app.page.locator('.find-widget.visible', { hasText: /\d of 2/ }).waitFor();
  await press('Tab');
  await app.page.keyboard.type('quai');
  await press('Control+Alt+Enter', 'Escape');
  await expect.poll(() => text().innerText()).toMatch(/^Le.quai\s+Le.quai$/);
  await press('Control+z');
});

test('of a long table so many rows show at a time, and at once what stands below it', async () => {
  await open('registre.md');
  await press('Control+Shift+M');
  const preview = app.page.getByLabel('Markdown preview');
  await preview.getByText('Fin du registre').waitFor();
  // The table has 4,500 equal rows and one with a picture, 4,501 in all. The first 2,000 leave
  // 2,501, the next 2,000 leave 501, and the last click shows these.
  const rows = () => preview.locator('tbody tr').count();
  expect(await rows()).toBe(2_000);
  await preview.getByRole('button', { name: 'Show more rows (2,501 left)' }).click();
  await expect.poll(rows).toBe(4_000);
  await preview.getByRole('button', { name: 'Show more rows (501 left)' }).click();
  await expect.poll(rows).toBe(4_501);
  // The only one left asks whether its server may hear of it.
  expect(await preview.getByRole('button').allInnerTexts()).toEqual(['Anne']);
});

test('a word is one also without blanks, and the keys with which one composes it act on nothing else', async () => {
  const { page } = app;
  await open('メモ.md');
  // Only 向上 may go. If blanks alone parted words, the whole line would vanish.
  await press('Control+End', 'Control+Backspace');
  await expect.poll(() => text().innerText()).toBe('移動度を');

  const engine = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    engine.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  await press('Control+k');
  const field = page.getByRole('textbox', { name: 'Inline edit' });
  await field.waitFor();
  // Both keys arrive in the midst of a composition. Were they taken for the field's own, Enter
  // would send the edit or Escape would close it, and the text could not stand there twice.
  for (const key of ['Enter', 'Escape']) {
    await compose('訳して');
    await engine.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      windowsVirtualKeyCode: 229,
      key,
      code: key,
    });
    await engine.send('Input.insertText', { text: '訳して' });
  }
  await expect.poll(() => field.inputValue()).toBe('訳して訳して');
  // With no composition under way, the same key does close the field.
  await press('Escape');
  await field.waitFor({ state: 'detached' });
});
