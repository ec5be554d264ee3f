/**
 * Where a run stands, told from its status log alone: the phase, the newest thing that happened, the lines that
 * stand above the reply, and the files that were read or edited.
 */
import { lower } from '../prompt/status-row.ts';
import { comparable, projectActivityFeed, projectAgentActivity } from './activity.ts';
import { printedBy, type StatusLogEntry } from './status-log.ts';

type Log = readonly StatusLogEntry[];

export type RunPhase =
  | 'idle'
  | 'thinking'
  | 'connecting'
  | 'reading'
  | 'searching'
  | 'editing'
  | 'working'
  | 'switching'
  | 'responding';

/** The first that a loading row matches is its phase; narration has none. */
const PHASES: readonly [phase: RunPhase, kinds: readonly string[], toolParts: readonly string[]][] = [
  ['switching', ['latency_fallback'], []],
  ['editing', ['edit'], ['edit', 'write', 'apply']],
  ['searching', ['grep'], ['search', 'grep']],
  ['reading', ['read', 'list'], ['read']],
  ['connecting', ['connect'], ['connect']],
  ['searching', ['web'], []],
  ['thinking', ['thought', 'note'], []],
  ['working', ['tool', 'shell'], []],
];

function phaseOf(row: StatusLogEntry): RunPhase | undefined {
  const kind = lower(row.kind);
  const tool = lower(row.tool);
  return PHASES.find(
    ([, kinds, parts]) => kinds.includes(kind) || parts.some((part) => tool.includes(part)),
  )?.[0];
}

export interface RunState {
  running: boolean;
  /** Whether any of the reply has arrived. */
  hasReply: boolean;
}

export function getAiStreamPhase(log: Log, { running, hasReply }: RunState): RunPhase {
  for (const row of log.toReversed()) {
    const phase = row.status === 'loading' && phaseOf(row);
    if (phase) return phase;
  }
  if (!running) return 'idle';
  return hasReply ? 'responding' : 'thinking';
}

const LABELS: Record<RunPhase, string> = {
  idle: 'Idle',
  thinking: 'Thinking',
  connecting: 'Connecting',
  reading: 'Reading',
  searching: 'Searching',
  editing: 'Editing',
  working: 'Working',
  switching: 'Working',
  responding: 'Writing',
};

export const formatAiStreamPhaseLabel = (phase: RunPhase): string => LABELS[phase];

/** How a row reads; empty when it has nothing to tell. */
const humanizeAiStatusMessage = (row: StatusLogEntry): string =>
  projectAgentActivity(row)?.text || row.message.trim();

/** The newest thing that happens or happened; never empty. */
export function latestLiveNarrationText(log: Log, state: RunState): string {
  const newest = log.toReversed();
  for (const row of [...newest.filter(({ status }) => status === 'loading'), ...newest]) {
    const text = humanizeAiStatusMessage(row);
    if (text) return text;
  }
  const phase = getAiStreamPhase(log, state);
  if (phase === 'responding') return 'Writing reply…';
  return phase === 'idle' ? 'Working…' : `${LABELS[phase]}…`;
}

/** What the phase's tip says beside its label. */
export function formatAiStreamStatusDetail(log: Log, state: RunState): string {
  const phase = getAiStreamPhase(log, state);
  const narration = latestLiveNarrationText(log, state);
  if (phase === 'responding') return 'Writing reply…';
  if (phase === 'switching') {
    const saysSo = /switch|busy|model|retry|finishing/i.test(narration);
    return saysSo ? narration : 'Trying another model to finish your request…';
  }
  const saysNothing = (phase === 'thinking' || phase === 'idle') && /^working[.…]*$/i.test(narration);
  return saysNothing ? 'Agent is working on your request…' : narration;
}

/** What happened in the run, a plain line for each thing. */
export const collectLiveTalkLines = (log: Log, running: boolean, reply: string): string[] =>
  projectActivityFeed(log, { activeStream: running, finalResponseText: reply }).map((line) =>
    line.replace(/\s+/g, ' '),
  );

/** What the run's commands have printed, each under the line that tells of it. */
export const printedInRun = (log: Log): Readonly<Record<string, string>> =>
  Object.fromEntries(
    log.flatMap((row) => {
      const text = printedBy(row);
      return text ? collectLiveTalkLines([row], true, '').map((line) => [line, text]) : [];
    }),
  );

/** Whether a text is one of the lines that already stand above the reply. */
export function isAmong(lines: readonly string[]): (text: string) => boolean {
  const told = new Set(lines.map((line) => comparable(line.replace(/^“ /, ''))).filter(Boolean));
  return (text) => told.size > 0 && told.has(comparable(text));
}
