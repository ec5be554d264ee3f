/** What a person reads of the replies of `replies.txt`: every word, and below them what their turns did. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import { type CommandRun, type Deeds, factsOf } from './facts.ts';
import { shapeReply } from './reply.ts';

/**
 * Parses a record such as "wrote 2; npm test -> 0", whose steps are parted by "; ". A step that
 * fits no form throws, so that a misspelt record cannot pass for an empty one.
 */
function readDeeds(text: string): Deeds {
  const commands: CommandRun[] = [];
  const writes: Deeds['writes'][number][] = [];
  const others = { offered: 0, dismissed: 0 };
  for (const [step, told] of text.split('; ').entries()) {
    // The position stands in for the time: in "npm test -> 0; wrote 1" the write (2) comes after
    // the run (1), which makes that run old.
    const at = step + 1;
    const [, verb, count] = /^(wrote|undone|offered|dismissed) (\d+)$/.exec(told) ?? [];
    const [, command = '', code = ''] = /^(.+) -> (\w+)$/.exec(told) ?? [];
    if (verb === 'wrote' || verb === 'undone') {
      // Names start again at 0 in each step, so "wrote 2; wrote 3" touches three different files,
      // not five.
      const files = Array.from({ length: Number(count) }, (_, file) => `${verb} ${file}`);
      writes.push({ files, at, isUndone: verb === 'undone' });
    } else if (verb === 'offered' || verb === 'dismissed') others[verb] = Number(count);
    else if (command) {
      const end = code === 'no' ? 'declined' : code === 'stopped' ? 'did not finish' : Number(code);
      commands.push({ command, end, at });
    } else if (told !== 'nothing') throw new Error(`Not understood: ${told}`);
  }
  return { commands, writes, ...others };
}

/**
 * Blank lines part the cases, so an empty line within a reply is written as "|".
 */
const cases = readFileSync(join(import.meta.dirname, 'replies.txt'), 'utf8')
  .split(/\n{2,}/)
  .map((text) => text.replace(/^#.*\n?/gm, ''))
  .filter((text) => text.trim())
  .map((text) => {
    const [head = '', ...lines] = text.split('\n');
    const [record = '', facts = ''] = head.split(' = ');
    const reply = lines.map((line) => (line === '|' ? '' : line)).join('\n');
    return { deeds: readDeeds(record), facts, reply };
  });

test('what people read of everyday replies', () => {
  // Gathers the mismatches of all cases, so that one failure shows them together.
  const wrong = cases.flatMap(({ deeds, facts, reply }) => {
    const is = shapeReply(reply);
    const told = factsOf(deeds).text;
    return [
      ...(is === reply.trim() ? [] : [`${reply}\n  became ${is}\n`]),
      ...(told === facts ? [] : [`${JSON.stringify(deeds)}\n  is told as ${told}\n  not        ${facts}\n`]),
    ];
  });
  expect(wrong.join('\n')).toBe('');
});

test('a long command is known by its beginning, and stands by itself', () => {
  const command = `node -e "\`x\`${'x()\n'.repeat(99)}"`;
  const { parts } = factsOf({
    commands: [{ command, end: 0, at: 1 }],
    writes: [],
    offered: 0,
    dismissed: 0,
  });
  // 12 characters are spelled out here and 28 more follow before the cut at 40; the s flag lets
  // the dot match the line breaks among them.
  const code = expect.stringMatching(/^node -e "`x`.{25,31}…$/s);
  expect(parts).toEqual(['No direct edits', ' · ', { code }, ' ran']);
});
