/*
 * Runs status logs through the functions that turn them into a phase word, a narration line and
 * the talk lines, and through the three shell helpers. Short logs are built by hand from `row`; in
 * the shell tests each helper takes the log that the one before returned, in the order begin,
 * append, finish.
 */
import { describe, expect, it } from 'vitest';
import { collectLiveTalkLines, isAmong } from './activity.ts';
import { getAiStreamPhase, latestLiveNarrationText } from './progress.ts';
import { appendShellOutput, beginShellRow, finishShellRow, type StatusLogEntry } from './status-log.ts';

/**
 * A row is at work unless a test says otherwise, because only `loading` rows can give a phase.
 */
const row = (kind: string, more: Partial<StatusLogEntry> = {}): StatusLogEntry => ({
  kind,
  message: '',
  status: 'loading',
  ts: 0,
  ...more,
});

describe('the phase of a run', () => {
  it.each([
    ['of the newest step at work', [row('read'), row('edit', { status: 'done' }), row('narrate')], 'Reading'],
    ['of a command that runs', [row('read'), row('shell')], 'Working'],
    ['by the tool where the kind says less', [row('note', { tool: 'apply_patch' })], 'Editing'],
    ['of a change of model', [row('latency_fallback')], 'Working'],
    ['while only the reply is written', [], 'Writing'],
  ])('is that %s', (_name, log, phase) => {
    // The log is searched from its end. In the first case `narrate` has no phase and the edit is
    // done, so the older read answers. The empty log gives Writing only because a reply exists
    // here.
    expect(getAiStreamPhase(log, true)).toBe(phase);
  });

  it('is told in words', () => {
    expect(latestLiveNarrationText([row('shell', { command: 'make' })], true)).toBe('Running make');
    expect(latestLiveNarrationText([], false)).toBe('Thinking…');
  });
});

it('tells each thing once, and not again in the reply', () => {
  const log = [
    row('read', { path: 'a.py', status: 'done' }),
    row('read', { path: 'A.py', status: 'done' }),
    row('shell', { command: 'make', status: 'success', exitCode: 0 }),
  ];
  const lines = collectLiveTalkLines(log, true, '').map(({ text }) => text);
  expect(lines).toEqual(['Reading a.py', 'Completed make — exit 0']);
  // Letter case and spacing do not matter in the comparison, and an empty text is never among the
  // lines.
  expect(['reading   a.py\n', 'Fine.', ''].map(isAmong(lines))).toEqual([true, false, false]);
});

describe('the row of a shell command', () => {
  it('takes the place of the row that waits for it, then output and outcome', () => {
    let log: readonly StatusLogEntry[] = appendShellOutput(
      [row('shell', { message: 'Running make' })],
      'lost',
    );
    log = beginShellRow(log, ' make ');
    log = appendShellOutput(log, 'x'.repeat(60_000));
    log = finishShellRow(log, { ok: false, exit_code: 2 });
    // A match on one element also fixes the length, so the waiting row was replaced and not joined
    // by a second one.
    expect(log).toMatchObject([{ command: 'make', status: 'error', phase: 'failed', exitCode: 2 }]);
    expect(log[0]!.output).toHaveLength(50_000);
  });

  it('never takes what belongs to a later command', () => {
    // A null exit code still ends the first command, so the later output must go to the second.
    let log = finishShellRow(beginShellRow([], 'one'), { ok: true, exit_code: null });
    log = finishShellRow(appendShellOutput(beginShellRow(log, 'two'), 'out'), { ok: true, exit_code: 0 });
    expect(log).toMatchObject([
      { command: 'one', output: '', exitCode: null },
      { command: 'two', output: 'out', exitCode: 0 },
    ]);
  });

  it('gives what was printed to the line of its command, as one reads it', () => {
    // This makes 18,000 characters of lines, more than the 10,000 that may be shown, so the start
    // is cut and the failure at the end stays.
    const said = `${'x\n'.repeat(9000)}\x1b[31m1 failed\x1b[0m, DB_PASSWORD=hunter22\r\n`;
    let log = finishShellRow(appendShellOutput(beginShellRow([], 'make'), said), { ok: false, exit_code: 2 });
    log = finishShellRow(beginShellRow(log, 'true'), { ok: true, exit_code: 0 });
    const told = row('shell', { output: 'only told', message: 'ls' });
    // Neither the command without output nor the row that has output but no command may give a
    // printed line.
    const lines = collectLiveTalkLines([...log, told], true, '').filter(({ printed }) => printed);
    expect(lines).toMatchObject([{ text: 'make failed — exit 2', outcome: 'failed' }]);
    const text = lines[0]!.printed;
    expect(text).toMatch(/^…\nx\n[\s\S]*x\n1 failed, DB_PASSWORD=\[REDACTED\]$/);
    expect(text.length).toBeLessThanOrEqual(10_000);
  });
});
