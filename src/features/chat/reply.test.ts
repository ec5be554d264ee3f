/*
 * Runs `shapeReply` over whole raw replies and compares the exact text the chat would show, so
 * unwrapping, plan markers, colour stripping and key masking are tested together.
 */
import { expect, it } from 'vitest';
import { shapeReply } from './reply.ts';

const plan = '```json\n{"files_to_create":["a.py","b.py"],"files_to_modify":[]}\n```';
/**
 * The blank line between them comes from the `\n\n` join.
 */
const files = '[[FILE_ACTION: CREATE | a.py | +0 -0]]\n\n[[FILE_ACTION: CREATE | b.py | +0 -0]]';

it.each([
  ['the words in protocol JSON', '{"actions":[{"type":"chat","text":"Done with it."}]}', 'Done with it.'],
  ['prose and the files of its plan', `Here is the plan.\n\n${plan}`, `Here is the plan.\n\n${files}`],
  ['a plan in place of its JSON', plan, `The agent sent only a plan.\n\n${files}`],
  ['its own words about itself', 'I am QAV Agent. Hello!', 'I am QAV Agent. Hello!'],
  ['no key', `Set KUV_KEY_abcd1234.`, 'Set KUV_KEY_abcd********.'],
  [
    'code as it is',
    '`password: string;` or password = "hunter22"',
    '`password: string;` or password = "hunter22"',
  ],
  ['a program without its colours', '`\x1b[32m✔ adds up\x1b[39m`', '`✔ adds up`'],
  ['nothing for nothing', '  ', ''],
])('shows of a reply %s', (_name, raw, shown) => {
  expect(shapeReply(raw)).toBe(shown);
});
