/** Running the file in the editor, as a person does it: a key, an answer, and the way back to the line that failed. */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { findProgram } from '../src/search-path.ts';
import { startApp } from './app.ts';
import { eventually } from './eventually.ts';

test('F5 runs what stands in the editor, takes an answer and leads to the line that failed', async () => {
  const app = await startApp({
    files: {
      'shop/main.cjs': '\n\nprocess.stdin.once("data", (name) => { throw new Error("no " + name); });',
      // It goes on once there is a file of this name.
      'shop/slow.cjs':
        'process.stdout.write("Wait "); const wait = setInterval(() => { if (require("fs").existsSync("go")) console.log("later", clearInterval(wait)); }, 50); setInterval(() => {}, 9000);',
      'shop/late.cjs':
        'setTimeout(() => process.stdout.write("Age? "), 1500); process.stdin.once("data", () => process.exit());',
      'shop/game.cjs':
        'process.stdout.write("\\x1b[?1049h\\x1b[?1hPlay"); process.stdin.setRawMode(true).once("data", (key) => process.exit(console.log("\\x1b[?1049l\\x1b[?1lYou pressed " + key)));',
      'shop/notes.txt': 'a note',
      'shop/sum.cjs':
        'process.stdout.write("Marks? "); require("readline").createInterface(process.stdin).on("line", (mark) => console.log(`<${mark}>`));',
      'shop/greet.cjs': 'process.stdin.once("data", (name) => process.exit(console.log("Hello " + name)));',
    },
  });
  const { page } = app;
  try {
    const shop = join(app.home.folder, 'shop');
    await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), shop);
    await page.getByText('main.cjs').first().click();
    const editor = page.locator('.monaco-editor').first();
    await editor.getByText('process').first().click();
    await page.keyboard.press('Control+Home');
    await page.keyboard.type('process.stdout.write("Your name? ");');
    await page.keyboard.press('F5');

    const output = page.locator('.output .xterm-rows');
    const shows = (text: string) =>
      expect.poll(async () => (await output.innerText()).replaceAll('\xa0', ' ')).toContain(text);
    const field = page.getByLabel('Input for the program');
    const hasKeyboard = (place: Locator) => () => place.evaluate((it) => it.matches(':focus-within'));
    await expect.poll(hasKeyboard(field)).toBe(true);
    expect(await page.getByRole('tree').isVisible()).toBe(true);
    await shows('Your name?');
    await page.keyboard.press('Escape');
    await expect.poll(hasKeyboard(editor)).toBe(true);
    const question = page.getByRole('dialog');
    void page.evaluate(() => window.desktopIDE.closeWindow());
    await expect.poll(() => question.innerText()).toContain('main.cjs is still running');
    await question.getByRole('button', { name: 'Cancel' }).click();
    // Whoever types on does so in the editor.
    await page.keyboard.type('//more');
    await expect.poll(() => editor.innerText()).toContain('//more');
    // The key that has started it leads to where it is answered.
    await page.keyboard.press('F5');
    await expect.poll(hasKeyboard(field)).toBe(true);
    await page.keyboard.type('Ada');
    await page.keyboard.press('Enter');
    await shows('[process exited: 1]');
    await expect.poll(hasKeyboard(editor)).toBe(true);
    // Who plays in its screen hits some more keys than it takes.
    await page.keyboard.press('F5');
    await expect.poll(hasKeyboard(field)).toBe(true);
    await output.getByText('Your name').first().click({ force: true });
    await page.keyboard.type('Ada\n');
    await shows('[process exited: 1]');
    await page.keyboard.type('wasd');
    expect(await editor.innerText()).not.toContain('wasd');
    // Who copies something there pastes it, and writes on, where they were.
    const exited = (await output.getByText('process exited').first().boundingBox())!;
    const copyWord = async () => {
      await page.mouse.dblclick(exited.x + 80, exited.y + 8);
      await page.keyboard.press('Control+c');
    };
    await copyWord();
    await page.keyboard.type('//after');
    await expect.poll(() => editor.innerText()).toContain('//after');
    await copyWord();
    await page.keyboard.press('Control+v');
    await expect.poll(() => editor.innerText()).toContain('//afterexited');
    // There it is for the agent, alone or with all around it.
    const prompt = page.getByLabel('Prompt', { exact: true });
    await copyWord();
    for (const chord of ['Control+l', 'Control+v']) await page.keyboard.press(chord);
    await expect.poll(() => prompt.inputValue()).toContain('exited');
    const copyAll = async () => {
      await page.mouse.click(exited.x + 300, exited.y + 8);
      for (const chord of ['Control+a', 'Control+c', 'Control+l', 'Control+v'])
        await page.keyboard.press(chord);
      return prompt.inputValue();
    };
    // The clipboard may still have what was copied before.
    await expect.poll(copyAll).toMatch(/Your name\?[\s\S]*process exited: 1/);

    await page.locator('.output .xterm-screen').hover();
    await page.mouse.wheel(0, -5_000);
    const named = output.getByText('main.cjs:3').first();
    // The screen may just be drawn anew.
    const box = await eventually(() => named.boundingBox(), 'the place on the screen');
    await page.mouse.move(box.x + 30, box.y + 8, { steps: 3 });
    await page.mouse.click(box.x + 30, box.y + 8);
    await expect.poll(() => page.locator('.line-numbers.active-line-number').first().innerText()).toBe('3');

    // A program gets no keys of who has typed on since it was started.
    await page.getByRole('button', { name: 'Explorer' }).click();
    await page.getByText('slow.cjs').first().dblclick();
    await editor.getByText('later').click();
    await page.keyboard.press('Control+End');
    await page.keyboard.press('F5');
    await shows('slow.cjs');
    await page.keyboard.type('//on');
    // So long a program is silent that seems to wait for an answer.
    await page.waitForTimeout(1500);
    const go = app.home.write('shop/go', '');
    await shows('later');
    expect(await hasKeyboard(editor)()).toBe(true);
    // What runs is no longer what stands there: it starts anew.
    rmSync(go);
    await page.keyboard.press('F5');
    await page.keyboard.type('!');
    await expect.poll(() => output.innerText()).not.toContain('later');
    await expect.poll(() => editor.innerText()).toContain('//on!');
    await page.getByRole('button', { name: 'Stop' }).first().click();
    await shows('stopped by user');

    // What only looked like a question gives the keyboard back.
    await editor.getByText('later').click();
    await page.keyboard.press('F5');
    await expect.poll(hasKeyboard(field)).toBe(true);
    app.home.write('shop/go', '');
    await shows('later');
    await expect.poll(hasKeyboard(editor)).toBe(true);
    await page.getByRole('button', { name: 'Stop' }).first().click();

    // Who presses the key once more while nothing has come yet waits for the program, too.
    await page.getByRole('button', { name: 'Explorer' }).click();
    await page.getByText('late.cjs').first().dblclick();
    await editor.getByText('Age').first().click();
    await page.keyboard.press('F5');
    await shows('late.cjs');
    await page.keyboard.press('F5');
    await expect.poll(hasKeyboard(field)).toBe(true);
    // As in a terminal the arrows lead to what one has said before, and back to what one had begun.
    await page.keyboard.type('1');
    for (const key of ['ArrowUp', 'ArrowDown']) await page.keyboard.press(key);
    await page.keyboard.type('2\n');
    await shows('[process exited: 0]');

    // An answer that comes before the question is not lost in the text.
    await editor.getByText('Age').first().click();
    const before = await editor.innerText();
    await page.keyboard.press('F5');
    await page.keyboard.type('13\n');
    await expect.poll(() => editor.innerText()).toContain('13');
    await page.getByRole('button', { name: 'It was the answer' }).click();
    await shows('[process exited: 0]');
    await expect.poll(() => editor.innerText()).toBe(before);

    // Who has many programs to try has their answers ready: each line is one.
    await page.getByRole('button', { name: 'Explorer' }).click();
    await page.getByText('sum.cjs').first().dblclick();
    await editor.getByText('Marks').first().click();
    await page.keyboard.press('F5');
    await expect.poll(hasKeyboard(field)).toBe(true);
    await field.evaluate((element) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', '1.3\r\n2\n7');
      element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    });
    await shows('<2>');
    await page.keyboard.press('Enter');
    for (const answer of ['<1.3>', '<7>']) await shows(answer);
    await page.getByRole('button', { name: 'Stop' }).first().click();

    // What draws all of the screen reads each key there, and what comes after its end is for nobody.
    await page.getByRole('button', { name: 'Explorer' }).click();
    await page.getByText('game.cjs').first().dblclick();
    await editor.getByText('Play').first().click();
    await page.keyboard.press('F5');
    const game = page.locator('.output .xterm');
    await expect.poll(hasKeyboard(game)).toBe(true);
    await editor.getByText('Play').first().click();
    await page.keyboard.press('F5');
    await expect.poll(hasKeyboard(game)).toBe(true);
    // It ends by the same key as any other, and begins anew.
    await page.keyboard.press('Shift+F5');
    await shows('[run stopped by user]');
    await page.keyboard.press('F5');
    await shows('Play');
    await page.keyboard.type('w');
    await shows('You pressed w');
    await page.keyboard.type('asd');
    expect(await editor.innerText()).not.toContain('asd');

    // A button has no use for what one types after it: that is for the program, and at its end for nobody.
    await page.getByRole('button', { name: 'Explorer' }).click();
    await page.getByText('greet.cjs').first().dblclick();
    await editor.getByText('Hello').first().click();
    await page.getByRole('button', { name: 'Run file' }).dblclick();
    await expect.poll(hasKeyboard(field)).toBe(true);
    await page.keyboard.type('Bob B\n');
    await shows('Hello Bob B');
    await page.keyboard.type('more', { delay: 1_100 });
    expect(await editor.innerText()).not.toContain('more');
    await editor.getByText('Hello').first().click();
    for (const name of ['Eve', 'Kim']) {
      await page.getByRole('menuitem', { name: 'Run', exact: true }).click();
      await page.getByRole('menuitem', { name: 'Run Current File' }).click();
      await expect.poll(async () => (await hasKeyboard(field)()) && field.isEditable()).toBe(true);
      await page.keyboard.type(`${name}\n`);
      await shows(`Hello ${name}`);
    }
    // Who has only watched it writes on, also beside one that runs on and asks for nothing.
    for (const [name, text] of [
      ['brief.cjs', 'console.log("That was all");\n'],
      ['server.cjs', 'console.log("That runs on"); setInterval(() => {}, 9000);\n'],
    ] as const) {
      app.home.write(`shop/${name}`, text);
      await page.getByRole('button', { name: 'Explorer' }).click();
      await page.getByText(name).first().dblclick();
      await editor.getByText('That').first().click();
      await page.getByRole('button', { name: 'Run file' }).click();
      await expect.poll(hasKeyboard(field)).toBe(true);
      await expect.poll(hasKeyboard(editor), { timeout: 15_000 }).toBe(true);
    }
    await page.getByRole('button', { name: 'Stop' }).first().click();

    // Where no program begins, one writes on.
    await page.getByRole('button', { name: 'Explorer' }).click();
    await page.getByText('notes.txt').first().dblclick();
    await editor.getByText('a note').first().click();
    await page.getByRole('button', { name: 'Run file' }).click();
    await page.getByText('is not known as a program').waitFor();
    await expect.poll(hasKeyboard(editor)).toBe(true);
  } finally {
    await app.close();
  }
});

