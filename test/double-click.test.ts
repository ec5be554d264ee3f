/** A person who double-clicks everything gets what one click gives. */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

/**
 * Double-clicks its way through one running app and checks that the second click neither undoes
 * nor repeats the first, nor hits what has moved under the pointer. The callback given to share
 * starts that app and hands back what closes it. The tests work on the same page in the order
 * written, so they begin with the tabs and panels left by those before: the third counts on a tab
 * that the first has opened. The helpers read the app when they are called, so they can stand
 * above its assignment.
 */
let app: App;
const button = (name: string) => app.page.getByRole('button', { name, exact: true });
const row = (name: string) => app.page.getByRole('treeitem', { name, exact: true });
const tabs = () => app.page.locator('.editor-bar').getByRole('tab').allTextContents();

share(async () => {
  app = await startApp({
    files: {
      'w/Übung 3/a.txt': '',
      'w/Lösung final.py': 'a = 1\nb = 2\n',
      'w/b.txt': 'words',
      'w/c.txt': '',
      'w/d.html': '<header one></header>\n<footer two></footer>\n',
    },
  });
  const folderPath = join(app.home.folder, 'w');
  // The function runs in the page and cannot see the variables of the test, so the path goes in as
  // an argument.
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await button('Toggle AI panel').click();
  return () => app.close();
});

test('what a double click opens stays open', async () => {
  const { page } = app;
  await button('Settings').dblclick();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await button('New Folder').dblclick();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.type('Übung 4');
  await page.keyboard.press('Enter');
  await row('Übung 4').waitFor();
  await row('Übung 3').dblclick();
  await row('a.txt').waitFor();
  await row('Lösung final.py').dblclick();
  await page.getByRole('menuitem', { name: 'File', exact: true }).dblclick();
  await page.getByRole('menu').waitFor();
  await page.keyboard.press('Escape');
  await button('Suggestions and updates').dblclick();
  await page.getByRole('menu').waitFor();
  await page.keyboard.press('Escape');
  await button('Split editor').dblclick();
  // Finding this button is the check: had the second click undone the split, there would be no
  // single editor to go back to.
  await button('Single editor').click();
  // This click turns the panel off, so that the double click has to turn it on. Counted as two, it
  // would be off again and the prompt would not come.
  await button('Toggle AI panel').click();
  await button('Toggle AI panel').dblclick();
  await page.getByLabel('Prompt', { exact: true }).waitFor();
  // The file has three lines, so '2' fits one number only. The press lands 6 pixels left of it,
  // where a second toggle would take the breakpoint away again.
  const number = (await page.locator('.line-numbers', { hasText: '2' }).boundingBox())!;
  await page.mouse.dblclick(number.x - 6, number.y + 6);
  await page.getByText('Breakpoint set on line 2').waitFor();
});

test('what a double click does is done once', async () => {
  const { page } = app;
  const chats = page.getByRole('tablist', { name: 'Chats' }).getByRole('tab');
  const count = await chats.count();
  await page.getByLabel('Prompt', { exact: true }).fill('begun');
  await button('New chat').dblclick();
  await expect.poll(() => chats.count()).toBe(count + 1);

  await page.keyboard.press('Control+Shift+`');
  await button('Kill terminal').waitFor();
  await button('Split terminal').dblclick();
  const terminals = page.locator('.bottom-panel .xterm');
  await expect.poll(() => terminals.count()).toBe(2);
  // Two terminals less one leaves 1; if the second click counted too, none would be left.
  await button('Kill terminal').dblclick();
  await expect.poll(() => terminals.count()).toBe(1);

  await button('Settings').click();
  const choice = page.getByRole('switch', { name: /^Sync layouts/ });
  // The switch starts on: this pair turns it off, and the pair on its text turns it on again. If
  // both clicks counted, it would still be on here.
  await choice.dblclick();
  expect(await choice.isChecked()).toBe(false);
  await page.getByText('Sync layouts across windows').dblclick();
  expect(await choice.isChecked()).toBe(true);
  await page.keyboard.press('Escape');
});

