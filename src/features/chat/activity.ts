/**
 * The live feed of an agent turn: one line for each thing that really happened, told from the rows of the status
 * log. Nothing is narrated that no row reports.
 */
import { ENDED, isShellTool, lower, type StatusRow } from '../prompt/status-row.ts';

export interface ActivityLine {
  text: string;
  category: 'narrate' | 'shell' | 'read' | 'edit' | 'create' | 'list' | 'web' | 'grep' | 'tool';
  /** Declined or stopped is neither done nor failed, and what the agent says in words of its own proves nothing. */
  outcome: 'done' | 'failed' | 'skipped' | 'said';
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
type Wording = Pick<ActivityLine, 'text' | 'category'>;

/** How one row reads in the feed; null when it has nothing to tell. */
export function projectAgentActivity(row: StatusRow): ActivityLine | null {
  const reading = readRow(row);
  const line =
    row.phase === 'stopped' ? { category: 'tool' as const, text: reading.message } : wordingOf(row, reading);
  if (!line?.text) return null;
  const isSaid = row.isTold && wordingOf(row, { ...reading, message: '' })?.text !== line.text;
  const isSkipped = row.user_denied || row.phase === 'stopped';
  const outcome = isSkipped ? 'skipped' : hasFailed(reading) ? 'failed' : isSaid ? 'said' : 'done';
  return { ...line, outcome };
}

function wordingOf(row: StatusRow, reading: Reading): Wording | null {
  const { kind, tool, path, query, message } = reading;
  const is = (...parts: string[]) => parts.some((part) => tool.includes(part));
  const naming = (verb: string) => (path ? `${verb} ${path}` : message);

  if (kind === 'narrate') return { category: 'narrate', text: message };
  if (isShellTool(row)) return { category: 'shell', text: shellText(reading) };
  if (['thought', 'turn_start', 'start', 'connect', 'note'].includes(kind)) return null;

  if (is('read_lints')) {
    return { category: 'read', text: naming('Reading lints for') || 'Reading lints' };
  }
  if (is('read_file', 'read_codebase') || tool === 'read' || kind === 'read') {
    return { category: 'read', text: naming('Reading') };
  }
  if (is('create_file', 'create_multiple')) {
    const isUpdate = reading.fileExisted || (path && /^updat(?:e|ing|ed)\b/i.test(message));
    return isUpdate
      ? { category: 'edit', text: naming('Updating') }
      : { category: 'create', text: naming('Creating') };
  }
  if (is('write_full')) return { category: 'edit', text: naming('Updating') };
  if (is('edit_file', 'propose_edit', 'apply_edit') || tool === 'edit' || kind === 'edit') {
    return { category: 'edit', text: (hasFailed(reading) && message) || naming('Updating') };
  }
  if (kind === 'list' || is('list_files')) return { category: 'list', text: naming('Listing') };
  if (kind === 'web' || is('web')) {
    const text = query ? `Searching the web for ${query}` : message || 'Searching the web';
    return { category: 'web', text };
  }
  if (kind === 'grep' || is('grep', 'search_code', 'semantic')) {
    return { category: 'grep', text: query ? `Searching for ${query}` : message };
  }
  return kind === 'tool' || tool ? { category: 'tool', text: message } : null;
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

export interface FeedOptions {
  /** While the reply is still being written, narration that it repeats stays in the feed. */
  activeStream?: boolean;
  finalResponseText?: string;
}

/** The lines of a turn, each text once. */
export function projectActivityFeed(rows: readonly StatusRow[], options: FeedOptions = {}): string[] {
  const reply = options.activeStream ? '' : meaningfulReply(options.finalResponseText);
  const lines: ActivityLine[] = [];
  const seen = new Set<string>();
  for (const row of rows) {
    const line = projectAgentActivity(row);
    const text = comparable(line?.text);
    if (!line || seen.has(text)) continue;
    if (line.category === 'narrate' && text.length >= 8 && reply.includes(text)) continue;
    seen.add(text);
    lines.push(line);
  }

  // A step that failed must not read like one that is done.
  const marks = { done: '', failed: '✗ ', skipped: '– ', said: '“ ' };
  return lines.map(({ text, outcome }) => marks[outcome] + text.replace(/^[✓✗–“\s]+/, ''));
}

/** Two texts of which these are the same say the same. */
export const comparable = (text = '') =>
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
