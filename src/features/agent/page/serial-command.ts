/** Answers the agent when it wants to send something to the serial device. */
import { Cpu } from 'lucide-preact';
import { desktopIDE, hasDesktop } from '../../../bridge/page/bridge.ts';
import { askPerson } from '../../chat/page/question.tsx';
import { addNotes } from '../../chat/page/turn.ts';
import { isDeviceShared } from '../../serial/page/context.ts';
import {
  iotAutoApproveReadOnlySerial,
  iotMonitorConnected,
  iotMonitorPortPath,
  showMonitor,
} from '../../serial/page/state.ts';
import { showStatus } from '../../status/page/status.ts';
import type { AgentPause, SerialResumeRequest } from '../protocol.ts';
import { classifyAgentSerialCommand } from '../serial-rules.ts';
import type { Run } from './run.ts';

/**
 * Picks the serial member out of the union by its `tool` literal, so the fields read below are
 * typed without a cast.
 */
type SerialPause = Extract<AgentPause, { tool: 'serial' }>;

/**
 * Ends in one of three answers to the agent: blocked for want of a device, blocked by the rules,
 * or the decision made here. If the run ends while the question is open, no answer goes out.
 */
export async function runAgentSerialCommandAfterPause(run: Run, pause: SerialPause): Promise<void> {
  const { id, data, lineEnding, waitMs } = pause;
  const port = iotMonitorPortPath.peek();
  // The port is read before anyone is asked, so what is allowed goes to the device named in the
  // question, even if another is chosen meanwhile.
  const request = { serial_id: id, data, line_ending: lineEnding, wait_ms: waitMs, port, user_denied: false };
  // Lays the answer over the request. A blocked answer therefore keeps `user_denied: false`: it
  // was not the person who refused.
  const resume = (answer: Partial<SerialResumeRequest>) =>
    run.resume(desktopIDE.startAiAgentSerialResumeStream, { ...request, ...answer });

  // Comes before the rules and the question, as nobody should be asked about a payload that has
  // nowhere to go.
  if (!iotMonitorConnected.peek()) {
    const problem = hasDesktop
      ? 'IoT Monitor is not connected — connect a USB serial device first.'
      : 'Only the desktop app reaches devices.';
    run.note(problem, 'error', { kind: 'tool' });
    if (hasDesktop) showStatus('Connect IoT Monitor before the agent can send serial data.');
    return resume({ blocked: true, error: problem });
  }
  // A blocked payload is refused without a question, so no click can let it through. The agent
  // gets the same reason as the person.
  const { tier, reason } = classifyAgentSerialCommand(data);
  if (tier === 'blocked') {
    run.note(`Blocked agent serial command: ${reason}`, 'error', { kind: 'tool' });
    showStatus(`Serial command blocked: ${reason}`);
    return resume({ blocked: true, error: reason });
  }

  // Any tier but this one and `blocked` counts as able to change something and is asked about.
  const isReadOnly = tier === 'trusted';
  // What the device answers belongs to what is shared. Beside a prompt about something else none is asked anything unseen.
  const isShared = isDeviceShared(run.errand.asked);
  // All three must hold. With the setting on and a read-only query, a prompt that shares no device
  // still leads to the question.
  let isAllowed = isReadOnly && isShared && iotAutoApproveReadOnlySerial.peek();
  if (isAllowed) run.note(`Auto-approved read-only serial: ${data}`, 'loading', { kind: 'tool' });
  else isAllowed = await askForSerial(run, pause, { isReadOnly, isShared });
  // The question may have been open for long; after a stop nothing may be noted or sent.
  if (!run.isActive) return;
  run.note(isAllowed ? 'Sending serial payload to device…' : 'Skipped serial send (declined).', 'loading', {
    kind: 'start',
  });
  showMonitor();
  // Backticks are taken out because one in the payload would close the code span around it.
  if (isAllowed) addNotes(run.turn, `allowed for the device: \`${data.replaceAll('`', '')}\``);
  // A refusal is sent too, since the paused agent waits for an answer either way.
  resume({ user_denied: !isAllowed });
}

const NOT_SHARED = 'Your prompt shares no device: OK also sends what the device answers to the agent.';

function askForSerial(
  run: Run,
  { data, lineEnding, waitMs }: SerialPause,
  { isReadOnly, isShared }: { isReadOnly: boolean; isShared: boolean },
): Promise<boolean> {
  // An empty path is replaced by words here alone; the request keeps it as it is.
  const port = iotMonitorPortPath.peek() || 'serial device';
  const how = `Line ending: ${lineEnding} · wait: ${waitMs}ms`;
  const why = isReadOnly
    ? 'OK sends it and returns device output to the agent.'
    : 'This is not classified as read-only — confirm before sending.';
  // The same two conditions as for auto-approval, so "Remember" is offered only where the setting
  // would take effect.
  const canRemember = isReadOnly && isShared;
  const more = canRemember ? ' You can check "Remember" to always auto-approve read-only queries.' : '';
  return askPerson({
    title: isReadOnly ? 'Agent serial query (read-only)' : 'Agent serial command',
    icon: Cpu,
    lead: isReadOnly
      ? `QAV wants to send this read-only query to ${port}:`
      : `The coding agent wants to send this to ${port} over IoT Monitor:`,
    subject: data,
    detail: `${how}\n${why}${more}${isShared ? '' : `\n${NOT_SHARED}`}`,
    ...(canRemember && { remember: 'agent_serial_readonly_auto' }),
    signal: run.ended,
  });
}
