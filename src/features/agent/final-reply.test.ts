/*
 * Checks which words of a final event are shown, and that earlier words stand in only when it has
 * none.
 */
import { expect, it } from 'vitest';
import type { FileActionRecord } from '../changes/actions.ts';
import { wordsOf } from './final-reply.ts';
import { type AgentFinalEvent, NO_LAST_WORD } from './protocol.ts';

/**
 * Each further text becomes a chat action; one that the reply already contains is not repeated, so
 * Done. twice stays one Done.
 */
const final = (response_text: string, ...said: string[]): AgentFinalEvent => ({
  ...NO_LAST_WORD,
  actions: said.map((text): FileActionRecord => ({ type: 'chat', path: '', text })),
  response_text,
});
const dump = '```json\n{"actions":[{"type":"chat","text":"I looked at both."}]}\n```';

it.each<[string, AgentFinalEvent, string]>([
  ['are its reply', final('Done.', 'Done.'), 'Done.'],
  ['and what it said on the way', final('Done.', 'One.', 'Two.'), 'Done.\n\nOne.\n\nTwo.'],
  ['are found inside protocol', final('', dump), 'I looked at both.'],
  ['else are what stands there already', final(''), 'So far'],
])("the agent's own words %s", (_, event, expected) => expect(wordsOf(event, 'So far')).toBe(expected));
