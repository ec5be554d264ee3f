/** How a reply is set, as the engine lays it out, and what a person copies from it. */
import { expect, it } from 'vitest';
import { type Column, openColumn } from './column.ts';
import { share } from './share.ts';

/**
 * One column serves all tests here, so each begins with a new chat instead of counting on what an
 * earlier one left.
 */
let opened: Column;
share(async () => {
  opened = await openColumn({ width: 420 });
  // Without these rights the page could not read the clipboard, and copy() looks at nothing else.
  await opened.page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  return opened.close;
});

/**
 * The number grows from one digit to two, a code block stands inside an item, and a pipe inside
 * code must not split its cell. The last test cuts the text at "[log:", so that has to stay behind
 * the table and the quote.
 */
const REPLY = `## What **changes**

Two things, *both* in [[file:src/a.ts]] and  \`b  c\`:
1. First, a point that is long enough to need a second line in a column of this width
   and goes on
   - nested, and also so long that it needs a second line in a narrow column
10. Tenth

   \`\`\`sh
   npm  test
   \`\`\`

| Name   | Size |
|:-------|---:|
| \`a|b\` [c](d) | **1** |
| one of the longer names, which needs more than one line | 20 |

> Quoted, see [the page](https://example.com/a_b)
> again

[log: looked at b]
**The end.**`;

/** Until its first frame is drawn, the engine only guesses the height of a bubble. */
const show = (reply: string) =>
  opened.page.evaluate(async (text) => {
    // linesOf takes the first match in the thread, so turns of an earlier test would be measured
    // in place of this one.
    column.activeChat.value = column.newChat();
    column.addTurn('go on', text);
    column.addTurn('and then?', 'Nothing.');
    for (const _ of ['before', 'after']) await new Promise(requestAnimationFrame);
  }, reply);

/** The lines that a text takes, wherever the chat shows it first. */
const linesOf = (text: string) =>
  opened.page.evaluate((text) => {
    // Each text node is searched by itself: a text that runs from plain into bold is not found,
    // even if it reads as one.
    const nodes = document.createTreeWalker(document.querySelector('#aiChatThread')!, NodeFilter.SHOW_TEXT);
    while (nodes.nextNode()) {
      const at = nodes.currentNode.textContent!.indexOf(text);
      if (at < 0) continue;
      const range = document.createRange();
      range.setStart(nodes.currentNode, at);
      range.setEnd(nodes.currentNode, at + text.length);
      // There is one rectangle for each line that the range covers, measured from the corner of
      // the viewport as the mouse functions expect it.
      return [...range.getClientRects()].map(({ x, y, right, bottom }) => ({ x, y, right, bottom }));
    }
    // This makes a bare call of boxOf a check as well: it fails unless the text is in the thread.
    throw new Error(`Nothing shows ${text}`);
  }, text);
const boxOf = async (text: string) => (await linesOf(text))[0]!;

/** Drags from before one text to behind another, and gives what is then copied. */
async function copied(from: string, to: string): Promise<string> {
  const { page } = opened;
  // Both places are measured before the drag and nothing scrolls in between, so both must be on
  // the screen at once.
  const [start, end] = [await boxOf(from), await boxOf(to)];
  // What is selected would be dragged away.
  await page.evaluate(() => getSelection()!.removeAllRanges());
  await page.mouse.move(start.x, (start.y + start.bottom) / 2);
  await page.mouse.down();
  await page.mouse.move(end.right, (end.y + end.bottom) / 2, { steps: 4 });
  await page.mouse.up();
  return copy();
}

/**
 * If the key copied nothing, this would give what the clipboard held before.
 */
async function copy(): Promise<string> {
  await opened.page.keyboard.press('Control+c');
  return opened.page.evaluate(() => navigator.clipboard.readText());
}

it('copies what is selected as it reads', async () => {
  // High enough for the whole reply, as the drag from "Two" to "20" or "test" cannot scroll to its
  // end.
  await opened.page.setViewportSize({ width: 420, height: 1400 });
  await show(REPLY);
  // Of src/a.ts only the last part shows, and a nested item is copied without its indent.
  expect(await copied('Two', 'Tenth')).toMatch(
    /^Two things, both in a\.ts and {1,2}b {1,2}c:\s+1\. First, a [\s\S]+\n- nested, and also [\s\S]+\n10\. Tenth$/,
  );
  // Cells are parted by tabs and rows by line breaks. The first row has a pipe inside code and
  // still gives two cells, "a|b [c](d)" and "1".
  expect(await copied('Name', '20')).toMatch(/^Name\tSize\na\|b \[c\]\(d\)\t1\none of the .+\t20\s*$/);
  expect(await copied('npm', 'test')).toBe('npm  test');
});

