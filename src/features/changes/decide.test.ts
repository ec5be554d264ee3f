/** Runs the everyday turns of `turns.txt`. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ComposerMode } from '../prompt/modes.ts';
import { readWish } from '../prompt/wish.ts';
import type { FileActionRecord } from './actions.ts';
import {
  type Asked,
  beginMissing,
  type Decision,
  decideChanges,
  filesInReply,
  type Project,
} from './decide.ts';

interface Turn {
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
  const prompt = lines.slice(0, start < 0 ? undefined : start).map((line) => (line === '|' ? '' : line));
  const turn = { earlier: [] as string[], files: [] as string[], actions: [] as FileActionRecord[] };
  const expected: string[] = [];
  let mode: ComposerMode = 'agent';
  let reply = '';
  for (const line of start < 0 ? [] : lines.slice(start)) {
    const [, key = '', value = ''] = /^ {2}([a-z]+):? (.*)$/.exec(line) ?? [];
    const path = value.replace(/: [^:]*$/, '');
    if (key === 'before') turn.earlier.unshift(value);
    else if (key === 'mode') mode = value as ComposerMode;
    else if (key === 'there') turn.files.push(...value.split(', '));
    else {
      if (!value.endsWith(': none')) expected.push(value);
      if (key === 'text') reply += `### ${path}\n\`\`\`\ntext\n\`\`\`\n`;
      if (TYPES[key])
        turn.actions.push({ type: TYPES[key], path, file: path, content: key === 'empty' ? '' : 'text\n' });
      if (TYPES[key] && key !== 'new') turn.files.push(path);
    }
  }
  return { ...turn, prompt: prompt.join('\n'), mode, reply, expected };
}

const project = (files: readonly string[]): Project => ({
  placeOf: (path) => (/^(?:\/|\.\.)/.test(path) ? null : path),
  exists: (place) => files.some((file) => `${file}/`.startsWith(`${place.replace(/\/$/, '')}/`)),
  hasFile: (name) => files.some((file) => `/${file}`.endsWith(`/${name}`)),
});

const turns = readFileSync(join(import.meta.dirname, 'turns.txt'), 'utf8')
  .split(/\n{2,}/)
  .map((text) => text.trimEnd())
  .filter((text) => !/^(?:#.*\n?)*$/.test(text))
  .map(readTurn);

const told = ({ action, outcome, why }: Decision) => {
  const reason = why.replace(/ in your prompt$| — .*$/, '');
  return `${action.path}: ${[outcome, reason].filter(Boolean).join(', ')}`;
};

function outcomeOf({ prompt, earlier, mode, files, actions, reply }: Turn, autoApply = true): string[] {
  const asked: Asked = {
    wish: readWish(prompt, earlier),
    gate: { mode },
    project: project(files),
    autoApply,
  };
  const sent = actions.length ? actions : filesInReply(reply, asked);
  return [...decideChanges(sent, asked), ...beginMissing(sent, asked)].map(told);
}

test('there are enough turns', () => expect(turns.length).toBeGreaterThan(200));

test('what becomes of the changes of everyday turns', () => {
  const wrong = turns.flatMap((turn) => {
    const [is, should] = [outcomeOf(turn).join('\n  '), turn.expected.join('\n  ')];
    return is === should ? [] : `${turn.prompt}\n  ${is}\n  should be\n  ${should}\n`;
  });
  expect(wrong.join('\n')).toBe('');
});

test('whoever wants to review changes of existing files loses nothing else by it', () => {
  const wrong = turns.filter((turn) => {
    const reviewed = outcomeOf(turn, false);
    return outcomeOf(turn).some((outcome, at) => {
      const isLess = reviewed[at] === outcome.replace(/: written\b/, ': offered');
      return reviewed[at] !== outcome && !isLess;
    });
  });
  expect(wrong.map(({ prompt }) => prompt)).toEqual([]);
});

test('one change in two forms is one change', () => {
  const asked = {
    wish: readWish('fix a.py'),
    gate: { mode: 'agent' },
    project: project(['a.py']),
    autoApply: true,
  } as const;
  const edit = (from: string, to: string) => ({
    type: 'apply_edit',
    file: 'a.py',
    original_snippet: from,
    new_snippet: to,
  });
  const whole = { type: 'write_full_file', path: 'a.py', content: 'x = 2\n' };
  const left = decideChanges([edit('1', '2'), whole, edit('1', '2'), edit('x', 'y')], asked);
  expect(left.map(({ action }) => action)).toEqual([whole, edit('x', 'y')]);
});
