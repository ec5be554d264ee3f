/** The transcript as a person meets it: what stands in it, what can be clicked, where it scrolls. */
import { beforeEach, expect, it } from 'vitest';
import { type Column, openColumn } from './column.ts';
import { share } from './share.ts';

let opened: Column;
share(async () => {
  opened = await openColumn();
  return opened.close;
});

// The page stays the same for all tests, and only the chat on show is replaced by an empty one.
// Other state, such as an adopted folder, is not reset here.
beforeEach(() =>
  opened.page.evaluate(() => {
    column.activeChat.value = column.newChat();
  }),
);

/** What stands in the bubbles, a line for each piece. */
const texts = async () =>
  (await opened.page.getByRole('article').allInnerTexts()).map((text) => text.replace(/\n+/g, '\n'));
const article = (name: string) => opened.page.getByRole('article').filter({ hasText: name });
const settled = () => opened.page.waitForTimeout(400);

it('tells in its own place why a turn failed, until it is tried again', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    const turn = column.begin('fix the parser');
    turn.failure.value = 'The network is gone.';
    turn.isLive.value = false;
    column.addTurn('hello', 'Local.');
  });
  const local = ['YOU\nhello', 'AGENT\nLocal.\nCopy'];
  const facts = 'No file changes · no commands run';
  await expect
    .poll(texts)
    .toEqual(['YOU\nfix the parser', `AGENT\nThe network is gone.\n${facts}`, ...local]);
  await page.evaluate(() => {
    // Bubble 0 is the question and bubble 1 the agent's reply, which alone has a `turn`.
    const bubble = column.activeChat.peek().bubbles.peek()[1]!;
    if (bubble.kind !== 'agent') return;
    // The same turn is started again, so the new answer takes the place of the failure, above the
    // later "hello", and no second bubble appears.
    column.startAgain(bubble.turn);
    bubble.turn.raw.value = 'Done.';
    bubble.turn.isLive.value = false;
  });
  await expect.poll(texts).toEqual(['YOU\nfix the parser', `AGENT\nDone.\n${facts}\nCopy`, ...local]);
});

it('tells what the agent does in lines, and shows neither output nor markup in them', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    const turn = column.begin('fix the parser');
    // Each call returns a new log, which is handed on to the next, and only the finished one is
    // put on the turn. The asterisks of the command have to stay, while those in the reply below
    // turn into bold text.
    const log = column.appendShellOutput(column.beginShellRow([], 'make **all**'), 'secret output');
    turn.log.value = column.finishShellRow(log, { ok: false, exit_code: 2 });
    turn.raw.value = 'Make **all** failed.\n<img src=x onerror=alert(1)>';
  });
  await expect
    .poll(async () => (await texts())[1])
    .toBe('AGENT\nmake **all** failed — exit 2\nMake all failed.\n<img src=x onerror=alert(1)>');
});

it('goes on with a turn whose chat is not on show', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    const { activeChat, begin, newChat, promptText } = column;
    const [first, second] = [activeChat.peek(), newChat()];
    promptText.value = 'half a thought';
    const turn = begin('fix the parser');
    activeChat.value = second;
    // The turn holds its own signals, so it can be written to while another chat is on show. The
    // prompt, in contrast, changes with the chat.
    turn.raw.value = 'Fixed meanwhile.';
    turn.isLive.value = false;
    // An error thrown in the page rejects `evaluate` and so fails the test.
    if (promptText.peek()) throw new Error('The new chat has a prompt.');
    activeChat.value = first;
  });
  const answer = 'AGENT\nFixed meanwhile.\nNo file changes · no commands run\nRegenerateCopy';
  await expect.poll(texts).toEqual(['YOU\nfix the parser', answer]);
  expect(await page.getByLabel('Prompt', { exact: true }).inputValue()).toBe('half a thought');
});

