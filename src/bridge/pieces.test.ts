/*
 * Joins two ends of `inPieces` without a real socket and checks what arrives at the second one,
 * and in which order. In the first two tests both directions share one queue of frames, so each
 * step decides when a piece or its confirmation lands. The third hands frames over at once and
 * holds back only the fetch.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { inPieces } from './pieces.ts';

/** Two ends of a socket that gives out one frame at a time, and what has arrived at the second end. */
function openLine() {
  const frames: (() => void)[] = [];
  const arrived: string[] = [];
  // `far` is read only when a step runs, so it may be declared after `near`.
  const near = inPieces((frame) => frames.push(() => far.hear(frame)));
  const far = inPieces((frame) => frames.push(() => near.hear(frame)));
  far.onText((text) => arrived.push(text));
  return { near, arrived, step: () => frames.shift()?.(), isQuiet: () => frames.length === 0 };
}

test('a short message passes a long one, but not in the same lane', () => {
  const { near, arrived, step, isQuiet } = openLine();
  const long = `{"text":"${'🙂'.repeat(2_000_000)}"}`;
  near.send(long, 'files');
  near.send('{"file":2}', 'files');
  near.send('{"key":"a"}', 'terminal');
  // Steps one to four deliver pieces and the fifth the short message queued behind them. The long
  // one has 4,000,011 characters, which makes 16 pieces, so ten steps cannot complete it.
  for (let frame = 0; frame < 10; frame++) step();
  expect(arrived).toEqual(['{"key":"a"}']);
  while (!isQuiet()) step();
  expect(arrived).toEqual(['{"key":"a"}', long, '{"file":2}']);
});

test('whatever is sent arrives whole, and in the order of its lane', () => {
  const message = fc.record({
    lane: fc.constantFrom('a', 'b', 'c'),
    length: fc.oneof(fc.nat(100), fc.nat(1_500_000)),
    steps: fc.nat(12),
  });
  fc.assert(
    fc.property(fc.array(message, { maxLength: 8 }), (messages) => {
      const { near, arrived, step, isQuiet } = openLine();
      const sent = messages.map(({ lane, length, steps }, number) => {
        const text = `{"${lane}":${number}}\n${'x🙂'.repeat(length / 3)}`;
        near.send(text, lane);
        for (let frame = 0; frame < steps; frame++) step();
        return text;
      });
      while (!isQuiet()) step();
      for (const lane of ['a', 'b', 'c']) {
        const of = (texts: string[]) => texts.filter((text) => text.startsWith(`{"${lane}"`));
        expect(of(arrived).every((text, at) => text === of(sent)[at])).toBe(true);
      }
      // A message lost at the end of its lane would pass the comparison above, which looks only at
      // what has arrived.
      expect(arrived).toHaveLength(sent.length);
    }),
    { numRuns: 100 },
  );
});

test('a very long message is fetched: others pass it, but not in its lane', async () => {
  const arrived: string[] = [];
  let offered = '';
  let fetched = (_: string) => {};
  const near = inPieces((frame) => far.hear(frame), {
    offer(message) {
      offered = message;
      return '/text/1';
    },
  });
  const far = inPieces((frame) => near.hear(frame), {
    fetchFrom: () => new Promise((resolve) => (fetched = resolve)),
  });
  far.onText((text) => arrived.push(text));
  // 6,000,000 characters exceed 16 * 262,144 = 4,194,304, so this one is offered, not cut.
  const long = 'x🙂'.repeat(2_000_000);
  near.send(long, 'files');
  near.send('{"file":2}', 'files');
  near.send('{"key":"a"}', 'terminal');
  expect([arrived, offered === long]).toEqual([['{"key":"a"}'], true]);
  fetched(offered);
  await expect.poll(() => arrived.length).toBe(3);
  expect(arrived[1] === long).toBe(true);
  // Once the text is taken, the far end confirms the offer. That calls `offer` with an empty text
  // and then frees the lane.
  expect([arrived[2], offered]).toEqual(['{"file":2}', '']);
});
