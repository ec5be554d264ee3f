/*
 * Checks what the mode adds to a prompt on its way out and to a reply on its way back.
 */
import { describe, expect, it } from 'vitest';
import type { ComposerMode } from '../prompt/modes.ts';
import { readWish } from '../prompt/wish.ts';
import { appendAskModeGuidanceFooter } from './guidance.ts';
import { messageFor } from './message.ts';

describe('what leaves for the agent', () => {
  // The first two patterns are anchored at both ends, so any added text would fail them.
  it.each<[string, string, ComposerMode, RegExp]>([
    ['the prompt as it is', ' add css to the page', 'agent', /^add css to the page$/],
    ['no more of a question', 'what does this css do?', 'ask', /^what does this css do\?$/],
    ['that nothing may change', 'add css', 'ask', /\n\n\[Ask mode\] Answer.*\.$/],
  ])('%s', (_, prompt, mode, expected) =>
    expect(messageFor(prompt, readWish(prompt), { mode })).toMatch(expected),
  );
});

// The footer itself names Ask mode and the switch to Agent, which is how the second call knows to
// add nothing.
it('tells the way to Agent mode once', () => {
  const reply = appendAskModeGuidanceFooter('Use a list.', 'ask');
  expect(reply).toContain('**Ask mode** — I can answer questions');
  expect(reply).toContain('but I **do not create, edit, or delete files');
  expect(appendAskModeGuidanceFooter(reply, 'ask')).toBe(reply);
});
