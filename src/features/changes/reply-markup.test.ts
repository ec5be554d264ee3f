import { describe, expect, test } from 'vitest';
import {
  breaksOff,
  extractJsonPlan,
  FILE_ACTION_RE,
  fileActionsFromPlan,
  fileActionToken,
  humanizeProtocolChatText,
  migrateLegacyMarkup,
} from './reply-markup.ts';

const chat = (text: string) => ({ type: 'chat', text });
const wrapped = (...actions: unknown[]) => JSON.stringify({ actions });
const fenced = (text: string) => `\`\`\`json\n${text}\n\`\`\``;
const PLAN = { files_to_create: ['a.py'], files_to_modify: ['b.py'] };

test('a token that was written can be read', () => {
  const text = `${fileActionToken('CREATE', 'my app/a.py', 3, -1)}\n[[file_action:delete|b.py|+0-2]]`;
  expect(Array.from(text.matchAll(FILE_ACTION_RE), (match) => match.slice(1))).toEqual([
    ['CREATE', 'my app/a.py', '3', '0'],
    ['delete', 'b.py', '0', '2'],
  ]);
});

test('a plan gives a token for each file', () => {
  expect(fileActionsFromPlan({ ...PLAN, env_updates: ['X'] })).toEqual([
    '[[FILE_ACTION: CREATE | a.py | +0 -0]]',
    '[[FILE_ACTION: MODIFY | b.py | +0 -0]]',
  ]);
});

test.each([
  ['{"actions": [{"type": "create_file", "path": "a.py", "content": "pri', true],
  ['I begin.\n```json\n{"files_to_create": ["a.p', true],
  [wrapped(chat('Done')), false],
  ['```js\nconst a = {\n```', false],
  ['Like this:\n\n```js\nconst a = 1;\nconst b', true],
  ['1. ```sh\n   npm test\n   ```\n2. Done', false],
  ['Run this:\n```npm test```', false],
  ["```js\nconst fence = '```';\n```\nDone", false],
])('%j breaks off: %j', (text, isSo) => {
  expect(breaksOff(text)).toBe(isSo);
});

const nested = (levels: number): string => (levels ? fenced(wrapped(chat(nested(levels - 1)))) : 'Deep');

test.each([
  ['prose stays', ' Use `{}` here. ', 'Use `{}` here.'],
  [
    'chat texts are joined',
    wrapped(chat('One'), { type: 'create_file' }, chat(' '), chat('Two')),
    'One\n\nTwo',
  ],
  ['a dump without words shows nothing', wrapped({ type: 'create_file', path: 'a.py' }), ''],
  ['prose around a plan stays', `Before ${JSON.stringify(PLAN)} I will start.`, 'Before I will start.'],
  ['and before actions', `Done.\n${wrapped({ type: 'create_file', path: 'a.py' })}`, 'Done.'],
  ['and before those that are cut off', 'I begin.\n```json\n{"actions": [{"type": "create_f', 'I begin.'],
  ['a lone brace hides none', `A { is open. ${wrapped(chat('Hi'))} Bye.`, 'A { is open. Hi Bye.'],
  ['prose behind a fenced plan stays', `${fenced(JSON.stringify(PLAN))}\n\nI will start.`, 'I will start.'],
  ['a plan with one list counts at the start', '{"files_to_create": ["a"]} Soon.', 'Soon.'],
  ['and in a fence', `Here is the plan.\n${fenced('{"files_to_create": ["a"]}')}`, 'Here is the plan.'],
  ['other JSON stays', '{"name": "x"}', '{"name": "x"}'],
  ['braces in strings do not end an object', wrapped(chat('a } "b" \\ {')), 'a } "b" \\ {'],
  [
    'broken JSON gives its first words',
    '{"actions": [{"type": "chat", "text": "Say \\"hi\\""}, {"ty',
    'Say "hi"',
  ],
  ['words that are cut off show as far as they came', '{"actions": [{"type": "chat", "text": "Say', 'Say'],
  ['also beside its actions', '{"response_text": "Fixed.", "actions": [{"type": "apply_e', 'Fixed.'],
  ['an action by itself shows nothing', '{"type": "create_file", "path": "a.html", "content": "<h1>', ''],
  ['a dump among prose is replaced', `One\n${fenced(wrapped(chat('Two')))}\nThree`, 'One\nTwo\nThree'],
  ['code stays', 'Run:\n```js\nconst a = {};\n```', 'Run:\n```js\nconst a = {};\n```'],
  ['what a game calls a move stays', '{"type": "move", "from": "e2"}', '{"type": "move", "from": "e2"}'],
  [
    'code with actions of its own stays',
    'Add:\n```json\n{"menu": {"actions": [{"id": 1}]}}\n```\nDone.',
    'Add:\n```json\n{"menu": {"actions": [{"id": 1}]}}\n```\nDone.',
  ],
  ['four levels are opened', nested(4), 'Deep'],
  ['a fifth is not', nested(5), ''],
])('%s', (_, text, shown) => {
  expect(humanizeProtocolChatText(text)).toBe(shown);
});

test.each([
  [JSON.stringify(PLAN), PLAN],
  [`Here: ${JSON.stringify(PLAN)} – good?`, PLAN],
  [fenced('{"env_updates": []}'), { env_updates: [] }],
  [wrapped(chat('Hi'), chat(fenced(JSON.stringify(PLAN)))), PLAN],
  ['[{"env_updates": []}]', { env_updates: [] }],
  ['["a.js", "b.js"]', null],
  ['} {', null],
  ['{"files_to_create": "a.py"}', null],
])('the plan in %j', (text, plan) => {
  expect(extractJsonPlan(text)).toEqual(plan);
});

describe('tokens of old chats', () => {
  test.each([
    [
      '[[group:Files to create|a.py|| b.py ||]]',
      '[[FILE_ACTION: CREATE | a.py | +0 -0]]\n[[FILE_ACTION: CREATE | b.py | +0 -0]]',
    ],
    ['[[group:Edited|a.py]] done', '[[FILE_ACTION: MODIFY | a.py | +0 -0]] done'],
    ['[[group:Edited|]]', ''],
    ['[[step:1|Look| I looked. ]]', 'I looked.'],
    ['[[step:1|Look|never closed', '[[step:1|Look|never closed'],
  ])('%j becomes %j', (text, migrated) => {
    expect(migrateLegacyMarkup(text)).toBe(migrated);
  });
});
