/**
 * Answers the agent when it pauses for a tool: a rule decides or the person does, then exactly one request goes
 * to the host, which does the tool's work and lets the agent go on. A run that has ended meanwhile gets no answer.
 */
import { Globe, SquareTerminal } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { filterActionsByActiveMutationScope } from '../../changes/hydrate.ts';
import { askPerson } from '../../chat/page/question.tsx';
import { getAiFileMutationBlockReason } from '../../prompt/modes.ts';
import { showStatus } from '../../status/page/status.ts';
import { shellBlockReason, validateAgentTerminalCommand } from '../command-rules.ts';
import type { AgentPause } from '../protocol.ts';
import {
  buildFlushFailureClientResult,
  decideShellAfterFlush,
  pendingFileMutationsFromActions,
  type ShellFlushOutcome,
} from '../shell-flush.ts';
import { withoutAnnouncedCommands } from '../status.ts';
import { writeChanges } from './changes.ts';
import { endWithoutWord } from './finish.ts';
import type { Run } from './run.ts';

type PauseFor<T extends AgentPause['tool']> = Extract<AgentPause, { tool: T }>;

export async function answerPause(run: Run, pause: AgentPause): Promise<void> {
  run.stopListening();
  run.log = withoutAnnouncedCommands(run.log);
  if (!pause.id) return endWithoutWord(run);
  switch (pause.tool) {
    case 'shell':
      return answerShell(run, pause);
    case 'web':
      return answerWebSearch(run, pause);
    case 'serial':
      return refuse(run, 'This build does not support resuming after agent serial requests. Update Quorvia.');
    case 'mcp':
      return refuse(run, 'This build does not support MCP tool resume. Update Quorvia.');
  }
}

/** For tools that this version of the workbench cannot do. */
function refuse(run: Run, why: string): void {
  run.fail(why);
}

// ---- shell commands

async function answerShell(run: Run, { id, command, pendingActions }: PauseFor<'shell'>): Promise<void> {
  const request = { terminal_id: id, command };
  const shown = command.trim() || '(command not shown)';
  const resume = (answer: object) => {
    if (!run.isActive) return;
    run.pause = null;
    desktopIDE.startAiAgentTerminalResumeStream({
      ...request,
      user_denied: false,
      ...answer,
      run: run.listen(),
    });
  };

  const danger = shellBlockReason(shown);
  if (danger) {
    run.note(`Blocked dangerous shell command: ${danger}`, 'error', { kind: 'tool' });
    showStatus('Dangerous command blocked by Command Watchdog.');
    return resume({ user_denied: true });
  }

  const isAllowed = await askPerson({
    title: 'Agent shell command',
    icon: SquareTerminal,
    lead: 'The coding agent wants to run this in your open workspace:',
    subject: shown,
    detail:
      'OK runs it locally and sends output back to the agent. Cancel skips execution and tells the agent you declined.',
    signal: run.ended,
  });
  if (!run.isActive) return;
  const step = { tool: 'run_terminal_command', command: shown, detail: shown };
  if (!isAllowed) {
    run.note(`Skipped command (declined): ${shown}`, 'error', {
      ...step,
      phase: 'failed',
      user_denied: true,
    });
    return resume({ user_denied: true });
  }

  const outcome = await flushPendingMutationsBeforeAgentShell(run, pendingActions);
  if (!run.isActive) return;
  const decision = decideShellAfterFlush(pendingActions, outcome);
  if (!decision.executeShell) {
    const result = buildFlushFailureClientResult(decision);
    run.note(result.error, 'error', {
      ...step,
      phase: 'failed',
      detail: decision.reason,
      flush_failed: true,
      executed: false,
      ok: false,
    });
    showStatus('Shell skipped — pending edits were not applied.');
    return resume({ skip_shell: true, result });
  }
  // The host refuses such a command and tells the agent why; here the person reads it.
  const refusal = validateAgentTerminalCommand(command);
  if (refusal)
    run.note(`${shown} did not run: ${refusal}`, 'error', { ...step, phase: 'failed', executed: false });
  else run.note(`Running ${shown}`, 'loading', { ...step, kind: 'shell', phase: 'started' });
  resume({});
}

/** What the agent has changed so far must be on disk before a command looks at it. */
async function flushPendingMutationsBeforeAgentShell(
  run: Run,
  pending: PauseFor<'shell'>['pendingActions'],
): Promise<ShellFlushOutcome> {
  const actions = pendingFileMutationsFromActions(pending);
  const failed = (error: string) => ({ ok: false, required: true, applied: 0, error });
  if (!actions.length) return { ok: true, required: false, applied: 0 };
  if (!run.canChangeFiles) return failed(getAiFileMutationBlockReason(run.gate));
  const scoped = filterActionsByActiveMutationScope(actions, run);
  if (!scoped.length) {
    return failed(
      'Pending file edits were blocked by mutation scope and could not be applied before the shell command.',
    );
  }
  const left = scoped.filter((action) => !run.hasWritten(action));
  if (!left.length) return { ok: true, required: true, applied: scoped.length };
  const { applied, failed: problems, message } = await writeChanges(run, left);
  if (!applied) return failed(message || problems[0]?.message || '');
  run.note(`Applied ${applied} pending file change${applied === 1 ? '' : 's'} before shell`, 'success', {
    kind: 'edit',
  });
  return { ok: true, required: true, applied };
}

// ---- web searches

async function answerWebSearch(run: Run, { id, query }: PauseFor<'web'>): Promise<void> {
  const approved = await askPerson({
    title: 'Web search permission',
    icon: Globe,
    lead: 'Allow a one-time web search (DuckDuckGo) for this request?',
    subject: query || '(query not shown)',
    detail:
      'OK = allow, Cancel = deny. Tip: enable the Web toggle in the composer to skip this prompt when possible.',
    remember: 'agent_web_search_ddg_prompt',
    signal: run.ended,
  });
  if (!run.isActive) return;
  run.note(approved ? 'Resuming with web access…' : 'Continuing without web access…', 'loading', {
    kind: 'start',
  });
  run.pause = null;
  desktopIDE.startAiAgentResumeStream({ permission_id: id, approved, run: run.listen() });
}
