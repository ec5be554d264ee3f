/**
 * The short live feed of an agent turn: one line for each thing that really happened, told from the rows of
 * the status log and from the verification evidence. Nothing is narrated that no row reports.
 */

import { LINT_FIX_PROMPT_HEAD, startsWith } from '../prompt/named-files.ts';
import { exitCodeOf, isShellTool, lower, type StatusRow, toolOf } from '../prompt/status-row.ts';
import type { VerificationEvidenceState } from './evidence.ts';

export const MAX_FEED = 8;

export interface ActivityLine {
  text: string;
  category:
    | 'verification'
    | 'narrate'
    | 'shell'
    | 'read'
    | 'edit'
    | 'create'
    | 'list'
    | 'web'
    | 'grep'
    | 'tool';
  /** The same for two reports of one step. */
  fingerprint: string;
  /** Declined or stopped is neither done nor failed. */
  outcome: 'done' | 'failed' | 'skipped';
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
    tool: toolOf(row),
    phase: lower(row.phase),
    status: lower(row.status),
    path: cut(row.path || row.file, 120),
    command: cut(row.command || row.detail, 120),
    query: cut(row.query || row.detail, 80),
    exitCode: exitCodeOf(row.exit_code ?? row.exitCode),
    message: cut(row.message, 200),
    fileExisted: !!(row.file_existed || row.existing || row.fileExisted),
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
  const outcome =
    row.user_denied || row.phase === 'stopped' ? 'skipped' : hasFailed(reading) ? 'failed' : 'done';
  return { ...line, fingerprint: activityFingerprint(row), outcome };
}

function wordingOf(row: StatusRow, reading: Reading): Wording | null {
  const { kind, tool, path, query, message } = reading;
  const is = (...parts: string[]) => parts.some((part) => tool.includes(part));
  const naming = (verb: string) => (path ? `${verb} ${path}` : message);

  if (kind === 'verification' || lower(row.category) === 'verification') {
    return { category: 'verification', text: verificationText(lower(row.verification_status), reading) };
  }
  if (kind === 'narrate') {
    return startsWith(message, LINT_FIX_PROMPT_HEAD) ? null : { category: 'narrate', text: message };
  }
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

function verificationText(verificationStatus: string, { phase, status, command, exitCode }: Reading): string {
  const outcome = verificationStatus || status;
  const ofCommand = command && ` — ${command}`;
  if (outcome.includes('running') || phase === 'started') {
    return command ? `Verifying: ${command}` : 'Verifying…';
  }
  if (outcome.includes('passed') || (phase === 'finished' && exitCode === 0)) {
    return `✓ Verification passed${ofCommand}`;
  }
  if (outcome.includes('failed') || phase === 'failed') {
    return `✗ Verification failed${ofCommand} (exit ${exitCode ?? '?'})`;
  }
  return '';
}

function shellText(reading: Reading): string {
  const { phase, status, command, exitCode, message } = reading;
  if (phase === 'started' || (status === 'loading' && exitCode === null)) {
    return command ? `Running ${command}` : cut(message, 160);
  }
  if (hasFailed(reading)) {
    if (exitCode === null) return message;
    return command ? `✗ ${command} failed — exit ${exitCode}` : `Command failed — exit ${exitCode}`;
  }
  const hasFinished = phase === 'finished' || status === 'success' || status === 'done';
  return hasFinished && command ? `Completed ${command} — exit ${exitCode ?? 0}` : message;
}

/** The line for the run's evidence; null while no check has started. */
export function projectVerificationState(state: VerificationEvidenceState): ActivityLine | null {
  const command = state.command ?? '';
  switch (state.status) {
    case 'verification_running':
      return projectAgentActivity({ kind: 'verification', phase: 'started', command });
    case 'verification_passed':
      return projectAgentActivity({ kind: 'verification', phase: 'finished', exit_code: 0, command });
    case 'verification_failed':
      return projectAgentActivity({
        kind: 'verification',
        phase: 'failed',
        exit_code: state.exit_code ?? 1,
        command,
      });
    case 'verification_not_run':
      return null;
  }
}

export function activityFingerprint(row: StatusRow): string {
  const id = String(row.id ?? '').trim();
  if (id) return `id:${id}`;
  const eventId = String(row.event_id ?? '').trim();
  if (eventId) return `eid:${eventId}`;
  const { kind, tool, phase, status, path, command, query, exitCode, message } = readRow(row);
  const opening = cut(message, 80).toLowerCase();
  return [kind, tool, phase || status, path, command, query, exitCode ?? '', opening].join('|');
}

export interface FeedOptions {
  verificationState?: VerificationEvidenceState;
  /** While the reply is still being written, narration that it repeats stays in the feed. */
  activeStream?: boolean;
  /** The verification line may come on top of these. */
  maxLines?: number;
  includeVerification?: boolean;
  finalResponseText?: string;
}

/** The newest lines of a turn, each text once, the verification line always among them. */
export function projectActivityFeed(rows: readonly StatusRow[], options: FeedOptions = {}): string[] {
  const { verificationState, activeStream = false, includeVerification = true } = options;
  const maxLines = Math.max(1, Math.trunc(options.maxLines || MAX_FEED));
  const reply = activeStream ? '' : meaningfulReply(options.finalResponseText);
  const reported = rows.flatMap(thingsNamedBy);

  let lines: ActivityLine[] = [];
  const seen = new Set<string>();
  for (const row of rows) {
    if (lower(row.kind) === 'narrate') {
      const narration = comparable(cut(row.message, 500));
      if (reported.some((thing) => narration.includes(thing))) continue;
      if (narration.length >= 8 && reply.includes(narration)) continue;
    }
    const line = projectAgentActivity(row);
    const text = line?.text.toLowerCase() ?? '';
    if (!line || seen.has(line.fingerprint) || seen.has(text)) continue;
    seen.add(line.fingerprint).add(text);
    lines.push(line);
  }

  const verdict = includeVerification && verificationState && projectVerificationState(verificationState);
  if (verdict) {
    const command = cut(verificationState.command ?? '', 120);
    const isToldByVerdict = ({ category, text }: ActivityLine) =>
      text === verdict.text || (category === 'shell' && command && text.includes(command));
    lines = [...lines.filter((line) => !isToldByVerdict(line)), verdict];
  }

  const feed = lines.slice(-maxLines);
  const verification = lines.findLast((line) => line.category === 'verification');
  if (verification && !feed.includes(verification)) feed.push(verification);
  // A step that failed must not read like one that is done.
  const marks = { done: '', failed: '✗ ', skipped: '– ' };
  return feed.map(({ text, outcome }) => (text.startsWith('✗') ? text : marks[outcome] + text));
}

const comparable = (text = '') => text.trim().toLowerCase().replace(/\s+/g, ' ');

/** What a narration need not say again: the file, command or query of a row that is no narration itself. */
function thingsNamedBy(row: StatusRow): string[] {
  if (lower(row.kind) === 'narrate') return [];
  const path = comparable(row.path || row.file);
  const fileName = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  const command = comparable(row.command || row.detail);
  const query = comparable(row.query || row.detail);
  return [
    ...(path.length > 1 ? [path] : []),
    ...(fileName.length > 2 ? [fileName] : []),
    ...(command.length > 3 ? [command] : []),
    ...(query.length > 2 ? [query] : []),
  ];
}

/** The reply for comparison; empty while it is still nothing, or protocol JSON. */
function meaningfulReply(text = ''): string {
  const reply = comparable(text);
  return reply.length >= 2 && !reply.startsWith('{') ? reply : '';
}