test('what one types after F5 neither runs nor is saved, however long the first run takes to begin', async () => {
  const app = await startApp({ files: { 'shop/main.cjs': '' } });
  const { page } = app;
  try {
    const shop = join(app.home.folder, 'shop');
    await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), shop);
    await page.getByRole('treeitem', { name: 'main.cjs' }).dblclick();
    let begin = () => {};
    const isDue = new Promise<void>((resolve) => {
      begin = resolve;
    });
    await page.route(/\/run-(?!section)[^/]*\.js/, async (route) => {
      await isDue;
      await route.continue();
    });
    await page.locator('#editorArea .view-lines').click();
    await page.keyboard.type('console.log("whole")');
    await page.keyboard.press('F5');
    await page.keyboard.type('; half(');
    begin();
    await page.getByText('process exited: 0').first().waitFor();
    expect(readFileSync(join(shop, 'main.cjs'), 'utf8')).toBe('console.log("whole")');
  } finally {
    await app.close();
  }
});

test.skipIf(!findProgram('python3', process.env))('a program asks while it is debugged', async () => {
  const app = await startApp({
    files: { 'shop/main.py': 'name = input("Your name: ")\nprint("Hello", name)\n' },
  });
  const { page } = app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  try {
    const shop = join(app.home.folder, 'shop');
    await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), shop);
    await page.getByRole('treeitem', { name: 'main.py' }).dblclick();
    await button('Debug').click();
    await button('Start').click();
    await page.getByText('Paused').first().waitFor();
    await button('Cont').click();
    await page.locator('.output-input:focus').waitFor();
    await page.keyboard.type('Ada\n');
    await page.getByText('Hello Ada').first().waitFor();
    await page.keyboard.type('more', { delay: 1_100 });
    expect(await page.locator('.monaco-editor').first().innerText()).not.toContain('more');
  } finally {
    await app.close();
  }
});

