/*
 * Drives the prompt of the AI panel with real keys, clicks and synthetic paste and drop events,
 * and reads back what the prompt, the status bar and the editor show. The tests share one app and
 * one page, which the callback given to share starts and whose returned function closes them.
 * Before each test only the text of the prompt is emptied, so the chosen mode, open chats, files
 * and attached images carry over, and a test that changes these has to leave the page fit for the
 * next. Most results are polled, because the page updates after the key press has already
 * returned.
 */
import type { Page } from 'playwright-core';
import { beforeEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

let app: App;
let page: Page;

// The order counts: evaluate needs desktopIDE on the window, and the panel is toggled only once
// the folder src is on screen, which shows that the workspace is open.
share(async () => {
  app = await startApp({ files: { 'shop/src/prices.ts': '', 'shop/src/cart.ts': '' } });
  page = app.page;
  await page.waitForFunction(() => 'desktopIDE' in window);
  await page.evaluate(
    (folderPath) => window.desktopIDE.openWorkspace({ folderPath }),
    `${app.home.folder}/shop`,
  );
  await page.getByText('src', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Toggle AI panel' }).click();
  return () => app.close();
});
// Empties the text alone. Attached images stay, which is why the tests that add some end with
// removeAll.
beforeEach(() => prompt().fill(''));

const prompt = () => page.getByRole('textbox', { name: 'Prompt' });
const status = () => page.locator('.status-bar');
const modeButton = () => page.getByRole('button', { name: 'Composer mode' });

test('a mention is picked with the keys of its menu, and undone as one step', async () => {
  const mentions = page.getByRole('listbox', { name: 'Mentions' });
  await prompt().pressSequentially('Fix @ca');
  await mentions.getByRole('option', { name: 'cart.ts', selected: true }).waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(() => prompt().inputValue()).toBe('Fix @src/cart.ts ');
  await page.keyboard.press('Control+z');
  await expect.poll(() => prompt().inputValue()).toBe('Fix @ca');

  await prompt().fill('');
  await prompt().pressSequentially('@');
  // Nothing has been moved in the fresh menu yet, so going up from its start has to come round to
  // the last option.
  await page.keyboard.press('ArrowUp');
  const last = mentions.getByRole('option').last();
  await expect.poll(() => last.getAttribute('aria-selected')).toBe('true');
  await page.keyboard.press('Escape');
  await mentions.waitFor({ state: 'detached' });
  await expect.poll(() => prompt().inputValue()).toBe('@');

  // Escape closed the menu but left the "@". One more letter opens it again, and Home then closes
  // it because the caret no longer stands in the mention.
  await prompt().pressSequentially('s');
  await mentions.waitFor();
  await page.keyboard.press('Home');
  await mentions.waitFor({ state: 'detached' });
});

test('a password in a prompt is told before it is sent, and hidden with a click that can be undone', async () => {
  // The first line holds an address with an "@" but no password. Only "hunter22" may change, so
  // the user name, host and the line above must come through as they were.
  const log = 'ann@example.org says:\npostgres://ann:hunter22@db/shop does not answer';
  await prompt().fill(log);
  await page.getByRole('button', { name: 'Hide it from the agent' }).click();
  await expect.poll(() => prompt().inputValue()).toBe(log.replace('hunter22', '[REDACTED]'));
  await page.getByText('This holds a password').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+z');
  await expect.poll(() => prompt().inputValue()).toBe(log);
});

test('undo leads to no other field', async () => {
  const search = page.getByLabel('Search in project');
  await page.keyboard.press('Control+Shift+f');
  await search.pressSequentially('price');
  await prompt().click();
  await page.keyboard.type('a prompt');
  // Three undos may be more than the prompt has steps. The browser keeps one undo history for the
  // whole page, so a surplus one could otherwise take "price" out of the search field. That
  // "another" then stands alone shows that "a prompt" was undone and the focus stayed.
  for (let step = 0; step < 3; step++) await page.keyboard.press('Control+z');
  await page.keyboard.type('another');
  expect([await search.inputValue(), await prompt().inputValue()]).toEqual(['price', 'another']);

  await page.keyboard.press('Control+p');
  await page.keyboard.type('cart');
  await page.keyboard.press('Enter');
  await page.locator('.monaco-editor.focused').waitFor();
  await page.keyboard.press('Control+f');
  const find = page.getByRole('textbox', { name: 'Find', exact: true });
  await find.pressSequentially('cart');
  // The same with the find field of the editor: six undos empty it and go no further, so "total"
  // lands there and the prompt keeps "another".
  for (let step = 0; step < 6; step++) await page.keyboard.press('Control+z');
  await page.keyboard.type('total');
  expect([await find.inputValue(), await prompt().inputValue()]).toEqual(['total', 'another']);
  // To what replaces the words the same chord leads only once there are some.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await page.keyboard.press('Control+h');
  await page.keyboard.type('cart');
  await page.keyboard.press('Control+h');
  await page.keyboard.type('basket');
  const replace = page.getByRole('textbox', { name: 'Replace', exact: true });
  expect([await find.inputValue(), await replace.inputValue()]).toEqual(['cart', 'basket']);
  // Closes the find field and goes back from the search to the file list, since later tests look
  // for the file tree.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+Shift+e');
});

test('undo leads to no words of another chat', async () => {
  await prompt().pressSequentially('for the first chat');
  await page.keyboard.press('Control+T');
  await expect.poll(() => prompt().inputValue()).toBe('');
  await page.keyboard.type('second');
  // These undo "second" and may go beyond it. The prompt must end up empty, not with the words
  // typed before the chat was changed.
  for (let step = 0; step < 3; step++) await page.keyboard.press('Control+z');
  expect(await prompt().inputValue()).toBe('');
  await page.getByRole('button', { name: 'More', exact: true }).click();
  await page.getByRole('button', { name: 'Find likely bugs' }).click();
  await expect.poll(() => prompt().inputValue()).toMatch(/^Review .* list likely bugs/);
  await expect.poll(() => page.getByRole('button', { name: 'Find likely bugs' }).count()).toBe(0);
});

test('the mode is chosen by keyboard, by Alt and a click, and by Alt and the wheel, for this window alone', async () => {
  await prompt().focus();
  await page.keyboard.press('Control+i');
  await page.getByRole('option', { name: 'Agent' }).waitFor();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await expect.poll(() => modeButton().textContent()).toBe('Ask');
  // After a choice the focus has to be back in the prompt, so that one can type on.
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('aiPromptInput');

  // With Alt a click moves on to another mode, here from Ask to Agent, without opening the list,
  // which is checked two lines below.
  await modeButton().click({ modifiers: ['Alt'] });
  await expect.poll(() => status().textContent()).toContain('Composer mode: agent');
  await expect.poll(() => page.getByRole('listbox', { name: 'Composer mode' }).isVisible()).toBe(false);
  await modeButton().hover();
  // The wheel call takes no modifiers, so Alt is held down around it. It acts where the mouse is,
  // hence the hover before, and a negative number turns the wheel up.
  await page.keyboard.down('Alt');
  await page.mouse.wheel(0, -100);
  await page.keyboard.up('Alt');
  await expect.poll(() => status().textContent()).toContain('Composer mode: ask');

  // The wait is set up before the window opens, or the event could pass unseen. The new window
  // begins with Agent while this one stays at Ask, so the mode is not shared between them.
  const opening = page.waitForEvent('popup');
  await page.evaluate(() => void window.open(location.href));
  const other = await opening;
  await expect.poll(() => other.getByRole('button', { name: 'Composer mode' }).textContent()).toBe('Agent');
  await expect.poll(() => modeButton().textContent()).toBe('Ask');
  await other.close();
});

test('its chords lead there from the editor too, but for one that deletes a line there', async () => {
  await page.keyboard.press('Control+p');
  await page.keyboard.type('cart');
  await page.keyboard.press('Enter');
  const text = page.locator('#editorArea .view-lines');
  await page.keyboard.type('let total = 0;');
  await expect.poll(() => text.textContent()).toContain('total');
  // There it deletes a line, as in other editors.
  await page.keyboard.press('Enter');
  await page.keyboard.type('more();');
  // In the editor this removes the line with "more();" and must leave the prompt empty. From the
  // file list, further down, the same chord writes an order for cart.ts into the prompt.
  await page.keyboard.press('Control+Shift+K');
  await expect.poll(() => text.textContent()).not.toContain('more');
  expect(await prompt().inputValue()).toBe('');
  await page.keyboard.press('Control+Shift+E');
  await page.locator('#fileList:focus').waitFor();
  await page.keyboard.press('Control+Shift+K');
  await expect.poll(() => prompt().inputValue()).toContain('feature for cart.ts');
  // Who has no use for it goes back, and finds no order in the next prompt that they have not written.
  await page.locator('#editorArea').click();
  await expect.poll(() => prompt().inputValue()).toBe('');

  // In other editors this selects a word wherever it stands, and the prompt would take its place.
  await page.locator('#editorArea').click();
  await page.keyboard.press('Control+Shift+L');
  // Typed straight after the chord, these letters show where the focus went: "why" has to be in
  // the prompt, and "total" still in the editor.
  await page.keyboard.type('why');
  await expect.poll(() => prompt().inputValue()).toBe('why');
  expect(await text.textContent()).toContain('total');

  await page.locator('#editorArea').click();
  await page.keyboard.press('Control+i');
  await page.getByRole('option', { name: 'Agent' }).waitFor();
  // Closes the list of modes, so that it does not lie open over the page for the next test.
  await page.keyboard.press('Escape');
});

/** Pastes and drops pictures at the same moment; `side` in px, filled with noise that hardly compresses. */
async function pasteAndDrop(sides: readonly number[], type = 'image/png') {
  // A DataTransfer cannot be copied out of the page, so only a handle comes back, which the second
  // call hands in again for both events.
  const transfer = await page.evaluateHandle(
    async ([sides, type]) => {
      const transfer = new DataTransfer();
      for (const [at, side] of sides.entries()) {
        const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side });
        const context = canvas.getContext('2d')!;
        const pixels = context.createImageData(side, side);
        // Every fourth byte is the opacity, kept at 255. The other three are random, so a picture
        // takes about 3 bytes for each pixel: a side of 600 gives about 1.08 million bytes.
        for (let i = 0; i < pixels.data.length; i++) pixels.data[i] = i % 4 === 3 ? 255 : Math.random() * 256;
        context.putImageData(pixels, 0, 0);
        // Called without a type, toBlob gives PNG data whatever `type` says. That type is only put
        // on the file as its label.
        const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done));
        // Files of screens and cameras are larger than what is sent of them.
        const rest = new Uint8Array(3_000_000);
        transfer.items.add(new File([blob!, rest], `${at}.png`, { type }));
      }
      return transfer;
    },
    [sides, type] as const,
  );
  // Both events go out in one call with nothing awaited between them. The drop is therefore
  // handled before any asynchronous reading of the pasted files can end, and a limit that counts
  // only finished images would let too many in.
  await page.evaluate((dataTransfer) => {
    const box = document.querySelector('#aiPromptInput')!;
    const options = { bubbles: true, cancelable: true };
    box.dispatchEvent(new ClipboardEvent('paste', { ...options, clipboardData: dataTransfer }));
    box.dispatchEvent(new DragEvent('drop', { ...options, dataTransfer }));
  }, transfer);
}
const thumbs = () => page.getByRole('button', { name: /^Preview / });
/**
 * Counts anew after each click, as the list gets shorter, and does nothing when there are no
 * images.
 */
