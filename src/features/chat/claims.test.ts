/** Runs the replies of `replies.txt` against what their turns did. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import { type CommandRun, type Deeds, factsOf } from './facts.ts';
import { shapeReply } from './reply.ts';

function readDeeds(text: string): Deeds {
  const commands: CommandRun[] = [];
  const writes: Deeds['writes'][number][] = [];
  let proposed = 0;
  for (const [at, step] of text.split('; ').entries()) {
    const [, verb, count] = /^(wrote|offered) (\d+)$/.exec(step) ?? [];
    const [, command = '', code = ''] = /^(.+) -> (\w+)$/.exec(step) ?? [];
    if (verb === 'wrote')
      writes.push({
        files: Array.from({ length: Number(count) }, (_, n) => `${n}`),
        at: at + 1,
        isUndone: false,
      });
    else if (verb) proposed = Number(count);
    else if (command) commands.push({ command, exitCode: code === 'no' ? null : Number(code), at: at + 1 });
  }
  return { commands, writes, proposed, isOpen: true };
}

const cases = readFileSync(join(import.meta.dirname, 'replies.txt'), 'utf8')
  .split(/\n{2,}/)
  .map((text) => text.replace(/^#.*\n?/gm, ''))
  .filter((text) => text.includes(' = '))
  .map((text) => {
    const [head = '', ...lines] = text.split('\n');
    const [record = '', facts = ''] = head.split(' = ');
    const marked = lines.map((line) => (line === '|' ? '' : line)).join('\n');
    const tidy = (reply: string) => reply.replace(/\s+/g, ' ').trim();
    return {
      deeds: readDeeds(record),
      facts,
      reply: marked.replaceAll('~~', ''),
      left: tidy(marked.replace(/~~[^~]*~~/g, '')),
      tidy,
    };
  });

test('there are enough replies', () => expect(cases.length).toBeGreaterThan(140));

test('what people read of everyday replies', () => {
  const wrong = cases.flatMap(({ deeds, facts, reply, left, tidy }) => {
    const is = tidy(shapeReply(reply, deeds));
    const told = factsOf(deeds).text.replaceAll('`', '');
    return [
      ...(is === left ? [] : [`${reply}\n  became ${is}\n  not    ${left}\n`]),
      ...(told === facts ? [] : [`${JSON.stringify(deeds)}\n  is told as ${told}\n  not        ${facts}\n`]),
    ];
  });
  expect(wrong.join('\n')).toBe('');
});
