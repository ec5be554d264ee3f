/**
 * A run's status log: one row for each thing that the agent or the page did, oldest first. Here are the row and
 * the rules of the row of a shell command, which grows while the command runs.
 */
import { asName, counted } from '../../text.ts';
import { linesOnScreen, stripAnsiSequences } from '../processes/output.ts';
import type { StatusRow } from '../prompt/status-row.ts';
import { scrubText } from '../secrets/texts.ts';

export interface StatusLogEntry extends StatusRow {
  message: string;
  status: 'loading' | 'success' | 'error' | 'done';
  kind: string;
  /** When the row was made or last changed, in ms since the epoch. */
  ts: number;
  output?: string;
  /** What the page itself has to say below its line, folded. */
  details?: string;
  /** The row of a command that the agent runs in a shell: it alone takes output and outcome. */
  _inlineShell?: boolean;
}

type Log = readonly StatusLogEntry[];

const MOST_NAMED = 3;

/** A step that names files, as those that were sent, and what else; many of them stand below its line. */
export function filesStep(
  what: string,
  paths: readonly string[],
  others: readonly string[] = [],
): StatusLogEntry {
  const isLong = paths.length > MOST_NAMED;
  const names = [...(isLong ? [counted(paths.length, 'file')] : paths.map(asName)), ...others];
  const message = `${what}: ${names.join(', ')}`;
  return {
    message,
    status: 'done',
    kind: 'tool',
    ts: Date.now(),
    ...(isLong && { details: paths.join('\n') }),
  };
}

/** How much of a command's output a row keeps, from its end. */
const MAX_OUTPUT = 50_000;

const replaceAt = (log: Log, at: number, change: Partial<StatusLogEntry>): Log =>
  at < 0 ? log : log.with(at, { ...log[at]!, ...change, ts: Date.now() });

/** The command has started: its waiting row becomes the live one, or it gets a new row. */
export function beginShellRow(log: Log, command: string): Log {
  const text = command.trim();
  if (!text) return log;
  const live = {
    command: text,
    detail: text,
    message: text,
    tool: 'run_terminal_command',
    phase: 'running',
    _inlineShell: true,
  };
  const waiting = log.findLastIndex((row) => row.kind === 'shell' && row.status === 'loading');
  if (waiting >= 0) return replaceAt(log, waiting, { ...live, output: log[waiting]!.output ?? '' });
  return [...log, { ...live, kind: 'shell', status: 'loading', output: '', ts: Date.now() }];
}

/** Output before any command has started is dropped. */
export function appendShellOutput(log: Log, chunk: string): Log {
  if (!chunk) return log;
  const running = log.findLastIndex((row) => row._inlineShell && row.status === 'loading');
  return replaceAt(log, running, { output: ((log[running]?.output ?? '') + chunk).slice(-MAX_OUTPUT) });
}

export interface ShellOutcome {
  ok: boolean;
  exit_code: number | null;
}

export function finishShellRow(log: Log, { ok, exit_code: exitCode }: ShellOutcome): Log {
  const latest = log.findLastIndex((row) => row._inlineShell);
  return replaceAt(log, latest, {
    status: ok ? 'success' : 'error',
    phase: ok ? 'finished' : 'failed',
    exitCode,
  });
}

/** So much of what a command has printed shows and is kept, in characters. */
const MOST_SHOWN = 10_000;
const printed = new WeakMap<StatusLogEntry, string>();

/** What stands below a line: what a command has printed, as one reads it, without colours and secrets, and of a long text the end. */
export function printedBy(row: StatusLogEntry): string {
  if (row.details) return row.details;
  if (!row._inlineShell || !row.output) return '';
  let text = printed.get(row);
  if (text === undefined) {
    const lines = linesOnScreen(stripAnsiSequences(row.output)).join('\n').trimEnd();
    text = endOf(scrubText(lines));
    printed.set(row, text);
  }
  return text;
}

/** Whole lines, where there are several. */
function endOf(text: string): string {
  if (text.length <= MOST_SHOWN) return text;
  const end = text.slice(2 - MOST_SHOWN);
  return `…\n${end.slice(end.indexOf('\n') + 1)}`;
}
