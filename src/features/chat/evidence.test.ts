/*
 * Pins which shell commands count as checks and what a tracker concludes from the steps it
 * observes. Steps are fed in as rows, usually a start and then an end, and the state tells the
 * verdict on the check apart from the plain fate of the terminal command. Each test that needs a
 * tracker creates its own, so nothing carries over between them.
 */
import { expect, test } from 'vitest';
import { createVerificationEvidenceTracker, isVerificationCommand } from './evidence.ts';

const shell = { tool: 'run_terminal_command', kind: 'shell' };
const started = (command: string) => ({ ...shell, phase: 'started', status: 'loading', command });
/**
 * Only the number 0 gives the status "success"; the string "0" gives "error", which lets a test
 * show that the exit code outweighs the status.
 */
const finished = (command: string, exit_code: number | string) => ({
  ...shell,
  phase: 'finished',
  status: exit_code === 0 ? 'success' : 'error',
  command,
  exit_code,
});

// A check counts only when its failure would show in the exit code of the whole line. "npm test &&
// echo done" keeps a failure, whereas "; echo done", "|| true" and a pipe into tail replace it,
// and "&" does not wait for it. A pipe within quotes is just an argument.
test.each([
  ['cd app && npm test', true],
  ['cd "my app"; CI=true npm test', true],
  ['FOO=1 BAR=2 pytest -q', true],
  ['cd a; cd b && X= npm test', true],
  ['npx prettier --check .', true],
  ['npm run test:unit', true],
  ['tsc --noEmit', true],
  ['node --check src/app.js', true],
  ['docker compose run web phpunit', true],
  ['make \\\n  check', true],
  ['npm run build; npm test 2>&1 && echo done;', true],
  ['pytest -k "a | b"', true],
  ['npm test 2>&1 | tail -5', false],
  ['npm test || true', false],
  ['npm test; echo done', false],
  ['npm test &', false],
  ['cat contest.js', false],
  ['npm run dev', false],
  ['npm run build-prod', false],
  ['npm install && npm test', false],
  ['tsc --init', false],
  ['tsc --help', false],
  ['git diff', false],
  ['prettier --write .', false],
  ['', false],
])('%j is a check: %s', (command, isCheck) => {
  expect(isVerificationCommand(command)).toBe(isCheck);
});

test.each([
  [0, 'verification_passed', 'terminal_finished'],
  ['0', 'verification_passed', 'terminal_finished'],
  [2, 'verification_failed', 'terminal_failed'],
])('a check that ends with exit code %j: %s', (exitCode, status, terminal) => {
  const evidence = createVerificationEvidenceTracker();
  expect(evidence.observe(started('npm test')).status).toBe('verification_running');
  // The doubled space must not open a second attempt: the end is matched to the start as "npm
  // test".
  const state = evidence.observe(finished('npm  test', exitCode));
  expect(state).toMatchObject({ status, command: 'npm test', exit_code: Number(exitCode) });
  expect(state.terminal.status).toBe(terminal);
  expect(state.attempts).toHaveLength(1);
  expect(evidence.isVerified()).toBe(status === 'verification_passed');
});

// An install does finish in the terminal but verifies nothing, and a row from another tool is
// ignored even with a check's command and exit code 0.
test('no other command, tool or open end proves anything', () => {
  const evidence = createVerificationEvidenceTracker();
  evidence.observe(started('npm install'));
  expect(evidence.observe(finished('npm install', 0)).terminal.status).toBe('terminal_finished');
  evidence.observe({
    tool: 'read_lints',
    kind: 'read',
    status: 'success',
    command: 'npm test',
    exit_code: 0,
  });
  expect(evidence.getState().status).toBe('verification_not_run');

  evidence.observe(started('npm test'));
  // Number(' ') is 0 in JavaScript, so a blank exit code must not be converted and taken for a
  // pass.
  evidence.observe({ ...shell, status: 'success', command: 'npm test', exit_code: ' ' });
  // The end of another command leaves the running check open.
  evidence.observe(finished('npm install', 0));
  expect(evidence.getState().status).toBe('verification_running');
});

// Declining and aborting both close the attempt without a verdict or exit code; user_denied tells
// them apart. Either can be recognised from the message or detail alone.
test.each([
  ['declined', { user_denied: true, phase: 'failed' }, true],
  ['declined, by its message', { phase: 'failed', message: 'Skipped command (declined): npm test' }, true],
  ['aborted before it ran', { phase: 'failed', status: 'error', flush_failed: true, exit_code: null }, false],
  ['aborted, by its reason', { status: 'error', detail: 'flush_threw' }, false],
])('a check that was %s neither passed nor failed', (_, end, user_denied) => {
  const evidence = createVerificationEvidenceTracker();
  evidence.observe(started('npm test'));
  const state = evidence.observe({ ...shell, command: 'npm test', ...end });
  expect(state).toMatchObject({ status: 'verification_not_run', user_denied, exit_code: null });
  expect(state.attempts).toMatchObject([{ status: 'verification_not_run', user_denied, exit_code: null }]);
  expect(state.terminal).toMatchObject({ status: 'terminal_failed', user_denied });
});

// With no start observed, the refusal is logged only as a terminal event, and the earlier pytest
// pass stands.
test('a check declined before it started is no attempt, and takes back nothing that was proved', () => {
  const evidence = createVerificationEvidenceTracker();
  evidence.observe(finished('pytest', 0));
  const state = evidence.observe({ ...shell, phase: 'failed', user_denied: true, command: 'npm test' });
  expect(state).toMatchObject({ status: 'verification_passed', command: 'pytest' });
  expect(state.attempts).toHaveLength(1);
  expect(state.terminal_events.at(-1)).toMatchObject({ phase: 'denied', command: 'npm test' });
});

test('only the last 40 shell steps are kept, and a caller cannot change them', () => {
  const evidence = createVerificationEvidenceTracker();
  // The loop runs 41 times, so "ls 0" is pushed out and "ls 1" becomes the oldest.
  for (let i = 0; i <= 40; i++) evidence.noteShellStarted(`ls ${i}`);
  const events = evidence.getState().terminal_events;
  expect(events.map((event) => event.command)).toEqual(Array.from({ length: 40 }, (_, i) => `ls ${i + 1}`));
  // Emptying the returned array must leave the tracker's own list whole.
  events.length = 0;
  expect(evidence.getState().terminal_events).toHaveLength(40);
});

// An empty object keeps the context, a new prompt drops the old changed paths, and no argument
// clears both. Paths are kept with forward slashes and without empty entries.
test('a new run keeps only the context that still holds', () => {
  const evidence = createVerificationEvidenceTracker({
    promptText: 'fix it',
    changedPaths: ['src\\a.py', ''],
  });
  evidence.observe(finished('pytest', 0));
  expect(evidence.reset({})).toMatchObject({
    status: 'verification_not_run',
    context: { promptText: 'fix it', changedPaths: ['src/a.py'] },
  });
  expect(evidence.reset({ promptText: 'next' }).context).toEqual({ promptText: 'next', changedPaths: [] });
  expect(evidence.reset().context).toEqual({ promptText: '', changedPaths: [] });
});
