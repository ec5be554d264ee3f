/** Reads the everyday turns of `src/features/changes/turns.txt`, which says itself how it is written. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FileActionRecord } from '../src/features/changes/actions.ts';
import type { ComposerMode } from '../src/features/prompt/modes.ts';

/**
 * Turns a text of blocks, parted by blank lines, into records. `readTurns` drops the blocks that
 * hold nothing but `#` lines and gives the others to `readTurn`, which takes the lines before the
 * first indented key as the prompt and the rest as one fact per line. An unknown key throws, so a
 * slip in the text does not pass unnoticed.
 */
export interface Turn {
  readonly prompt: string;
  readonly earlier: readonly string[];
  readonly mode: ComposerMode;
  readonly files: readonly string[];
  readonly actions: readonly FileActionRecord[];
  readonly reply: string;
  /** "style.css: written", in the order of the changes. */
  readonly expected: readonly string[];
}

const TYPES: Record<string, string> = {
  new: 'create_file',
  edit: 'apply_edit',
  rewrite: 'write_full_file',
  delete: 'delete_file',
  empty: 'write_full_file',
};

function readTurn(text: string): Turn {
  const lines = text.split('\n').filter((line) => !line.startsWith('#'));
  const start = lines.findIndex((line) => /^ {2}[a-z]+:? /.test(line));
  // A lone `|` stands for an empty line of the prompt, since a really empty one would end the
  // block. Without a key line the whole block is prompt.
  const prompt = lines.slice(0, start < 0 ? undefined : start).map((line) => (line === '|' ? '' : line));
  const turn = { earlier: [] as string[], files: [] as string[], actions: [] as FileActionRecord[] };
  const expected: string[] = [];
  let mode: ComposerMode = 'agent';
  let reply = '';
  for (const line of start < 0 ? [] : lines.slice(start)) {
    const [, key = '', value = ''] = /^ {2}([a-z]+):? (.*)$/.exec(line) ?? [];
    const path = value.replace(/: [^:]*$/, '');
    // Turned round: the `before` line written last comes first in `earlier`.
    if (key === 'before') turn.earlier.unshift(value);
    else if (key === 'mode') mode = value as ComposerMode;
    else if (key === 'there') turn.files.push(...value.split(', '));
    else if (key !== 'text' && !TYPES[key]) throw new Error(`Not understood: ${line}`);
    else {
      if (!value.endsWith(': none')) expected.push(value);
      if (key === 'text') reply += `### ${path}\n\`\`\`\ntext\n\`\`\`\n`;
      if (TYPES[key]) turn.actions.push({ type: TYPES[key], path, content: key === 'empty' ? '' : 'text\n' });
      // A file that is not `new` was there before its change.
      if (TYPES[key] && key !== 'new') turn.files.push(path);
    }
  }
  return { ...turn, prompt: prompt.join('\n'), mode, reply, expected };
}

const FILE = join(import.meta.dirname, '../src/features/changes/turns.txt');

export const readTurns = (): Turn[] =>
  readFileSync(FILE, 'utf8')
    .split(/\n{2,}/)
    .map((text) => text.trimEnd())
    .filter((text) => !/^(?:#.*\n?)*$/.test(text))
    .map(readTurn);