test.skipIf(process.platform !== 'linux' || !findProgram('python3', process.env))(
  'the answer to a question that does not look like one goes to the program',
  async () => {
    const text = 'print("Tell me your name")\nname = input()\nprint("Hello", name)\nprint("Bye", input())\n';
    const app = await startApp({ files: { 'shop/main.py': text } });
    const { page } = app;
    try {
      const shop = join(app.home.folder, 'shop');
      await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), shop);
      await page.getByRole('treeitem', { name: 'main.py' }).dblclick();
      await page.locator('.monaco-editor').first().click();
      await page.keyboard.press('F5');
      await page.locator('.output-input:focus').waitFor();
      await page.keyboard.type('Ada\n');
      await page.getByText('Hello Ada').first().waitFor();
      await page.keyboard.type('Bob\n');
      await page.getByText('Bye Bob').first().waitFor();
      expect(readFileSync(join(shop, 'main.py'), 'utf8')).toBe(text);
    } finally {
      await app.close();
    }
  },
);

test.skipIf(!findProgram('python3', process.env))('a step into another file leads there', async () => {
  const app = await startApp({
    files: {
      'shop/main.py': 'from price import total\ntotal(1)\n',
      'shop/price.py': 'def total(count):\n    return count\n',
    },
  });
  const { page } = app;
  const status = page.locator('.status-bar');
  try {
    const shop = join(app.home.folder, 'shop');
    await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), shop);
    await page.getByRole('treeitem', { name: 'main.py' }).dblclick();
    const editor = page.locator('#editorArea');
    await editor.getByText('total(').click();
    await page.keyboard.press('F9');
    await page.keyboard.press('F5');
    // Not on the first line: there is a breakpoint.
    await page.locator('.debug-paused-number').waitFor();
    await page.getByText('Stack & variables').waitFor();
    expect(await page.locator('.debug-paused-number').innerText()).toBe('2');
    // Its variables show by themselves, once: who goes back to the files stays there.
    await page.getByRole('button', { name: 'Explorer', exact: true }).click();
    await page.keyboard.press('F11');
    await expect.poll(() => page.locator('.editor-tab[aria-selected="true"]').innerText()).toContain('price');
    expect(await page.getByRole('tree').isVisible()).toBe(true);
    await expect.poll(() => status.innerText()).toContain('Paused at breakpoint');
    await page.keyboard.press('Shift+F5');
    await expect.poll(() => status.innerText()).toContain('Debug session stopped');
  } finally {
    await app.close();
  }
});
