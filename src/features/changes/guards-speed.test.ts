import { expect, test } from 'vitest';
import { isQuick, repeated } from '../../../test/quick.ts';
import { kindOfCommand } from '../chat/facts.ts';
import * as mentions from '../prompt/mentions.ts';
import { readWish } from '../prompt/wish.ts';
import { extractAiCreateFileActionsFromResponse } from './file-blocks.ts';
import * as markup from './reply-markup.ts';

const distinct = (line: (n: number) => string) =>
  Array.from({ length: 100_000 / line(0).length }, (_, n) => line(n)).join('');

const PROMPTS: Record<string, string> = {
  ...Object.fromEntries(
    [
      ...[
        'create ',
        'update ',
        'only ',
        'fix only ',
        'read ',
        'do not ',
        'no ',
        'and ',
        'run ',
        'phase ',
        'so a ',
      ],
      ...[
        '.env ',
        '.env',
        'read .env ',
        'a.py ',
        'only a.py, ',
        'a/',
        'a.',
        '.',
        '1.',
        '1',
        ':1',
        ' ',
        '\n',
        '"',
        'x',
      ],
      ...['at x (', 'error ', 'node.js ', 'do not edit the '],
      ...['```', '```json {', '{', '{"actions":[', '"type":"chat","text":"', '{"a":', '\\"'],
      ...['[log: ', '[log:', '[[group:', '[[group:a|', '[[step:1|', '[[step:1|a|', ']]', '<thought>'],
      ...['[[FILE_ACTION: CREATE |', '[[FILE_ACTION: CREATE | a | ', '[[FILE_ACTION: x]] I fixed it.'],
      ...['fixed ', 'tests ', 'not all of the ', 'ensured that the ', 'I fixed the file. ', 'fixed.it'],
      ...['\n ', '`', ';', ' | ', 'tell me what happens and '],
    ].map((unit) => [unit, repeated(unit)]),
  ),
  'steps that never end': `{]]${repeated('[[step:1|a|')}`,
  'blanks in a file action': `[[FILE_ACTION: CREATE |a${repeated(' ')}`,
  'blanks in a log line': `[log:${repeated(' ')}`,
  'blanks behind a word': `do${repeated(' ')}x`,
  'a pasted list of files': `Fix this: ${distinct((n) => `src/file${n}.py failed\n`)}`,
  'many files to create': distinct(
    (n) => `create src/features/orders/page/file${n}.py, and fix nothing of what is there already\n`,
  ),
};

const RULES: Record<string, (prompt: string) => unknown> = {
  readWish: (prompt) => readWish(prompt),
  promptWantsWebSearch: mentions.promptWantsWebSearch,
  pathsMentionedIn: mentions.pathsMentionedIn,
  asksForDemoTool: mentions.asksForDemoTool,
  extractAiCreateFileActionsFromResponse,
  humanizeProtocolChatText: (text) => markup.humanizeProtocolChatText(text),
  extractJsonPlan: markup.extractJsonPlan,
  migrateLegacyMarkup: markup.migrateLegacyMarkup,
  FILE_ACTION_RE: (text) => text.replace(markup.FILE_ACTION_RE, ''),
  kindOfCommand,
};

test.each(Object.entries(RULES))('%s is quick on any long prompt', (_, rule) => {
  const slow = Object.entries(PROMPTS).filter(([, prompt]) => !isQuick(() => rule(prompt)));
  expect(slow.map(([name]) => name)).toEqual([]);
});
