import { describe, expect, it, test } from 'vitest';
import { isDebugScaffoldRequest } from '../prompt/needs.ts';
import { readWish } from '../prompt/wish.ts';
import { appendAskModeGuidanceFooter, followUpOffer } from './guidance.ts';
import { type MessageRules, messageFor } from './message.ts';

test('a whole project is more than Debug mode takes on', () => {
  expect(isDebugScaffoldRequest('Build an entire booking system')).toBe(true);
  expect(isDebugScaffoldRequest('fix the crash in the booking system')).toBe(false);
});

describe('what leaves for the agent', () => {
  const rules: Omit<MessageRules, 'wish'> = {
    mode: 'agent',
    canChangeFiles: true,
    hadImages: false,
    hasWebPage: true,
  };
  it.each<[string, string, Partial<MessageRules>, RegExp]>([
    ['the prompt as it is', 'fix the total', {}, /^fix the total$/],
    ['rules for web pages, when it is about looks', 'add css to the page', {}, /\n\nIMPORTANT WEB RULES/],
    ['none of them for a question', 'what does this css do?', {}, /^what does this css do\?$/],
    ['none of them for a command', 'run the suite', {}, /^run the suite$/],
    [
      'that nothing may change',
      'add css',
      { mode: 'ask', canChangeFiles: false },
      /\n\n\[Ask mode\] Answer.*\.$/,
    ],
    [
      'that a guide is wanted',
      'explain how to fix the total in app.py',
      { mode: 'debug' },
      /step-by-step guide/,
    ],
  ])('%s', (_, prompt, change, expected) => {
    expect(messageFor(prompt, { ...rules, ...change, wish: readWish(prompt) })).toMatch(expected);
  });
});

describe('a reply is followed', () => {
  const turn = {
    hadImages: false,
    wasRefused: false,
    isOffered: false,
    hasWritten: true,
    hasProjectRules: false,
    activeFile: 'a.py',
  };
  it.each<[string, string, Partial<typeof turn>, RegExp]>([
    ['fix the total', 'Done.', {}, /go deeper on `a.py` or the next change you have in mind\.$/],
    ['fix the total', 'Done.', { isOffered: true }, /explain the chosen edits before you apply them\.$/],
    ['fix the total', 'If you want, I go on.', {}, /^$/],
    ['fix the total', 'Done.', { hasProjectRules: true }, /^$/],
    ['fix the total', 'The tests did not run.', { wasRefused: true }, /^$/],
    ['thanks', 'Anytime.', { hasWritten: false }, /^$/],
  ])('after "%s" and "%s" with %j', (prompt, reply, change, expected) => {
    const asked = { ...turn, ...change, wish: readWish(prompt) };
    expect(followUpOffer(reply, asked)).toMatch(expected);
  });

  it('by the way to Agent mode, told once', () => {
    const reply = appendAskModeGuidanceFooter('Use a list.', 'ask');
    expect(reply).toContain('**Ask mode** — I can answer questions');
    expect(appendAskModeGuidanceFooter(reply, 'ask')).toBe(reply);
  });
});
