/** A person with several chats: tabs, the history, and the next start after a crash. */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { final, stream } from '../dev/platform/answers.ts';
import { startPlatform } from '../dev/platform/platform.ts';
import { type App, aSecondLater, startApp } from './app.ts';

const tabs = ({ page }: App) => page.getByRole('tablist', { name: 'Chats' }).getByRole('tab').allInnerTexts();
const prompt = ({ page }: App) => page.getByLabel('Prompt', { exact: true });
const history = ({ page }: App) => page.getByRole('dialog', { name: 'Chat history' });
const articles = ({ page }: App) => page.getByRole('article').allInnerTexts();

async function open(app: App): Promise<void> {
  const folderPath = join(app.home.folder, 'shop');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await app.page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
}

/**
 * Comes back only when the turn is over: Send has to be there, and the last reply has to have its
 * Copy button.
 */
async function ask(app: App, text: string): Promise<void> {
  await prompt(app).fill(text);
  await prompt(app).press('Enter');
  await app.page.getByRole('button', { name: 'Send', exact: true }).waitFor();
  await app.page.getByRole('article').filter({ hasText: 'AGENT' }).last().getByText('Copy').waitFor();
}

test('chats side by side, found again in the history and after the program was killed', async () => {
  const platform = await startPlatform();
  const env = { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' };
  const app = await startApp({ env, files: { 'shop/a.txt': 'a' } });
  try {
    await open(app);
    await app.page.getByRole('button', { name: 'Toggle AI panel' }).click();
    await ask(app, 'Round the prices');
    // Pressed again, the new one is there already.
    for (const chord of ['Control+t', 'Control+Shift+l']) await app.page.keyboard.press(chord);
    await ask(app, 'Import the prices');
    // This draft belongs to the second chat. It must not show in the first, and is looked for
    // again after the tab is closed and after the kill.
    await prompt(app).fill('half a thought');
    // The second chat knows nothing of the first.
    const sent = platform.requests('sorvik/ai-chat-stream').map(({ body }) => body as { history: unknown[] });
    expect(sent.map((request) => request.history.length)).toEqual([0, 0]);

    const first = app.page.getByRole('tab', { name: 'Round the prices' });
    await first.dblclick();
    await app.page.getByLabel('Tab name').fill('Prices');
    await app.page.keyboard.press('Enter');
    await expect.poll(() => tabs(app)).toEqual(['Prices', 'Import the prices']);
    expect((await articles(app))[0]).toContain('Round the prices');
    expect(await prompt(app).inputValue()).toBe('');

    await app.page.getByRole('button', { name: 'Chat history' }).click();
    await app.page.keyboard.type('import');
    await expect.poll(() => history(app).getByRole('option').count()).toBe(1);
    // `Shift+F10` opens the menu of the entry that was found, and Enter takes its first item,
    // which pins the chat. The next Enter is for the entry itself and opens it.
    await app.page.keyboard.press('Shift+F10');
    await app.page.keyboard.press('Enter');
    await history(app).getByLabel('Pinned').waitFor();
    await app.page.keyboard.press('Enter');
    // The entry opens in a tab of its own, although its chat has one already, so the name stands
    // there twice.
    await expect.poll(() => tabs(app)).toEqual(['Prices', 'Import the prices', 'Import the prices']);
    await app.page.locator('#aiPromptInput:focus').waitFor();
    // The earlier question waits in the prompt, selected, so that typing replaces it instead of
    // adding to it.
    await app.page.keyboard.type('Now the taxes');
    expect(await prompt(app).inputValue(), 'in place of the earlier question').toBe('Now the taxes');
    await prompt(app).fill('Import the prices');
    await app.page.keyboard.press('Control+w');
    await expect.poll(() => tabs(app)).toEqual(['Prices', 'Import the prices']);
    await expect.poll(() => prompt(app).inputValue()).toBe('half a thought');
    await prompt(app).press('End');
    await app.page.keyboard.type(' more');
    // `SIGKILL` leaves the program no chance to save anything on its way out. What the next start
    // finds must have been written during this wait, the last letters of the draft included.
    await aSecondLater(app.page);
    app.host.process.kill('SIGKILL');
    const next = await startApp({ env, home: app.home });
    try {
      await open(next);
      await next.page.getByRole('button', { name: 'Toggle AI panel' }).click();
      await expect.poll(() => tabs(next)).toEqual(['Prices', 'Import the prices']);
      // The second chat was on show when the program was killed, and is on show again.
      expect((await articles(next))[0]).toContain('Import the prices');
      expect(await prompt(next).inputValue()).toBe('half a thought more');
      await ask(next, 'And then?');
      // The chat goes on where it was: the question from before the kill is sent along as history.
      // Inside this block `history` is the request's list, not the helper above.
      const { history } = platform.requests('sorvik/ai-chat-stream').at(-1)!.body as { history: object[] };
      expect(history[0]).toEqual({ role: 'user', text: 'Import the prices' });

      // What one has looked up shows with its chat, however much was said after it.
      await next.page.getByRole('tab', { name: 'Prices' }).first().click();
      // The reply is 35,000 characters long and pushes the first question far above the visible
      // part.
      platform.script('sorvik/ai-chat-stream', stream(final('Taxes. '.repeat(5000))));
      await ask(next, 'And the taxes?');
      await next.page.getByRole('tab', { name: 'Prices' }).first().click({ button: 'middle' });
      await expect.poll(() => tabs(next)).toEqual(['Import the prices']);
      await next.page.getByRole('button', { name: 'Chat history' }).click();
      await next.page.keyboard.type('round');
      await next.page.keyboard.press('Enter');
      const found = next.page.getByRole('article').filter({ hasText: 'Round the prices' }).first();
      // A question scrolled away above would have a negative `y`. While there is no box yet, the
      // value is undefined and the poll tries again.
      await expect.poll(async () => (await found.boundingBox())?.y).toBeGreaterThan(0);
    } finally {
      await next.close();
    }
  } finally {
    await app.close();
    await platform.close();
  }
});
