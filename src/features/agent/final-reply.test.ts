import { describe, expect, it } from 'vitest';
import type { FileActionRecord } from '../changes/actions.ts';
import { baseReplyOf, type ChangeOutcome, finalReplyOf, interimReply, NO_CHANGES } from './final-reply.ts';
import type { AgentFinalEvent } from './protocol.ts';

const turn = (prompt: string, kind: 'image' | 'chat' | 'words' | 'work' = 'work') => ({
  prompt,
  kind,
  chat: { history: [], lastPrompt: '' },
  isAskMode: false,
});
const final = (response_text: string, ...said: string[]): AgentFinalEvent => ({
  type: 'final',
  actions: said.map((text): FileActionRecord => ({ type: 'chat', text })),
  response_text,
  agent_mode: '',
  latency_notice: '',
});

describe("the agent's own words", () => {
  const dump = '```json\n{"actions":[{"type":"chat","text":"I looked at both."}]}\n```';
  it.each<[string, AgentFinalEvent, ReturnType<typeof turn>, string | RegExp]>([
    ['are its reply', final('Done.', 'Other'), turn('fix a.py'), 'Done.'],
    ['else what it said on the way', final('', 'One.', '{"a":1}', 'Two.'), turn('fix a.py'), 'One.\n\nTwo.'],
    ['are found inside protocol', final('', dump), turn('fix a.py'), 'I looked at both.'],
    ['describe a picture', final('', 'A red button.'), turn('what is this image', 'image'), 'A red button.'],
    ['or ask for a smaller one', final(''), turn('what is this image', 'image'), /under 2 MB/],
    ['else are what stands there already', final(''), turn('fix a.py'), 'So far'],
  ])('%s', (_, event, asked, expected) => {
    expect(baseReplyOf(event, asked.kind === 'image' ? '' : 'So far', asked)).toEqual(
      typeof expected === 'string' ? expected : expect.stringMatching(expected),
    );
  });
});

describe('the last word of a turn', () => {
  const told = (base: string, outcome: Partial<ChangeOutcome>, prompt = 'fix a.py') =>
    finalReplyOf(
      base,
      { ...NO_CHANGES, ...outcome },
      {
        ...turn(prompt),
        log: [{ kind: 'read', status: 'success', message: '', ts: 0 }],
        actions: [{ type: 'apply_edit', file: 'a.py' }],
      },
    );
  const changedPaths = ['/w/a.py'];

  it.each<[string, string, Partial<ChangeOutcome>, string | RegExp]>([
    ['is the agent’s when it is true', 'I updated a.py.', { changedPaths }, 'I updated a.py.'],
    ['tells the facts when the agent has no words', '', { changedPaths }, 'Updated a.py.'],
    ['claims no file that was not written', 'I updated a.py.', {}, /^No file changes were applied/],
    ['points at changes that wait', 'I updated a.py.', { isOffered: true }, /^Review the proposed changes/],
    [
      'also below an explanation',
      'It divides by zero.',
      { isOffered: true },
      /^It divides by zero.\n\nReview/,
    ],
    [
      'names what did not work',
      'I changed a.py.',
      { problems: [{ path: 'a.py', message: 'Snippet not found.' }] },
      /^No file changes were applied[\s\S]*`a.py`: Snippet not found\./,
    ],
    [
      'tells a reason that many share only once',
      '',
      { problems: Array.from({ length: 40 }, (_, at) => ({ path: `${at}.py`, message: 'Disk full.' })) },
      /\n\n`0.py`, `1.py`, `2.py`, `3.py`, `4.py` and 35 more: Disk full\.$/,
    ],
    [
      'names what is missing beside what is there',
      'I created both.',
      { changedPaths, missing: ['b.py'] },
      /^Applied 1 file change to workspace[\s\S]*`b.py` is not there/,
    ],
    ['tells what was looked at', '', {}, 'This run read 1 file; no file edits were returned.'],
  ])('%s', (_, base, outcome, expected) => {
    expect(told(base, outcome)).toEqual(
      typeof expected === 'string' ? expected : expect.stringMatching(expected),
    );
  });

  it('leaves an explanation alone that speaks of created files', () => {
    const words = 'git init created the folder .git/config there.';
    expect(
      finalReplyOf(words, NO_CHANGES, { ...turn('how does it work?', 'words'), log: [], actions: [] }),
    ).toBe(words);
  });
});

it('claims nothing while the changes are on their way', () => {
  const asked = turn('create a.py and b.py');
  expect(interimReply('I created a.py and b.py.', asked)).toBe('Applying changes to **a.py, b.py**…');
  expect(interimReply('Two files it is.', asked)).toBe('Two files it is.');
});
