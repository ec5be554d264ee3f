/** Runs the replies of `replies.txt` against what their turns did. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import { type CommandRun, type Deeds, factsOf } from './facts.ts';
import { shapeReply } from './reply.ts';

/**
 * Reads "wrote 2; npm test -> 1" as two files written at step 1 and a command that exits with 1 at
 * step 2. The shared step number lets a failure be placed before or after a write.
 */
function readDeeds(text: string): Deeds {
  const commands: CommandRun[] = [];
  const writes: Deeds['writes'][number][] = [];
  const proposal = { proposed: 0, isOpen: false };
  for (const [step, told] of text.split('; ').entries()) {
    const at = step + 1;
    const [, verb, count] = /^(wrote|undone|offered|dismissed) (\d+)$/.exec(told) ?? [];
    const [, command = '', code = ''] = /^(.+) -> (\w+)$/.exec(told) ?? [];
    if (verb === 'wrote' || verb === 'undone') {
      // Files are named by index, so two writes in one record touch the same names.
      const files = Array.from({ length: Number(count) }, (_, file) => `${file}`);
      writes.push({ files, at, isUndone: verb === 'undone' });
    } else if (verb) Object.assign(proposal, { proposed: Number(count), isOpen: verb === 'offered' });
    else if (command) commands.push({ command, exitCode: code === 'no' ? null : Number(code), at });
    else if (told !== 'nothing') throw new Error(`Not understood: ${told}`);
  }
  return { commands, writes, ...proposal };
}

/**
 * Blank lines part the cases, so a lone "|" stands for an empty line inside a reply. Text between
 * "~~" is what must be cut.
 */
const cases = readFileSync(join(import.meta.dirname, 'replies.txt'), 'utf8')
  .split(/\n{2,}/)
  .map((text) => text.replace(/^#.*\n?/gm, ''))
  .filter((text) => text.trim())
  .map((text) => {
    const [head = '', ...lines] = text.split('\n');
    const [record = '', facts = ''] = head.split(' = ');
    const marked = lines.map((line) => (line === '|' ? '' : line)).join('\n');
    // Cutting leaves uneven gaps, so both sides are compared with their whitespace collapsed.
    const tidy = (reply: string) => reply.replace(/\s+/g, ' ').trim();
    return {
      deeds: readDeeds(record),
      facts,
      reply: marked.replaceAll('~~', ''),
      left: tidy(marked.replace(/~~[^~]*~~/g, '')),
      tidy,
    };
  });

test('what people read of everyday replies', () => {
  // Mismatches are gathered first, so one run reports every wrong case.
  const wrong = cases.flatMap(({ deeds, facts, reply, left, tidy }) => {
    const is = tidy(shapeReply(reply, deeds));
    const told = factsOf(deeds, is).text.replaceAll('`', '');
    return [
      ...(is === left ? [] : [`${reply}\n  became ${is}\n  not    ${left}\n`]),
      ...(told === facts ? [] : [`${JSON.stringify(deeds)}\n  is told as ${told}\n  not        ${facts}\n`]),
    ];
  });
  expect(wrong.join('\n')).toBe('');
});
