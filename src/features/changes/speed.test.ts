import { expect, it } from 'vitest';
import { isQuick, repeated } from '../../../test/quick.ts';
import { determineAiTaskType } from '../context/task-type.ts';
import { scrubText } from '../secrets/texts.ts';
import { readActions } from './actions.ts';
import { extractAiCreateFileActionsFromResponse } from './file-blocks.ts';
import { replacementIn } from './infer-replace.ts';
import { newTextOf } from './new-text.ts';
import { restoreRedacted } from './restore-redacted.ts';

const UNITS = [
  ...['password', 'password ', 'password: ', 'password="', 'password:\n', 'secret=abcd ', 'secret: secret: '],
  ...['a', 'a.', 'a@', 'a@b.', 'a@b.com ', '@a.b1', '%', `sk-${'a'.repeat(15)}`, 'AIza', '[REDACTED]'],
  ...[
    'password=',
    'password=)',
    "password='",
    'password: a=',
    'password=a;',
    '<password>',
    '--password ',
    'token=a1',
  ],
  ...[
    '"password"\n',
    'password(',
    'Bearer ',
    'Basic a1b2c3d4e5f6 ',
    '://a:',
    '://a:b@',
    '-u a:b ',
    'eyJaaaaaaaa.',
  ],
  ...[
    '-----BEGIN PRIVATE KEY-----',
    '-----BEGIN PRIVATE KEY-----\n',
    '-----END PRIVATE KEY-----\n',
    'MIIEvQIB\n',
  ],
  ...[
    'MIIEvQIB\n-----END PRIVATE KEY-----\n',
    '\\n',
    '\\"password\\":',
    'A_KEY=',
    'passwordPassword',
    'ghp_',
    'x.',
  ],
  ...['password: [REDACTED]\n', '[REDACTED_EMAIL] ', 'x [REDACTED_API_KEY]\n'],
  ...[
    'change ',
    'change a ',
    'change a to ',
    'to ',
    'from a\n',
    'rename title ',
    'update section title ',
    'AaBb',
  ],
  ...[
    "'",
    '"a',
    '.',
    '!',
    ' ',
    '\n',
    '\r\n',
    '2024 ',
    '2024 to ',
    'copyright ',
    'replace all ',
    'please change text ',
  ],
  ...[
    '```',
    '```\n',
    '```a.b\n',
    '# ',
    '# a.py\n',
    '#',
    'file: a.py\n',
    'file:',
    '- path = ',
    '{',
    '{"a":',
    'search ',
    '@',
  ],
];

const RULES: Record<string, (text: string) => unknown> = {
  scrubText,
  'restoreRedacted, from the file itself': (text) => tried(() => restoreRedacted(scrubText(text), text)),
  'restoreRedacted, from another file': (text) => tried(() => restoreRedacted(text, 'password: hunter22')),
  determineAiTaskType: (text) => determineAiTaskType(text, 'agent', true),
  extractAiCreateFileActionsFromResponse,
  'a replace request': (text) => replacementIn(text, 'a\nb', 'a'),
  'a replace request on a long file': (text) => replacementIn("replace all 'a' with 'b'", text, 'a'),
  'an edit of a long file': (text) =>
    tried(() => newTextOf(text, edit('  12: a  b\n# ...\nc', 'd\n# ...\nc'))),
  'an edit with a long quotation': (text) =>
    tried(() => newTextOf(text, edit(`${text.slice(0, 50_000)} `, 'a'))),
  'an edit with dots': (text) =>
    tried(() => newTextOf(`a\n${text}\nb`, edit(`a\n${text.slice(0, 99)}`, 'a\n# ...'))),
  'a diff of nothing': (text) => readActions([{ type: 'apply_edit', path: 'a', content: text }]),
  newTextOf: (text) =>
    tried(() =>
      newTextOf(text, {
        type: 'apply_edit',
        path: 'a',
        edits: [{ range: { start_line: 1, end_line: 1 }, new_text: '' }],
      }),
    ),
};

const edit = (old_text: string, new_text: string) => ({
  type: 'apply_edit',
  path: 'a',
  edits: [{ old_text, new_text }],
});

function tried(rule: () => unknown): unknown {
  try {
    return rule();
  } catch (failure) {
    return failure;
  }
}

it.each(Object.entries(RULES))('%s takes no longer than a blink on 100,000 characters', (_name, rule) => {
  const slow = UNITS.filter((unit) => {
    const text = repeated(unit);
    return !isQuick(() => rule(text));
  });
  expect(slow).toEqual([]);
});
