/** How soon a key shows in the prompt after a folder was opened, with many long chats and with none. */
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { App } from '../test/app.ts';
import { atMost, openApp } from './limit.ts';

/**
 * Types into the prompt while a folder opens and takes the longest wait of a key for its frame,
 * for a folder with ten saved chats of 200 turns and for one with none. The setup stores the chats
 * through the page's own bridge, opens that folder and shows the AI panel. After that the rounds
 * switch between both folders, whose names are also the keys under which the times are kept.
 */
const CHATS = 10;
const TURNS = 200;
const REPLY = `${'A line of the **answer**, about as long as they are, with `code` in it.\n\n'.repeat(8)}\`\`\`ts\nconst a = 1;\n\`\`\``;

let app: App;
beforeAll(async () => {
  app = await openApp({ files: { 'long/a.txt': '', 'none/a.txt': '' } });
  await app.page.locator('.workbench').waitFor();
  await app.page.evaluate(
    async ({ folderPath, chats, turns, reply }) => {
      const turn = `<article data-kind="user"><p>What next?</p></article><article data-kind="agent"><p>${reply}</p></article>`;
      const changed = Array.from({ length: chats }, (_, chat) => ({
        id: `c${chat}`,
        title: { text: `Chat ${chat}`, isGiven: false },
        transcript: { before: null, savedAt: 1, keep: 0, rest: turn.repeat(turns) },
      }));
      const data = { active: 'c1', changed, closed: [] };
      await window.desktopIDE.writeWorkspaceChatTabs({ folderPath, data });
      await window.desktopIDE.openWorkspace({ folderPath });
    },
    { folderPath: join(app.home.folder, 'long'), chats: CHATS, turns: TURNS, reply: REPLY },
  );
  await app.page.getByRole('button', { name: 'Toggle AI panel' }).click();
});
afterAll(() => app?.close());

test('opens a folder with ten chats of 200 turns', async () => {
  const times = { long: [] as number[], none: [] as number[] };
  for (let round = 0; round < 15; round++) {
    // The setup ends in `long`, so with `none` first every opening is a real change of folder.
    for (const name of ['none', 'long'] as const) times[name].push(await firstKey(name));
  }
  // The numbers are sorted as numbers and in place; of 15 the eighth is taken.
  const middle = (all: number[]) => all.sort((a, b) => a - b)[Math.floor(all.length / 2)]!;
  process.stdout.write(
    `${Math.round(middle(times.long))} ms, without chats ${Math.round(middle(times.none))} ms\n`,
  );
  atMost(
    'the slowest key after opening a folder with long chats',
    middle(times.long) / middle(times.none),
    1.2,
  );
});

/** In ms: the longest that a key has to wait for its frame while the folder opens. */
async function firstKey(name: string): Promise<number> {
  const folderPath = join(app.home.folder, name);
  const longest = await app.page.evaluate(async (folderPath) => {
    const box = document.querySelector<HTMLTextAreaElement>('#aiPromptInput')!;
    const frame = () => new Promise(requestAnimationFrame);
    await frame();
    // Not awaited: the keys have to fall into the time in which the folder opens.
    void window.desktopIDE.openWorkspace({ folderPath });
    const start = performance.now();
    let longest = 0;
    // A key pressed just before the 700 ms are over is still followed to its frame.
    while (performance.now() - start < 700) {
      const pressed = performance.now();
      box.focus();
      // Goes through the browser's editing and so raises an `input` event, which setting `value`
      // from a script would not.
      document.execCommand('insertText', false, 'x');
      await frame();
      longest = Math.max(longest, performance.now() - pressed);
    }
    // Empties the prompt, so the next round does not start with the letters of this one.
    box.select();
    document.execCommand('delete');
    return longest;
  }, folderPath);
  await app.page.waitForTimeout(600);
  return longest;
}