it('follows the end of a growing reply only while the person is there', async () => {
  const { page } = opened;
  // The pixels between the visible part and the end of the transcript: 0 means that the end is on
  // show.
  const left = () =>
    page.evaluate(() => {
      const { scrollHeight, scrollTop, clientHeight } = document.querySelector('.transcript')!;
      return Math.round(scrollHeight - scrollTop - clientHeight);
    });
  // Replaces the whole reply with `lines` paragraphs and returns once they are all drawn, so that
  // a distance measured afterwards counts them.
  const write = async (lines: number) => {
    await page.evaluate((count) => {
      column.latestTurn.peek()!.raw.value = 'A line.\n\n'.repeat(count);
    }, lines);
    await expect.poll(() => page.getByText('A line.').count()).toBe(lines);
  };
  // `void` keeps the turn in the page; otherwise `evaluate` would try to send it out as its
  // result.
  await page.evaluate(() => void column.begin('fix the parser'));
  await write(100);
  await expect.poll(left).toBe(0);
  await page.mouse.move(200, 400);
  await page.mouse.wheel(0, -500);
  await expect.poll(left).toBeGreaterThan(400);
  // The scrolling has to come to rest first, or `before` would be a number from the middle of it.
  await settled();
  const before = await left();
  await write(200);
  // The 100 new lines all add to the distance, because the view has not moved with them.
  expect(await left()).toBeGreaterThan(before + 1000);
  await page.getByRole('button', { name: 'To the end' }).click();
  await expect.poll(left).toBe(0);
  await write(250);
  await expect.poll(left).toBe(0);
  await page.mouse.move(200, 400);
  await page.mouse.wheel(0, -500);
  await expect.poll(left).toBeGreaterThan(400);
  // A new question leads to the end even for someone who has scrolled up.
  await page.evaluate(() => void column.addTurn('more', ''));
  await expect.poll(left).toBe(0);
});

it('stands still for who is about to press a button or marks words, and goes on to the end then', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    column.addTurn('first', 'One.\n\n'.repeat(40));
    column.begin('second');
  });
  const copy = article('One.').getByRole('button', { name: 'Copy' });
  const height = () => copy.evaluate((button) => button.getBoundingClientRect().y);
  // Waits until the transcript has grown, for 100 lines to at least 2500 pixels, and one frame
  // more, so that a jump to the end would have happened before the height is read.
  const grow = (lines: number) =>
    page.evaluate(async (lines) => {
      column.latestTurn.peek()!.raw.value = 'A line.\n\n'.repeat(lines);
      while (document.querySelector('.transcript')!.scrollHeight < lines * 25)
        await new Promise(requestAnimationFrame);
      await new Promise(requestAnimationFrame);
    }, lines);
  await settled();
  const { x, y } = (await article('One.').getByText('One.').last().boundingBox())!;
  // Dragging over 19 pixels marks some words. The view holds still while the button is down and,
  // after its release, as long as they stay marked.
  await page.mouse.move(x + 1, y + 5);
  await page.mouse.down();
  await page.mouse.move(x + 20, y + 5);
  const before = await height();
  await grow(10);
  expect(await height()).toBe(before);
  await page.mouse.up();
  // Longer than anybody aims.
  await page.waitForTimeout(1600);
  expect(await height()).toBe(before);
  // A plain click takes the marking away, and the view moves on to the end, which carries the Copy
  // button upwards.
  await page.mouse.click(x + 100, y + 5);
  await expect.poll(height).toBeLessThan(before);

  await copy.hover();
  const there = await height();
  await grow(100);
  expect(await height()).toBe(there);
  // The pointer still rests on the button, but that holds the view only for a while; then the
  // button leaves the screen at the top.
  await expect.poll(height).toBeLessThan(0);
});

it('copies the reply that the button stands on, without its keys', async () => {
  const { page } = opened;
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate(() => {
    const turn = column.begin('fix the parser');
    turn.raw.value = 'Set KUV_KEY_abcd1234 **now**.';
    turn.isLive.value = false;
    column.addTurn('next', 'Later.');
  });
  await article('Set').hover();
  await article('Set').getByRole('button', { name: 'Copy' }).click();
  await article('Set').getByRole('button', { name: 'Copied' }).waitFor();
  // The text is copied as it was written, with its asterisks. Of `abcd1234` four letters stay and
  // eight stars follow, so the stars don't tell how long the rest was.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('Set KUV_KEY_abcd******** **now**.');
});

