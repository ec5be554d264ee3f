/** Where a run stands, in a word and in a line, told from its status log alone. */
import { lower } from '../prompt/status-row.ts';
import { projectAgentActivity } from './activity.ts';
import type { StatusLogEntry } from './status-log.ts';

type Log = readonly StatusLogEntry[];

/** The first that a row matches is its phase; narration has none. */
const PHASES: readonly [phase: string, kinds: readonly string[], toolParts: readonly string[]][] = [
  ['Editing', ['edit'], ['edit', 'write', 'apply']],
  ['Searching', ['grep'], ['search', 'grep']],
  ['Reading', ['read', 'list'], ['read']],
  ['Connecting', ['connect'], ['connect']],
  ['Searching', ['web'], []],
  ['Thinking', ['thought', 'note'], []],
  ['Working', ['tool', 'shell', 'latency_fallback'], []],
];

function phaseOf(row: StatusLogEntry): string | undefined {
  const kind = lower(row.kind);
  const tool = lower(row.tool);
  return PHASES.find(
    ([, kinds, parts]) => kinds.includes(kind) || parts.some((part) => tool.includes(part)),
  )?.[0];
}

/** The newest step at work tells it; without one the reply is being written, or thought about. */
export function getAiStreamPhase(log: Log, hasReply: boolean): string {
  const phases = log.toReversed().map((row) => row.status === 'loading' && phaseOf(row));
  return phases.find(Boolean) || (hasReply ? 'Writing' : 'Thinking');
}

/** The newest thing that happens or happened; never empty. */
export function latestLiveNarrationText(log: Log, hasReply: boolean): string {
  const newest = log.toReversed();
  const rows = [...newest.filter(({ status }) => status === 'loading'), ...newest];
  const texts = rows.map((row) => projectAgentActivity(row)?.text || row.message.trim());
  return texts.find(Boolean) || `${getAiStreamPhase(log, hasReply)}…`;
}