test('what has come under the pointer since the first click does not get the second', async () => {
  const { page } = app;
  await row('b.txt').dblclick();
  await row('c.txt').dblclick();
  await row('Lösung final.py').dblclick();
  await page.getByRole('tab', { name: 'b.txt' }).getByRole('button').dblclick();
  // Three tabs were open. The neighbour slides under the pointer when b.txt goes, and a second
  // click there would close it as well.
  await expect.poll(async () => (await tabs()).length).toBe(2);
  await page.locator('.editor-tab[aria-selected="true"]', { hasText: 'Lösung final.py' }).waitFor();
  // The last tab goes, and the free place in its stead opens nothing.
  await page.getByRole('tab', { name: 'c.txt' }).getByRole('button').dblclick();
  // The join puts a comma between tabs, so a pattern that allows none admits a single tab.
  await expect.poll(async () => (await tabs()).join()).toMatch(/^[^,]*Lösung final.py$/);

  await page.keyboard.press('Control+p');
  await page.keyboard.type('b.txt');
  await page.getByRole('option', { name: 'b.txt' }).first().dblclick();
  await page.getByRole('tab', { name: 'b.txt' }).waitFor();
  await page.locator('#editorArea .native-edit-context:focus').waitFor({ state: 'attached' });
  // This lands before 'words' only if the second click has neither moved the cursor nor selected
  // the word in the text behind the list.
  await page.keyboard.type('more');
  const text = () => page.locator('#editorArea .view-lines').innerText();
  await expect.poll(text).toBe('morewords');

  // Behind the menu stands the text: no word of it is selected then.
  const choose = async (name: string) => {
    await page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
    await page
      .getByRole('menuitem', { name: new RegExp(`^${name}`) })
      .first()
      .dblclick();
  };
  await choose('Undo');
  await expect.poll(text).toBe('words');
  await choose('Redo');
  await expect.poll(text).toBe('morewords');
  const prompt = page.getByLabel('Prompt', { exact: true });
  await prompt.click();
  await page.keyboard.type('hello');
  await choose('Undo');
  await expect.poll(() => prompt.inputValue()).not.toBe('hello');
  // The menu's Undo goes to the field that had the focus, so the editor's text stays as it was.
  expect(await text()).toBe('morewords');
});

test('a double click in a text selects the word that it hits, also while the marks of its brackets come', async () => {
  const { page } = app;
  await row('d.html').dblclick();
  const words = page.locator('#editorArea .view-line').getByText(/^(header|footer)$/);
  await words.first().waitFor();
  // Four tag names fit the pattern, two of each, so eight rounds visit each place twice: round 5
  // takes word 1, the closing header.
  for (let times = 0; times < 8; times++) {
    // The component may just draw the line anew.
    let box: { x: number; y: number } | null = null;
    await expect.poll(async () => (box = await words.nth(times % 4).boundingBox())).not.toBeNull();
    const { x, y } = box!;
    await page.evaluate(
      async ([clientX, clientY]) => {
        // Both presses are made inside the page, so no round trip to the test comes between them.
        // The target is looked up for each event, because the line may be drawn anew in the
        // meantime.
        const press = (detail: number) => {
          const options = { clientX, clientY, detail, buttons: 1, bubbles: true, cancelable: true };
          for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup'])
            document.elementFromPoint(clientX, clientY)!.dispatchEvent(new PointerEvent(type, options));
        };
        press(1);
        // Then the component marks them, and draws that with the next picture.
        await new Promise((done) => setTimeout(done, 50));
        press(2);
        await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
      },
      [x + 12, y + 5] as const,
    );
    await page.locator('#editorArea .selected-text').waitFor();
  }
});

test('what one writes after a press on what describes a word goes into the text that it covers; a double click marks a word there', async () => {
  const { page, home } = app;
  home.write('w/long.html', `${'<p>words</p>\n'.repeat(12)}<img src="a.jpg">`);
  await row('long.html').click();
  const attribute = page.locator('#editorArea .view-line').getByText('src', { exact: true });
  const description = page.locator('.monaco-hover').getByText('The image URL');
  await attribute.hover();
  await description.dblclick();
  expect(await page.evaluate(() => String(getSelection()))).not.toBe('');
  await description.click();
  await page.keyboard.type('typed');
  await description.waitFor({ state: 'hidden' });
  const lines = () => page.locator('#editorArea .view-lines').innerText();
  // 'typed' has to come before 'src=', so it stands in a line above the image, where the
  // description was.
  await expect.poll(lines).toMatch(/typed\s[\s\S]*src=/);
});
