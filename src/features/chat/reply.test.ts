import { describe, expect, it } from 'vitest';
import { isNormalAssistantChatTurn, maskSecrets, type ReplyFrame, shapeReply } from './reply.ts';

const turn = (prompt: string, more: Partial<ReplyFrame> = {}): ReplyFrame => ({
  prompt,
  hadImages: false,
  actions: [],
  evidence: null,
  guidance: null,
  ...more,
});
const plan = '```json\n{"files_to_create":["a.py","b.py"],"files_to_modify":[]}\n```';

describe('what is shown of a reply', () => {
  it.each<[name: string, raw: string, turn: ReplyFrame, shown: string]>([
    [
      'the words in protocol JSON',
      '{"actions":[{"type":"chat","text":"Done with it."}]}',
      turn('fix the login in a.py'),
      'Done with it.',
    ],
    [
      'prose and the files of its plan',
      `Here is the plan.\n\n${plan}`,
      turn('create a small app with two files'),
      'Here is the plan.\n\n[[FILE_ACTION: CREATE | a.py | +0 -0]]\n\n[[FILE_ACTION: CREATE | b.py | +0 -0]]',
    ],
    ['a greeting in place of a plan', `I am QAV Agent.\n${plan}`, turn('thanks'), 'Anytime — what next?'],
    [
      'guidance in place of a plan',
      `Sure thing.\n${plan}`,
      turn('how do I add a page', { guidance: 'Step by step.' }),
      'Step by step.',
    ],
    [
      'no announcement of the picture',
      'Looking at your attached image… A cat.',
      turn('what is this', { hadImages: true }),
      'A cat.',
    ],
    [
      'no claim without a check',
      'I changed the parser. All tests passed.',
      turn('fix the parser'),
      'I changed the parser.',
    ],
    ['no secrets', 'Set password = "hunter22".', turn('fix the login'), 'Set password = [MASKED].'],
    ['nothing for nothing', '  ', turn('fix it'), ''],
  ])('%s', (_name, raw, asked, shown) => {
    expect(shapeReply(raw, asked)).toBe(shown);
  });
});

it('takes a screenshot for a question only when nothing is to be changed', () => {
  expect(isNormalAssistantChatTurn(turn('align this', { hadImages: true }))).toBe(false);
  expect(isNormalAssistantChatTurn(turn('what is this', { hadImages: true }))).toBe(true);
  expect(isNormalAssistantChatTurn(turn(''))).toBe(false);
});

it.each([
  ['KUV_KEY_abcd1234', 'KUV_KEY_abcd********'],
  ['KUV_KEY_abcd123', 'KUV_KEY_abcd123'],
  [`sk-${'a1'.repeat(8)}`, 'sk-a1a1a1********'],
  [`AIza${'b'.repeat(18)}`, 'AIzabbbbbb********'],
  ['API-Key:  `abcdef`, next', 'API-Key:  [MASKED], next'],
  ['secret="still comi', 'secret="still comi'],
  ['secret="stillcomi', 'secret=[MASKED]'],
  ['password: 12345', 'password: 12345'],
])('masks %j', (text, masked) => {
  expect(maskSecrets(text)).toBe(masked);
});
