import { describe, expect, it } from 'vitest';
import { readWish } from '../prompt/wish.ts';
import { appendAskModeGuidanceFooter } from './guidance.ts';
import { type MessageRules, messageFor } from './message.ts';

describe('what leaves for the agent', () => {
  it.each<[string, string, Partial<MessageRules>, RegExp]>([
    ['the prompt as it is', ' add css to the page', {}, /^add css to the page$/],
    [
      'no more of a question',
      'what does this css do?',
      { canChangeFiles: false },
      /^what does this css do\?$/,
    ],
    ['that nothing may change', 'add css', { canChangeFiles: false }, /\n\n\[Ask mode\] Answer.*\.$/],
  ])('%s', (_, prompt, change, expected) => {
    const rules: MessageRules = { mode: 'ask', canChangeFiles: true, wish: readWish(prompt), ...change };
    expect(messageFor(prompt, rules)).toMatch(expected);
  });
});

it('tells the way to Agent mode once', () => {
  const reply = appendAskModeGuidanceFooter('Use a list.', 'ask');
  expect(reply).toContain('**Ask mode** — I can answer questions');
  expect(reply).toContain('but I **do not create, edit, or delete files');
  expect(appendAskModeGuidanceFooter(reply, 'ask')).toBe(reply);
});
