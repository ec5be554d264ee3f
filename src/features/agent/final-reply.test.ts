import { expect, it } from 'vitest';
import type { FileActionRecord } from '../changes/actions.ts';
import { insteadOfWords, wordsOf } from './final-reply.ts';
import type { AgentFinalEvent } from './protocol.ts';

const final = (response_text: string, ...said: string[]): AgentFinalEvent => ({
  type: 'final',
  actions: said.map((text): FileActionRecord => ({ type: 'chat', text })),
  response_text,
  agent_mode: '',
  latency_notice: '',
});
const dump = '```json\n{"actions":[{"type":"chat","text":"I looked at both."}]}\n```';

it.each<[string, AgentFinalEvent, string]>([
  ['are its reply', final('Done.', 'Other'), 'Done.'],
  ['else what it said on the way', final('', 'One.', 'Two.'), 'One.\n\nTwo.'],
  ['are found inside protocol', final('', dump), 'I looked at both.'],
  ['are no announcement', final('Prepared proposed changes.', 'A red button.'), 'A red button.'],
  ['else are what stands there already', final(''), 'So far'],
])("the agent's own words %s", (_, event, expected) => expect(wordsOf(event, 'So far')).toBe(expected));

it('tells plain facts when the agent has no words', () => {
  const nothing = { changed: [], begun: [], proposed: [], wanted: null, hadChanges: false };
  const turn = { ...nothing, hadImages: false, isAskMode: false };
  expect(insteadOfWords({ ...turn, changed: ['a.py', 'b.py'] })).toBe('Changed a.py, b.py.');
  expect(insteadOfWords({ ...turn, proposed: ['a.py'] })).toBe('Proposed changes to a.py.');
  expect(insteadOfWords({ ...turn, wanted: ['a.py'] })).toContain('returned text only');
  expect(insteadOfWords({ ...turn, wanted: ['a.py'], hadChanges: true })).toBe('No file was changed.');
  expect(insteadOfWords({ ...turn, hadImages: true })).toContain('under 2 MB');
  expect(insteadOfWords(turn)).toBe('No response text was returned. Please try again.');
});
