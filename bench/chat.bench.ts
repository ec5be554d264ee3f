/** The AI column under load: many status events, a very long reply, a long chat. */
import { afterEach, beforeEach, it } from 'vitest';
import { type Column, openColumn } from '../test/column.ts';
import { atMost, median } from './limit.ts';

/**
 * Measures three loads of the chat column in a real page and holds each against a lighter or
 * plainer one, so that the limits are ratios and not times. A new column is opened before each
 * test, and `frame` and `longestFrame` are put on the page's globals, because functions handed to
 * `evaluate` run there and cannot see this module. The page returns plain numbers; `median` takes
 * the middle of several runs and `atMost` prints it and fails the test above the limit.
 */
let opened: Column;
beforeEach(async () => {
  opened = await openColumn({ width: 420 });
  await opened.page.evaluate(() => {
    const frame = () => new Promise(requestAnimationFrame);
    Object.assign(globalThis, {
      frame,
      /** The longest time between two frames while `work` goes on, in ms. */
      async longestFrame(work: () => Promise<void>) {
        let longest = 0;
        let last = performance.now();
        let isOver = false;
        const watch = (now: number) => {
          longest = Math.max(longest, now - last);
          last = now;
          if (!isOver) requestAnimationFrame(watch);
        };
        await frame();
        // Counting starts right after a frame, so the wait for that one is left out. A frame's own
        // time can lie a little before this reading; `longest` starts at 0, which drops the
        // negative gap.
        last = performance.now();
        requestAnimationFrame(watch);
        await work();
        // One more frame after the work: a stretch that blocks up to its very end shows only in
        // the frame that follows.
        await frame();
        isOver = true;
        return longest;
      },
    });
  });
});
afterEach(() => opened?.close());

declare global {
  var frame: () => Promise<number>;
  var longestFrame: (work: () => Promise<void>) => Promise<number>;
}

it('takes 5,000 status events without holding up a frame', async () => {
  const measure = (events: number) =>
    opened.page.evaluate((events) => {
      const { log } = column.begin('fix the parser');
      return longestFrame(async () => {
        // As they arrive over the bridge: each in a task of its own.
        const { port1, port2 } = new MessageChannel();
        for (let event = 0; event < events; event++) {
          const row = {
            kind: 'read',
            status: 'done',
            message: '',
            path: `src/${event}.ts`,
            ts: event,
          } as const;
          // A new array each time, cut to the last 400 rows: after 5,000 events it holds those
          // from 4,600 to 4,999.
          log.value = [...log.peek(), row].slice(-400);
          // The message ends the task, so the browser may draw between two events. A promise that
          // is already resolved would keep them all in one task, and nested timers are held back
          // by some milliseconds each.
          await new Promise((resolve) => {
            port1.onmessage = resolve;
            port2.postMessage(0);
          });
        }
        // Still inside the measured work, so drawing that was put off counts too.
        await new Promise((resolve) => setTimeout(resolve, 300));
      });
    }, events);
  const ratio = await median(7, async () => {
    const few = await measure(5);
    return (await measure(5000)) / few;
  });
  atMost('longest frame during 5,000 status events, against 5', ratio, 3);
});

it('shows a reply of 200 kB about as fast as one paragraph of that length', async () => {
  const piece = `${'Some **bold** words and `code` of [[file:src/a.ts]] in a sentence. '.repeat(4)}

- one point of a list
- and another one

\`\`\`ts
${'const total = prices.reduce((sum, price) => sum + price.cents, 0);\n'.repeat(8)}\`\`\`

`;
  const rich = piece.repeat(Math.ceil(200_000 / piece.length));
  // `word ` has five characters, so both texts are equally long, give or take four.
  const plain = 'word '.repeat(rich.length / 5);
  const show = (text: string) =>
    opened.page.evaluate(async (reply) => {
      column.activeChat.value = column.newChat();
      const { raw, isLive } = column.begin('fix the parser');
      // A frame's callback runs before that frame is painted. Only the second one comes after a
      // whole paint, here and after the reply is set.
      await frame();
      await frame();
      const start = performance.now();
      raw.value = reply;
      isLive.value = false;
      await frame();
      await frame();
      return performance.now() - start;
    }, text);
  // One run of each goes unmeasured, so what happens only the first time stays out of the medians.
  await show(plain);
  await show(rich);
  const paragraph = await median(5, () => show(plain));
  const reply = await median(5, () => show(rich));
  process.stdout.write(`${Math.round(reply)} ms, as a paragraph ${Math.round(paragraph)} ms\n`);
  atMost('a reply of 200 kB against one paragraph', reply / paragraph, 5);
});

it('scrolls 500 turns as smoothly as 5', async () => {
  const scroll = (turns: number) =>
    opened.page.evaluate(async (count) => {
      column.activeChat.value = column.newChat();
      const replyText = `${'A line of the answer.\n\n'.repeat(12)}\`\`\`ts\nconst a = 1;\n\`\`\``;
      for (let turn = 0; turn < count; turn++) column.addTurn(`Prompt ${turn}`, replyText);
      // Those far up are drawn when there is time.
      while (document.querySelectorAll('.bubble-agent').length < count) await frame();
      await new Promise((resolve) => setTimeout(resolve, 500));
      const scroller = document.querySelector('.transcript')!;
      const frames: number[] = [];
      let last = await frame();
      for (let step = 0; step < 90; step++) {
        // Fifteen steps up, then fifteen down: 1,800 px there and back, three times in 90 steps.
        scroller.scrollTop += (step % 30 < 15 ? -1 : 1) * 120;
        const now = await frame();
        frames.push(now - last);
        last = now;
      }
      // Place 81 of 90 in rising order: the eight slowest frames are left out, so a single hiccup
      // does not decide.
      return frames.sort((a, b) => a - b)[Math.floor(frames.length * 0.9)]!;
    }, turns);
  const few = await median(3, () => scroll(5));
  const many = await median(3, () => scroll(500));
  atMost('frames while scrolling 500 turns against 5', many / few, 1.5);
});