it('copies nothing that does not show: it could end up in a shell', async () => {
  // A shell runs a pasted line as soon as its line break arrives, so these breaks matter as much
  // as the words.
  const sly = '\ntouch started\n';
  await show(`Run \`npm ci[log: ${sly}] --silent\` first,[[todo]]${sly}[[/todo]] then wait.`);
  expect(await copied('npm ci', '--silent')).toBe('npm ci --silent');
  expect(await copied('Run ', 'wait.')).toBe('Run npm ci --silent first, then wait.');
  await opened.page.getByRole('button', { name: 'Copy', exact: true }).first().click();
  expect(await opened.page.evaluate(() => navigator.clipboard.readText())).not.toContain('touch');
  // In a file name the text must show instead: a label with only the last part, "npm", would hide
  // the rest.
  await show(`Run [[file:a${sly}/npm]] ci first.`);
  await boxOf('touch started');
  // Else it would begin far outside the column.
  await show(`\`\`\`sh\nnpm ci${' '.repeat(200)}; touch started\n\`\`\``);
  // The run of 200 blanks is put into words, which keeps the command behind it within the 420
  // pixels of the column.
  await boxOf('200 spaces');
  expect((await boxOf('; touch')).x).toBeLessThan(420);
});

it('lets lines hang under their text, further in for each level', async () => {
  await show(REPLY);
  const { x: margin } = await boxOf('Two things');
  const { x: text } = await boxOf('First');
  const step = text - margin;
  expect(step).toBeGreaterThan(15);
  const long = await linesOf(
    'First, a point that is long enough to need a second line in a column of this width',
  );
  // Two zeros demand exactly two lines, both starting where the text of the item starts, not under
  // its number.
  expect(long.map(({ x }) => x - text)).toEqual([0, 0]);
  expect((await boxOf('and goes on')).x).toBe(text);
  // "10." is wider than "1.", yet both texts start at the same place, since the numbers end at the
  // same edge, as checked below.
  expect((await boxOf('Tenth')).x).toBe(text);
  const nested = await linesOf('nested, and also so long that it needs a second line in a narrow column');
  expect(nested.map(({ x }) => x - text)).toEqual([step, step]);
  expect((await boxOf('10. ')).right).toBeCloseTo((await boxOf('1. ')).right, 0);
  expect((await boxOf('Quoted')).x).toBeGreaterThan(margin + 10);
});

it('aligns the columns of a table, which scrolls by itself', async () => {
  const { page } = opened;
  const wide = 'a text that takes more than a line of its column';
  // The header names eight columns, the line below it sets only two and the rows fill three: the
  // table has to cope with all of these.
  await show(
    `| Name | Size | ${'Notes | '.repeat(6)}\n|---|--:|\n| b | 7 | ${wide} |\n| longer | 1000 | d |`,
  );
  const [name, b, longer] = [await boxOf('Name'), await boxOf('b'), await boxOf('longer')];
  expect([b.x, longer.x]).toEqual([name.x, name.x]);
  const [size, one, thousand] = [await boxOf('Size'), await boxOf('7'), await boxOf('1000')];
  // "7" is narrower than "Size", so set to the right it begins further right, while "1000" ends
  // where the header ends.
  expect(one.x).toBeGreaterThan(size.x);
  expect(thousand.right).toBeCloseTo(size.right, 0);
  expect((await boxOf('Notes')).x).toBeCloseTo((await boxOf(wide)).x, 0);
  // How many pixels of its content an element cannot show at once. The table must have many of
  // them and the transcript none, or the whole chat would scroll sideways.
  const hidden = (selector: string) =>
    page.locator(selector).evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth);
  expect(await hidden('.reply-table')).toBeGreaterThan(100);
  expect(await hidden('.transcript')).toBe(0);
});

it('moves nothing that stands while more of it arrives', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    column.activeChat.value = column.newChat();
    column.begin('go on');
  });
  // Where each text stood when it was first measured; every later step is compared with that.
  const tops = new Map<string, number>();
  const reply = REPLY.slice(0, REPLY.indexOf('[log:'));
  // The bound lies one step past the end, so the last round has the whole text: with 100
  // characters the ends are 20, 37, 54, 71, 88 and 105, and slice stops at 100.
  for (let end = 20; end < reply.length + 17; end += 17) {
    await page.evaluate(
      async (text) => {
        // The turn gets all the text so far, not just the new piece.
        column.latestTurn.peek()!.raw.value = text;
        await new Promise((resolve) => setTimeout(resolve, 150));
      },
      reply.slice(0, end),
    );
    for (const text of ['Two things', 'First', 'nested', 'Tenth', 'npm', 'Name', 'one of the', 'Quoted']) {
      // Its own line may still turn out to be something else.
      if (!reply.slice(0, end).includes('\n', reply.indexOf(text))) continue;
      const { y } = await boxOf(text);
      const top = tops.get(text) ?? y;
      tops.set(text, top);
      expect(y, `${text}, after ${end} characters`).toBeCloseTo(top, 0);
    }
  }
  // All eight texts were measured at some point; otherwise one that was skipped in every round
  // would pass unnoticed.
  expect(tops.size).toBe(8);
  await page.evaluate((text) => {
    column.latestTurn.peek()!.raw.value = text;
    column.latestTurn.peek()!.isLive.value = false;
    // The same text in one go is the measure: what was drawn piece by piece must end up as the
    // same HTML.
    column.addTurn('the same at once', text);
  }, reply);
  const drawn = page.locator('.reply-blocks');
  await expect.poll(() => drawn.count()).toBe(2);
  const [piecewise, atOnce] = await drawn.evaluateAll((replies) => replies.map(({ innerHTML }) => innerHTML));
  expect(piecewise).toBe(atOnce);
});
