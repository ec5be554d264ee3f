import { expect, test } from 'vitest';
import { formatAskQavPromptForDisplay, isAskQavRunFailurePrompt, isAskQavRunPrompt } from './ask-output.ts';
import { buildAskQavPromptFromOutput, type OutputQuestion } from './output-prompt.ts';

const run: OutputQuestion = { kind: 'run', output: 'ok', runtime: 'python', targetPath: '/w/src/main.py' };
const debug: OutputQuestion = { ...run, kind: 'debug', paused: { file: '/w/src/main.py', line: 4 } };

test.each<[string, Partial<OutputQuestion> & { kind: 'run' | 'debug' }, string, boolean]>([
  [
    'a good run, whatever it prints',
    { kind: 'run', exitCode: 0, output: '12 passed, 0 failed\nError: none' },
    'Ask QAV to summarize this successful run · main.py (python)',
    false,
  ],
  ['a bad one', { kind: 'run', exitCode: 139 }, 'Ask QAV about this failed run · main.py (exit 139)', true],
  [
    'one that did not compile',
    { kind: 'run', output: '[error] a.c:1:2' },
    'Ask QAV about this failed run · main.py',
    true,
  ],
  ['a pause', { kind: 'debug', output: '0 failed' }, 'Ask QAV about this debug pause · main.py', false],
  [
    'a debug failure',
    { kind: 'debug', output: 'Traceback' },
    'Ask QAV about this debug failure · main.py',
    true,
  ],
])('%s', (_, change, label, isFailure) => {
  const prompt = buildAskQavPromptFromOutput({ ...(change.kind === 'run' ? run : debug), ...change });
  expect(isAskQavRunPrompt(prompt)).toBe(true);
  expect(isAskQavRunFailurePrompt(prompt)).toBe(isFailure);
  expect(formatAskQavPromptForDisplay(prompt)).toBe(label);
});

test('it holds the end of the output, and no secret, even one that begins before that', () => {
  const output = `start${'.'.repeat(20_000)} password=hunter2${'x'.repeat(7_998)}`;
  const prompt = buildAskQavPromptFromOutput({ ...run, output, exitCode: 1 });
  expect(prompt).toContain(
    '\n\nRuntime: python\nTarget: /w/src/main.py\nFile: main.py\nExit code: 1\n\nOutput:\n```\n',
  );
  expect(prompt).not.toMatch(/start|xxx|hunter/);
});

test.each([
  ['DB_PASSWORD=hunter2 PORT=8080', 'DB_PASSWORD=[REDACTED] PORT=8080'],
  [`{"AWS_SECRET_KEY": "hunter2", "N": 1}`, `{"AWS_SECRET_KEY": "[REDACTED]", "N": 1}`],
  [`cloned with ghp_${'a1'.repeat(18)}@host`, 'cloned with [REDACTED_API_KEY]@host'],
  ['unexpected_token: else; MAX_KEY=12', 'unexpected_token: else; MAX_KEY=12'],
])('of an environment that a program prints, no secret goes along: %s', (output, sent) => {
  expect(buildAskQavPromptFromOutput({ ...run, output, exitCode: 1 })).toContain(`\n\`\`\`\n${sent}\n`);
});
