/** Ends runs from outside: the Stop button, another folder, a run that is stuck. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { showStatus } from '../../status/page/status.ts';
import { takeBackUnsent } from './queue.ts';
import { currentRun } from './run.ts';

/** The host ends what it still does for this window's run and says no more of it. */
export function stopStreams(): void {
  desktopIDE.stopAiStream();
  desktopIDE.stopAiAgentStream();
  desktopIDE.stopAiAgentResumeStream();
  desktopIDE.stopAiAgentTerminalResumeStream();
  desktopIDE.stopAiAgentSerialResumeStream();
  desktopIDE.stopAiAgentMcpResumeStream();
  desktopIDE.ragStop();
}

/** Stops the run at whatever stage it is; `status` is what the status line then reads. False without a run. */
export function stop(status = 'AI stream stopped'): boolean {
  const isStopped = endWork();
  showStatus(isStopped ? status : status || 'No active stream');
  return isStopped;
}

/** Leaves the composer idle, whatever was going on, and says nothing. */
export function endWork(): boolean {
  const run = currentRun.peek();
  stopStreams();
  if (!run) return false;
  run.closeLog('stopped');
  const isStopped = run.end('stopped');
  if (!run.request && !run.followUp && !run.toolsAsked.size) takeBackUnsent(run);
  return isStopped;
}