it('shows where a file lies while Alt is held', async () => {
  const { page } = opened;
  await page.evaluate(async () => {
    // The path ends in a slash here, and `/home/shop/b.ts` must still come out as `b.ts`. That
    // file lies directly in the folder, so Alt adds nothing to its name.
    await column.adoptFolder('/home/shop/');
    column.addTurn('where', 'In [[file:src/a.ts]] and [[file:/home/shop/b.ts]].');
  });
  const text = () => article('In ').getByRole('paragraph').innerText();
  await expect.poll(text).toBe('In a.ts and b.ts.');
  await page.keyboard.down('Alt');
  await expect.poll(text).toBe('In src/a.ts and b.ts.');
  await page.keyboard.up('Alt');
  await expect.poll(text).toBe('In a.ts and b.ts.');
});

it('keeps on its turn what the agent wants to change', async () => {
  const { page } = opened;
  await page.evaluate(async () => {
    await column.adoptFolder('/home/shop');
    const { proposals, review, isLive } = column.begin('fix the parser');
    isLive.value = false;
    // `a.py` is there twice but counts as one file: the card names 2 changes, and the row adds up
    // 1 and 1 to `+2`.
    const files = ['a.py', 'lib/b.py', 'a.py'].map((path) => ({
      path: `/home/shop/${path}`,
      name: path.replace('lib/', ''),
      plus: 1,
      minus: 0,
      note: path === 'a.py' ? 'not named in your prompt' : '',
    }));
    // Stands in for a real review: it empties the proposals, by which the test sees that the
    // button has called it.
    review.value = async () => {
      proposals.value = [];
    };
    proposals.value = [{ state: 'open', files, actions: [{ type: 'create_file', path: 'a.py' }] }];
    // With a newer turn below, the card still has to stand on the one it came from.
    column.begin('and the next');
  });
  const card = page.getByRole('region', { name: '2 proposed file changes' });
  expect(await card.getByRole('listitem').allInnerTexts()).toEqual([
    expect.stringMatching(/a\.py\s+not named in your prompt\s+\+2/),
    expect.stringMatching(/b\.py\s+lib\s+\+1/),
  ]);
  await card.getByRole('button', { name: 'Dismiss' }).click();
  const dismissed = page.getByRole('region', { name: '2 dismissed file changes' });
  await dismissed.getByRole('button', { name: 'Review' }).click();
  await expect.poll(() => dismissed.count()).toBe(0);
});

it('keeps a transcript as text and makes it anew', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    // The pictures come in both shapes, as base64 with a type and as a data URL. The quotes in the
    // name have to survive being written into an attribute.
    const picture = { mime_type: 'image/png', data_base64: 'iVBORw0KGgo'.repeat(8), name: 'shot "1"' };
    const images = [picture, { dataUrl: 'data:image/png;base64,AA' }];
    column.addTurn('a <b>\n  c', 'See `x<y`:\n```js\n  1\n```\n</p></article><script>alert(1)</script>', {
      images,
    });
    const { raw, isLive } = column.begin('fix it');
    raw.value = 'Fixed.';
    isLive.value = false;
    const { bubbles } = column.activeChat.peek();
    bubbles.value = [...bubbles.peek(), column.stepBubble('No & no')];
  });
  await expect.poll(async () => (await texts()).join()).toMatch(/Fixed\..*No & no/s);
  const before = await texts();
  // The bubbles are written and read again inside the page, and only the markup and a count come
  // out. The new chat replaces the old one on show, so equal texts afterwards come from what was
  // read.
  const [kept, stranger] = await page.evaluate(() => {
    const markup = column.activeChat.peek().bubbles.peek().map(column.writeBubble).join('');
    column.activeChat.value = column.newChat(column.readTranscript(markup));
    // Markup that is not a transcript yields no bubbles at all, rather than one with foreign
    // content.
    return [markup, column.readTranscript('<div onclick="x">old</div>').length];
  });
  expect(kept).not.toContain('<script>');
  expect(stranger).toBe(0);
  await expect.poll(texts).toEqual(before);
  expect(
    await page.getByRole('group', { name: '1 attached image' }).getByRole('img').getAttribute('alt'),
  ).toBe('shot "1"');
});
