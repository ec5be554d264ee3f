/** The transcript as a person meets it: what stands in it, what can be clicked, where it scrolls. */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { type Column, openColumn } from './column.ts';

let opened: Column;
beforeAll(async () => {
  opened = await openColumn();
});
afterAll(() => opened?.close());

beforeEach(async () => {
  await opened.page.evaluate(() => {
    const { running, clearChanges, showTranscript, statusLog } = column;
    running.value = false;
    clearChanges();
    statusLog.value = [];
    showTranscript([]);
  });
});

/** What stands in the bubbles, a line for each piece. */
const texts = async () =>
  (await opened.page.getByRole('article').allInnerTexts()).map((text) => text.replace(/\n+/g, '\n'));
const article = (name: string) => opened.page.getByRole('article').filter({ hasText: name });
const settled = () => opened.page.waitForTimeout(400);

it('keeps a blank reply from taking away what stands there, and goes on below a notice', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    column.startReply({ ...column.NO_TURN, prompt: 'fix the parser' });
    column.showReply('First.');
    column.showReply('  ');
    column.addNotice('It failed.', { userText: 'again' });
    column.showReply('Second.');
  });
  await expect
    .poll(texts)
    .toEqual([
      'YOU\nfix the parser',
      'AGENT\nFirst.\nCopy',
      'YOU\nagain',
      'NOTICE\nIt failed.',
      'AGENT\nSecond.\nCopy',
    ]);
});

it('tells what the agent does in lines, and shows neither output nor markup in them', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    column.running.value = true;
    column.startReply({ ...column.NO_TURN, prompt: 'fix the parser' });
    const log = column.appendShellOutput(column.beginShellRow([], 'make **all**'), 'secret output');
    column.statusLog.value = column.finishShellRow(log, { ok: false, exit_code: 2 });
    column.showReply('Make **all** failed.\n<img src=x onerror=alert(1)>');
  });
  await settled();
  expect((await texts())[1]).toBe(
    'AGENT\nmake **all** failed — exit 2\nMake all failed.\n<img src=x onerror=alert(1)>',
  );
});

it('brings a reply that is still on its way to its own bubble', async () => {
  await opened.page.evaluate(() => {
    column.running.value = true;
    column.startReply({ ...column.NO_TURN, prompt: 'fix the parser' });
    column.showReply('On its way.');
    column.addTurn({ userText: 'hello', replyText: 'Local.' });
    column.running.value = false;
  });
  const shown = ['YOU\nfix the parser', 'AGENT\nOn its way.\nCopy', 'YOU\nhello', 'AGENT\nLocal.\nCopy'];
  await expect.poll(texts).toEqual(shown);
});

it('follows the end of a growing reply only while the person is there', async () => {
  const { page } = opened;
  const left = () =>
    page.evaluate(() => {
      const { scrollHeight, scrollTop, clientHeight } = document.querySelector('.transcript')!;
      return Math.round(scrollHeight - scrollTop - clientHeight);
    });
  const write = async (lines: number) => {
    await page.evaluate((count) => column.showReply('A line.\n\n'.repeat(count)), lines);
    await settled();
  };
  await page.evaluate(() => {
    column.running.value = true;
    column.startReply({ ...column.NO_TURN, prompt: 'fix the parser' });
  });
  await write(100);
  expect(await left()).toBe(0);
  await page.mouse.move(200, 400);
  await page.mouse.wheel(0, -500);
  await settled();
  const before = await left();
  expect(before).toBeGreaterThan(400);
  await write(200);
  expect(await left()).toBeGreaterThan(before + 1000);
  await page.evaluate(() => column.addTurn({ userText: 'more' }));
  await expect.poll(left).toBe(0);
});

it('copies the reply that the button stands on, without its secrets', async () => {
  const { page } = opened;
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate(() => {
    column.showReply('Set password = "hunter22" **now**.');
    column.addTurn({ userText: 'next', replyText: 'Later.' });
  });
  await article('Set').hover();
  await article('Set').getByRole('button', { name: 'Copy' }).click();
  await article('Set').getByRole('button', { name: 'Copied' }).waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('Set password = [MASKED] **now**.');
});

it('shows where a file lies while Alt is held', async () => {
  const { page } = opened;
  await page.evaluate(async () => {
    await column.adoptFolder('/home/shop/');
    column.addTurn({ userText: 'where', replyText: 'In [[file:src/a.ts]] and [[file:/home/shop/b.ts]].' });
  });
  const text = () => article('In ').getByRole('paragraph').innerText();
  await expect.poll(text).toBe('In a.ts and b.ts.');
  await page.keyboard.down('Alt');
  await expect.poll(text).toBe('In src/a.ts and b.ts.');
  await page.keyboard.up('Alt');
  await expect.poll(text).toBe('In a.ts and b.ts.');
});

it('offers changes until a run starts, and drops a card that comes too late', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    const files = ['a.py', 'b.py'].map((name) => ({ name, plus: 1, minus: 0 }));
    const review = async () =>
      column.offerChanges(async () => ({ state: 'applied', count: 2, files, undo: async () => {} }));
    return column.offerChanges(async () => ({ state: 'proposed', count: 2, files, review }));
  });
  await page.getByRole('heading', { name: '2 proposed file changes · a.py, b.py' }).waitFor();
  await page.getByRole('button', { name: 'Review & Apply' }).click();
  await page.getByRole('heading', { name: 'Applied 2 file changes · a.py, b.py' }).waitFor();
  await page.evaluate(async () => {
    const late = column.offerChanges(async () => {
      column.running.value = true;
      column.running.value = false;
      return { state: 'applied', count: 1, files: [], undo: async () => {} };
    });
    await late;
  });
  expect(await page.getByRole('button', { name: 'Undo' }).count()).toBe(0);
});

it('keeps a transcript as text and makes it anew', async () => {
  const { page } = opened;
  await page.evaluate(() => {
    const picture = { mime_type: 'image/png', data_base64: 'iVBORw0KGgo'.repeat(8), name: 'shot "1"' };
    column.addTurn({ userText: 'a <b>\n  c', images: [picture, { dataUrl: 'data:image/png;base64,AA' }] });
    column.addNotice('No & no');
    column.showReply('See `x<y`:\n```js\n  1\n```\n</p></article><script>alert(1)</script>');
  });
  await settled();
  const before = await texts();
  const [kept, stranger] = await page.evaluate(() => {
    const markup = column.writeTranscript(column.transcript.value);
    column.showTranscript([]);
    column.showTranscript(column.readTranscript(markup));
    return [markup, column.readTranscript('<div onclick="x">old</div>').length];
  });
  await settled();
  expect(kept).not.toContain('<script>');
  expect(stranger).toBe(0);
  expect(await texts()).toEqual(before);
  expect(
    await page.getByRole('group', { name: '1 attached image' }).getByRole('img').getAttribute('alt'),
  ).toBe('shot "1"');
});