const removeAll = async () => {
  while (await thumbs().count()) await page.getByRole('button', { name: 'Remove image' }).first().click();
};

test('images that are pasted and dropped at once keep to four, and lead to the prompt', async () => {
  // The focus is moved away from the prompt first, so that finding it there afterwards proves that
  // the images brought it.
  await page.getByRole('tree').focus();
  // Four are pasted and the same four dropped: eight are offered and four stay. Their names come
  // from their place in the list, so the first one is "0.png".
  await pasteAndDrop([20, 20, 20, 20]);
  await page.locator('#aiPromptInput:focus').waitFor();
  await expect.poll(() => status().textContent()).toContain('3 images added to context');
  await expect.poll(() => thumbs().count()).toBe(4);
  await thumbs().first().click();
  await page.getByRole('dialog', { name: '0.png' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await removeAll();
});

test('images that are pasted and dropped at once keep to 2 MiB together', async () => {
  // One image of about 1.08 million bytes fits into 2 MiB, which are 2,097,152 bytes, but two come
  // to about 2.16 million. Just one stays, although each file is over 4 MB with its padding, so
  // what counts is the picture that is sent.
  await pasteAndDrop([600]);
  await expect.poll(() => status().textContent()).toContain('Attached images exceed 2 MB total');
  await expect.poll(() => thumbs().count()).toBe(1);
  await removeAll();
});

// The first row is refused for its type alone, since 20 px would fit. The second has an allowed
// type but about 3 million bytes of noise, which is too much even for a single image.
test.each([
  ['image/svg+xml', [20], 'Only PNG, JPEG, GIF, and WebP images are supported'],
  ['image/png', [1000], 'Image is too large (max 2 MB)'],
])('an image that cannot be sent is refused: %s of %j px', async (type, sides, why) => {
  await pasteAndDrop(sides, type);
  await expect.poll(() => status().textContent()).toContain(why);
  await expect.poll(() => thumbs().count()).toBe(0);
});

test('cells of a sheet come as text and not as their picture; what is far too long is refused', async () => {
  // dispatchEvent returns false when a listener has called preventDefault, so true here means that
  // the page dealt with the paste itself, and false that it left the text to the field. Both the
  // text and a picture are on the clipboard, as when cells are copied from a sheet.
  const isTaken = (text: string) =>
    page.evaluate((text) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', text);
      clipboardData.items.add(new File(['cells'], 'cells.png', { type: 'image/png' }));
      const event = new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData });
      return !document.querySelector('#aiPromptInput')!.dispatchEvent(event);
    }, text);
  // The field itself takes it.
  expect(await isTaken('early\t1430\nlate\t1130')).toBe(false);
  // 11 characters 40,000 times over make 440,000. The page takes this paste in order to refuse it,
  // and must not fall back to the picture that came along.
  expect(await isTaken('early\t1430\n'.repeat(40_000))).toBe(true);
  await expect.poll(() => status().textContent()).toContain('Too long to paste here');
  expect(await thumbs().count()).toBe(0);
});

// The text typed after the chord has to follow the line break in the same prompt, so the chord
// neither sent the first line nor moved the focus.
test('Alt+Enter begins a new line, as in a cell', async () => {
  await prompt().pressSequentially('two things');
  await page.keyboard.press('Alt+Enter');
  await page.keyboard.type('1. the chart');
  await expect.poll(() => prompt().inputValue()).toBe('two things\n1. the chart');
});
