/**
 * Answers the agent when it pauses for a tool: a rule decides or the person does, then exactly one request goes
 * to the host, which does the tool's work and lets the agent go on. A run that has ended meanwhile gets no answer.
 */
import { Globe, SquareTerminal } from 'lucide-preact';
import { h } from 'preact';
import { desktopIDE, hasDesktop } from '../../../bridge/page/bridge.ts';
import { askPerson } from '../../chat/page/question.tsx';
import { openIn, putProposal } from '../../chat/page/turn.ts';
import { showStatus } from '../../status/page/status.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';
import { followerIn, shellBlockReason, validateAgentTerminalCommand } from '../command-rules.ts';
import { type AgentPause, type FlushFailure, notRun, type ShellResumeRequest } from '../protocol.ts';
import { withoutAnnouncedCommands } from '../status.ts';
import { type BeforeCommand, changesBefore } from './before-command.ts';
import { ChangedFirst } from './changed-first.tsx';
import { endWithoutWord } from './finish.ts';
import type { Run } from './run.ts';
import { askForTool } from './tool-call.ts';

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
      return (await import('./serial-command.ts')).runAgentSerialCommandAfterPause(run, pause);
    case 'mcp':
      return answerToolCall(run, pause);
  }
}

// ---- shell commands

/** In characters. */
const LONG_COMMAND = 80;

async function answerShell(run: Run, { id, command, pendingActions }: PauseFor<'shell'>): Promise<void> {
  const request = { terminal_id: id, command, turn: run.turn.id };
  await run.take(pendingActions);
  const shown = command.trim() || '(command not shown)';
  // Else a line of the steps has no room for what follows.
  const brief = shown.length > LONG_COMMAND ? `${shown.slice(0, LONG_COMMAND)}…` : shown;
  const step = { tool: 'run_terminal_command', command: shown, detail: shown };
  const resume = (answer: Partial<ShellResumeRequest>) =>
    run.resume(desktopIDE.startAiAgentTerminalResumeStream, { ...request, user_denied: false, ...answer });

  // Nobody is asked about a command that the host refuses anyway: it tells the agent why, and here the person reads it.
  const danger = shellBlockReason(shown);
  if (danger) {
    run.note(`Blocked dangerous shell command: ${danger}`, 'error', { ...step, phase: 'failed' });
    showStatus('Dangerous command blocked by Command Watchdog.');
    return resume({});
  }

  const refusal = hasDesktop ? validateAgentTerminalCommand(command) : 'Only the desktop app runs commands.';
  if (refusal) {
    run.note(`${brief} did not run: ${refusal}`, 'error', { ...step, phase: 'failed' });
    return resume({});
  }

  const skip = () => {
    run.note(`Skipped command (declined): ${shown}`, 'error', {
      ...step,
      phase: 'failed',
      user_denied: true,
    });
    return resume({ user_denied: true });
  };
  const before = await changesBefore(run, command);
  if (!run.isActive) return;

  // The battery may die before somebody has answered: then they find what the agent has ready with its chat.
  const isKept = before.keep().catch(() => {});
  const isAllowed = await askForCommand(run, shown, before);
  await isKept;
  if (!run.isActive) return;
  putProposal(run.turn, undefined, openIn(run.turn));
  if (!isAllowed) {
    before.decline();
    return skip();
  }

  const obstacle = await before.write();
  if (!run.isActive) return;
  if (obstacle) {
    const told = `${brief} did not run: ${obstacle}`;
    run.note(told, 'error', { ...step, phase: 'failed' });
    showStatus('Shell skipped — pending edits were not applied.');
    return resume({ skip_shell: true, result: heldBack(told) });
  }
  // Only now: what has just been written may name programs of the folder.
  const mayRun = await mayStart(command);
  if (!run.isActive) return;
  if (!mayRun) return skip();
  run.note(`Running ${shown}`, 'loading', { ...step, kind: 'shell', phase: 'started' });
  resume({ left_out: before.leftOut });
}

let mayStart = async (_command: string): Promise<boolean> => true;
/** Takes what says whether the programs of a command may start here, and asks the person where that has to be. */
export const askBeforeCommands = (ask: typeof mayStart): void => void (mayStart = ask);

/** What the person was told of in this folder. */
const TOLD = 'kuv_ide_agent_told_';

async function askForCommand(run: Run, command: string, before: BeforeCommand): Promise<boolean> {
  const follower = readForFolder(TOLD) ? '' : followerIn(command);
  const isAllowed = await askPerson({
    title: 'Agent shell command',
    icon: SquareTerminal,
    lead: 'The coding agent wants to run this in your open workspace:',
    subject: command,
    detail:
      (follower &&
        `“${follower}” may also run what this folder’s files tell it to, even where it only looks. `) +
      (before.files.length
        ? 'OK changes the files, runs it locally and sends output back to the agent. Cancel does neither and tells the agent you declined.'
        : 'OK runs it locally and sends output back to the agent. Cancel skips execution and tells the agent you declined.'),
    more: h(ChangedFirst, before),
    signal: run.ended,
  });
  if (isAllowed && follower) writeForFolder(TOLD, true);
  return isAllowed;
}

/** What the agent is told in place of the command's output. Without an exit code it proves nothing. */
const heldBack = (error: string): FlushFailure => ({
  ...notRun(error),
  user_denied: false,
  flush_failed: true,
  flush_reason: 'flush_failed',
});

// ---- tools of MCP servers

async function answerToolCall(run: Run, pause: PauseFor<'mcp'>): Promise<void> {
  const { id, server, name: tool, arguments: args } = pause;
  const isAllowed = await askForTool(run, 'Allow QAV Agent to call MCP tool?', {
    server,
    tool,
    arguments: args,
  });
  if (!run.isActive) return;
  const status = isAllowed
    ? `Running MCP ${server || '(server)'}/${tool || '(tool)'}…`
    : 'MCP tool declined — continuing…';
  run.note(status, 'loading', { kind: 'tool', tool: 'call_mcp_tool' });
  const answer = { mcp_id: id, server, tool, arguments: args, user_denied: !isAllowed };
  run.resume(desktopIDE.startAiAgentMcpResumeStream, answer);
}

// ---- web searches

/** In characters: a line of the steps holds no more. */
const LONG_QUERY = 150;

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
  // Whoever has let their choice be remembered is not asked any more.
  if (approved && query) {
    const details = query.length > LONG_QUERY ? query : '';
    run.note(`Searching the web for ${query}`, 'done', { kind: 'tool', details });
  }
  run.note(approved ? 'Resuming with web access…' : 'Continuing without web access…', 'loading', {
    kind: 'start',
  });
  run.resume(desktopIDE.startAiAgentResumeStream, { permission_id: id, approved });
}
