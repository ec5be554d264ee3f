/**
 * How a run's status log grows: rows from the agent's events and rows that the page adds itself. A step that
 * ends takes the place of the row that told of its start.
 */
import { projectAgentActivity } from '../chat/activity.ts';
import type { StatusLogEntry } from '../chat/status-log.ts';
import { isShellTool, lower, type StatusRow } from '../prompt/status-row.ts';
import type { AgentStatusEvent } from './protocol.ts';

type Log = readonly StatusLogEntry[];

const AGENT_STATUS_LOG_CAP = 400;

// ---- from an event to a row

export function rowOfEvent({ type: _, needsContext: __, ...told }: AgentStatusEvent): StatusLogEntry {
  const isShell = isShellTool(told) || /shell|terminal/.test(lower(told.tool));
  const row = { ...told, kind: isShell ? 'shell' : lower(told.kind), isTold: true, ts: Date.now() };
  return { ...row, kind: row.kind || 'note', message: told.message || beginningOf(row) };
}

/** The line of an event that brings none, as of a step that begins; empty when its fields tell nothing. */
const beginningOf = (row: StatusRow): string =>
  projectAgentActivity({ ...row, phase: 'started' })?.text ?? '';

// ---- rows into the log

export function addEventRow(log: Log, row: StatusLogEntry): Log {
  const finished = row.status === 'loading' ? -1 : log.findLastIndex((earlier) => isFinishedBy(earlier, row));
  if (finished >= 0) return log.with(finished, { ...log[finished]!, ...row, ...keptOf(log[finished]!, row) });
  const last = log.at(-1);
  const repeatsStart = row.kind === 'turn_start' && last?.kind === 'turn_start';
  if (repeatsStart && last.message === row.message && last.status === row.status) return log;
  return addRow(log, row);
}

/** Adds a row, or renews the last one when it says the same of a step that still goes on. */
export function addRow(log: Log, row: StatusLogEntry): Log {
  const last = log.at(-1);
  const repeats =
    row.status === 'loading' &&
    last?.status === 'loading' &&
    last.message === row.message &&
    last.kind === row.kind;
  if (!repeats) return [...log, row].slice(-AGENT_STATUS_LOG_CAP);
  return log.with(-1, { ...last, ts: row.ts });
}

/** Whether the new row tells how the step of the earlier one ended. */
function isFinishedBy(earlier: StatusLogEntry, row: StatusLogEntry): boolean {
  // What a command printed and how it ended reach its row first; the event that follows says the same.
  if (earlier._inlineShell) return row.kind === 'shell' && sameText(earlier.command, row.command);
  if (earlier.status !== 'loading') return false;
  if (earlier.tool === 'connect' && (row.tool === 'connect' || row.kind === 'connect')) return true;
  switch (row.kind) {
    case 'shell':
      if (earlier.kind !== 'shell') return false;
      if (earlier.command || row.command) return sameText(earlier.command, row.command);
      return sameText(earlier.tool, row.tool);
    case 'read':
    case 'edit':
      return earlier.kind === row.kind && sameText(earlier.path, row.path);
    default:
      return (
        (row.kind !== 'note' && sameText(earlier.tool, row.tool)) ||
        (earlier.kind === row.kind && ['grep', 'list', 'web', 'tool'].includes(row.kind))
      );
  }
}

/**
 * Whether a row tells how a command ended that did not end so. Commands run on this machine or not at all, and
 * have rows of their own; what the agent says of them besides is no fact.
 */
export function isHearsay(log: Log, row: StatusLogEntry): boolean {
  if (row.kind === 'verification') return true;
  const tellsEnd = row.exitCode !== null || row.status === 'success' || row.status === 'done';
  if (!isShellTool(row) || !tellsEnd) return false;
  const own = log.findLast((earlier) => earlier._inlineShell && sameText(earlier.command, row.command));
  return own?.exitCode !== row.exitCode;
}

/** Takes out the commands that the agent has announced: they begin only once the person has agreed. */
export const withoutAnnouncedCommands = (log: Log): Log =>
  log.filter((row) => row.kind !== 'shell' || row.status !== 'loading');

const sameText = (a: string | undefined, b: string | undefined): boolean =>
  !!a?.trim() && a.trim() === b?.trim();

/** Events carry only the beginning of a command's output, and need not say how it ended; the row may know more. */
const keptOf = (earlier: StatusLogEntry, row: StatusLogEntry) => ({
  exitCode: row.exitCode ?? earlier.exitCode ?? null,
  ...((earlier.output?.length ?? 0) > (row.output?.length ?? 0) && { output: earlier.output }),
});

// ---- the end

/** `stopped` by the person is no failure. */
export type LogOutcome = 'success' | 'error' | 'stopped';

const PROGRESS = ['turn_start', 'start', 'connect', 'thought', 'narrate'];

/**
 * Closes what is still open when the run ends. A step that nobody saw end counts as done only when the run
 * went well; a command needs its exit code, however the run ended.
 */
export const finalizeAiStatusLogs = (log: Log, outcome: LogOutcome): Log =>
  log.some(({ status }) => status === 'loading')
    ? log.map((row) => (row.status === 'loading' ? closed(row, outcome) : row))
    : log;

function closed(row: StatusLogEntry, outcome: LogOutcome): StatusLogEntry {
  if (PROGRESS.includes(row.kind)) return { ...row, status: 'done' };
  if (outcome === 'stopped') {
    const message = `Stopped: ${row.command || row.message || row.path || 'the last step'}`;
    return { ...row, status: 'error', phase: 'stopped', message };
  }
  if (row.kind !== 'shell')
    return { ...row, status: outcome, ...(outcome === 'error' && { phase: 'failed' }) };
  const message = `Did not finish: ${row.command || row.message}`;
  return { ...row, status: 'error', phase: 'failed', message };
}
