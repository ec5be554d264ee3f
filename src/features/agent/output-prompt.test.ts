/*
 * Follows one question about some output through both of its uses: the subject, which gives the
 * title, chat name and mode, and the prompt text. A table covers how exit code, state and printed
 * words together choose these. The remaining tests look at what of the output reaches the prompt:
 * its end, with secrets replaced even where the cut has removed what marks them as such.
 */
import { expect, test } from 'vitest';
import { chatNameOf, modeOf, titleOf } from '../prompt/subject.ts';
import { buildAskQavPromptFromOutput, type OutputQuestion, subjectOf } from './output-prompt.ts';

/**
 * Has no exit code, so a row that adds none is judged by its output, and `ok` holds no sign of
 * failure.
 */
const run: OutputQuestion = {
  kind: 'run',
  state: 'ended',
  output: 'ok',
  runtime: 'python',
  targetPath: '/w/src/main.py',
};
/**
 * Partial, as it is laid over `run` together with the output of a row.
 */
const debug: Partial<OutputQuestion> = {
  kind: 'debug',
  state: 'paused',
  paused: { file: '/w/main.py', line: 4 },
};

// Each row: its name, what differs from `run`, then the expected title, chat name, mode and a
// phrase of the prompt. The first row prints "Error: none" and still counts as good, because exit
// code 0 outweighs the text.
test.each<[string, Partial<OutputQuestion>, string, string, string, string]>([
  [
    'a good run, whatever it prints',
    { exitCode: 0, output: '12 passed, 0 failed\nError: none' },
    'Ask QAV to summarize this successful run · main.py (python)',
    'main.py ran',
    'ask',
    'Summarize this successful QAV IDE run only.',
  ],
  [
    'a bad one',
    { exitCode: 139 },
    'Ask QAV about this failed run · main.py (exit 139)',
    'main.py failed',
    'agent',
    'it FAILED',
  ],
  [
    'one that did not compile',
    { output: '[error] a.c:1:2' },
    'Ask QAV about this failed run · main.py',
    'main.py failed',
    'agent',
    'it FAILED',
  ],
  [
    'one that goes on',
    { state: 'running' },
    'Ask QAV about this running program · main.py',
    'main.py running',
    'ask',
    'the program is still running',
  ],
  [
    'one that hung',
    { state: 'stopped' },
    'Ask QAV about this stopped run · main.py',
    'main.py stopped',
    'ask',
    'I have stopped it',
  ],
  [
    'one that was stopped for its errors',
    { state: 'stopped', output: 'Error: no port' },
    'Ask QAV about this stopped run · main.py',
    'main.py stopped',
    'agent',
    'it FAILED',
  ],
  [
    'a pause',
    { ...debug, output: '0 failed' },
    'Ask QAV about this debug pause · main.py',
    'main.py paused',
    'debug',
    'I paused a debug session',
  ],
  [
    'a debug failure',
    { ...debug, output: 'Traceback' },
    'Ask QAV about this debug failure · main.py',
    'main.py paused',
    'debug',
    'Diagnose this debug/run failure',
  ],
  [
    'a debug session that has ended well',
    { kind: 'debug', exitCode: 0 },
    'Ask QAV about this debug session · main.py (exit 0)',
    'main.py ran',
    'ask',
    'Summarize this successful QAV IDE run only.',
  ],
  [
    'one that has not paused',
    { kind: 'debug', state: 'running' },
    'Ask QAV about this debug session · main.py',
    'main.py running',
    'ask',
    'the program is still running',
  ],
])('%s', (_, change, title, name, mode, words) => {
  // The fields of the row win over those of `run`.
  const question = { ...run, ...change };
  const subject = subjectOf(question);
  expect([titleOf(subject), chatNameOf(subject), modeOf(subject)]).toEqual([title, name, mode]);
  // One phrase is enough to tell which template was chosen.
  expect(buildAskQavPromptFromOutput(question)).toContain(words);
});

test('it holds the end of the output, and no secret, even one that begins before that', () => {
  // The last 8,000 characters are the 7,998 x and the two before them, `r2`, so the cut falls
  // inside the password. Scrubbing just that tail would miss it, as `password=` lies before the
  // cut.
  const output = `start${'.'.repeat(20_000)} password=hunter2${'x'.repeat(7_998)}`;
  const prompt = buildAskQavPromptFromOutput({ ...run, output, exitCode: 1 });
  expect(prompt).toContain(
    '\n\nRuntime: python\nTarget: /w/src/main.py\nFile: main.py\nExit code: 1\n\nOutput:\n```\n',
  );
  // `start` proves that the beginning is gone, the other two that no piece of the value is left;
  // the x run on from the password without a gap and belong to it.
  expect(prompt).not.toMatch(/start|xxx|hunter/);
});

test('nor the passwords of a long table, whose head alone tells which column they are', () => {
  // The rows come to about 14,000 characters, so the line with the column names falls outside the
  // 8,000 that are sent.
  const rows = Array.from({ length: 900 }, (_, at) => `ann${at};Apple${at}`);
  const output = `user;password\n${rows.join('\n')}\nZeroDivisionError`;
  const prompt = buildAskQavPromptFromOutput({ ...run, output, exitCode: 1 });
  // The last row keeps its first column, and the error after the table stays readable.
  expect(prompt).toContain('\nann899;[REDACTED]\nZeroDivisionError\n');
  expect(prompt).not.toContain('Apple');
});

// The last row is the counterpart: `token` and `KEY` occur in its names, yet it has to pass
// unchanged.
test.each([
  ['DB_PASSWORD=hunter2 PORT=8080', 'DB_PASSWORD=[REDACTED] PORT=8080'],
  [`{"AWS_SECRET_KEY": "hunter2", "N": 1}`, `{"AWS_SECRET_KEY": "[REDACTED]", "N": 1}`],
  [`cloned with ghp_${'a1'.repeat(18)}@host`, 'cloned with [REDACTED_API_KEY]@host'],
  ['unexpected_token: else; MAX_KEY=12', 'unexpected_token: else; MAX_KEY=12'],
])('of an environment that a program prints, no secret goes along: %s', (output, sent) => {
  // The fence before and the line break after pin the whole output, not just a part of it.
  expect(buildAskQavPromptFromOutput({ ...run, output, exitCode: 1 })).toContain(`\n\`\`\`\n${sent}\n`);
});
