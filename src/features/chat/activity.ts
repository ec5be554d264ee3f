/**
 * The live feed of an agent turn: one line for each thing that really happened, told from the rows of the status
 * log. Nothing is narrated that no row reports.
 */
import { ENDED, isShellTool, lower, type StatusRow } from '../prompt/status-row.ts';
import { printedBy, type StatusLogEntry } from './status-log.ts';

export interface ActivityLine {
  readonly text: string;
  /** Declined or stopped is neither done nor failed, and what the agent says in words of its own proves nothing. */
  readonly outcome: 'done' | 'failed' | 'skipped' | 'said';
}

/** The text in at most so many characters, the last of them "…" when it was cut. */
function cut(text: string | undefined, limit: number): string {
  const trimmed = text?.trim() ?? '';
  return trimmed.length > limit ? `${trimmed.slice(0, limit - 1)}…` : trimmed;
}

/** A row's fields in the form in which lines are made of them. */
function readRow(row: StatusRow) {
  return {
    kind: lower(row.kind),
    tool: lower(row.tool),
    phase: lower(row.phase),
    status: lower(row.status),
    path: cut(row.path, 120),
    command: cut(row.command || row.detail, 120),
    query: cut(row.query || row.detail, 80),
    exitCode: row.exitCode ?? null,
    message: cut(row.message, 200),
    fileExisted: row.fileExisted === true,
  };
}

type Reading = ReturnType<typeof readRow>;

/** How one row reads in the feed; null when it has nothing to tell. */
export function projectAgentActivity(row: StatusRow): ActivityLine | null {
  const reading = readRow(row);
  const text = row.phase === 'stopped' ? reading.message : wordingOf(row, reading);
  if (!text) return null;
  const isSaid = row.isTold && wordingOf(row, { ...reading, message: '' }) !== text;
  const isSkipped = row.user_denied || row.phase === 'stopped';
  return { text, outcome: isSkipped ? 'skipped' : hasFailed(reading) ? 'failed' : isSaid ? 'said' : 'done' };
}

function wordingOf(row: StatusRow, reading: Reading): string {
  const { kind, tool, path, query, message } = reading;
  const is = (...parts: string[]) => parts.some((part) => tool.includes(part));
  const naming = (verb: string) => (path ? `${verb} ${path}` : message);

  if (kind === 'narrate') return message;
  if (isShellTool(row)) return shellText(reading);
  if (['thought', 'turn_start', 'start', 'connect', 'note'].includes(kind)) return '';

  if (is('read_lints')) return naming('Reading lints for') || 'Reading lints';
  if (is('read_file', 'read_codebase') || tool === 'read' || kind === 'read') return naming('Reading');
  if (is('create_file', 'create_multiple')) {
    const isUpdate = reading.fileExisted || (path && /^updat(?:e|ing|ed)\b/i.test(message));
    return naming(isUpdate ? 'Updating' : 'Creating');
  }
  if (is('write_full')) return naming('Updating');
  if (is('edit_file', 'propose_edit', 'apply_edit') || tool === 'edit' || kind === 'edit') {
    return (hasFailed(reading) && message) || naming('Updating');
  }
  if (kind === 'list' || is('list_files')) return naming('Listing');
  if (kind === 'web' || is('web'))
    return query ? `Searching the web for ${query}` : message || 'Searching the web';
  if (kind === 'grep' || is('grep', 'search_code', 'semantic')) {
    return query ? `Searching for ${query}` : message;
  }
  return kind === 'tool' || tool ? message : '';
}

const hasFailed = ({ phase, status }: Reading) => phase === 'failed' || status === 'error';

function shellText(reading: Reading): string {
  const { phase, status, command, exitCode, message } = reading;
  if (phase === 'started' || (status === 'loading' && exitCode === null)) {
    return command ? `Running ${command}` : cut(message, 160);
  }
  if (hasFailed(reading)) {
    if (exitCode === null) return message;
    if (exitCode === ENDED) return `✗ ${command || 'The command'} did not finish`;
    return command ? `✗ ${command} failed — exit ${exitCode}` : `Command failed — exit ${exitCode}`;
  }
  const hasFinished = phase === 'finished' || status === 'success' || status === 'done';
  if (!hasFinished || !command) return message;
  // What has no end yet is a server.
  return exitCode === null ? `Started ${command}` : `Completed ${command} — exit ${exitCode}`;
}

type Log = readonly StatusLogEntry[];

/** A line of the feed, as it stands there. */
export interface RunLine extends ActivityLine {
  /** What its command has printed; empty for most. */
  readonly printed: string;
}

/**
 * What happened in a run, a plain line for each thing, each text once. While the reply is still being written, narration that it
 * repeats stays among them.
 */
export function collectLiveTalkLines(log: Log, running: boolean, reply: string): RunLine[] {
  const said = running ? '' : meaningfulReply(reply);
  const lines = new Map<string, RunLine>();
  for (const row of log) {
    const line = projectAgentActivity(row);
    if (!line) continue;
    // Its outcome says what such signs do.
    const text = line.text.replace(/^[✓✗–“\s]+/, '').replace(/\s+/g, ' ');
    const key = comparable(text);
    if (lower(row.kind) === 'narrate' && key.length >= 8 && said.includes(key)) continue;
    const known = lines.get(key);
    lines.set(key, { ...(known ?? { ...line, text }), printed: printedBy(row) || known?.printed || '' });
  }
  return [...lines.values()];
}

/** Two texts of which these are the same say the same. */
const comparable = (text = '') =>
  text
    .trim()
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .replace(/[.…]+$/, '');

/** The reply for comparison; empty while it is still nothing, or protocol JSON. */
function meaningfulReply(text = ''): string {
  const reply = comparable(text);
  return reply.length >= 2 && !reply.startsWith('{') ? reply : '';
}

/** Whether a text is one of the lines that already stand above the reply. */
export function isAmong(lines: readonly string[]): (text: string) => boolean {
  const told = new Set(lines.map(comparable).filter(Boolean));
  return (text) => told.size > 0 && told.has(comparable(text));
}
