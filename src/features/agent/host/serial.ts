/** The agent's questions to a serial device, once the page has let them through. */
import { type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import type { Serial } from '../../serial/host/connection.ts';
import { LINE_ENDINGS } from '../../serial/sending.ts';
import { agentChannels } from '../channels.ts';
import type { SerialResult, SerialResumeRequest } from '../protocol.ts';
import { validateAgentSerialPayload } from '../serial-rules.ts';
import type { Tool } from './resume.ts';

/**
 * Milliseconds. `usual` stands in for a wait that is missing, zero or not a number; the other two
 * bound whatever is asked.
 */
const WAIT_MS = { usual: 1_000, least: 100, most: 5_000 };

export const serialCommand = (serial: Serial): Tool<SerialResumeRequest> => ({
  name: 'serial',
  start: agentChannels.startAiAgentSerialResumeStream,
  stop: agentChannels.stopAiAgentSerialResumeStream,
  idBegins: 'serial_',
  failure: 'The agent did not go on after the device. Try again.',
  async answer(request, { window, cut }) {
    // The command is not told of `cut`, so a stop during the wait shows after it has settled. What
    // was sent, and to which port, stays in the result; success and reply are overwritten.
    const result = await runAgentSerialCommand(request, serial, window);
    const stopped = { ok: false, response_tail: '', error: 'The user stopped the agent.' };
    return { result: cut.aborted ? { ...result, ...stopped } : result };
  },
});

async function runAgentSerialCommand(
  request: SerialResumeRequest,
  serial: Serial,
  window: PageWindow,
): Promise<SerialResult> {
  const data = request.data?.trim() ?? '';
  const asked = Number(request.wait_ms) || WAIT_MS.usual;
  const { connected, path, baudRate } = serial.snapshot();
  // Holds the wait as asked until the bounds are applied below. `notSent` copies this object when
  // it is called, so a blocked or declined request reports the raw number and later answers the
  // bounded one.
  const about = { data_sent: data, port: path, baud_rate: baudRate, wait_ms: asked };
  const notSent = (error: string) => ({ ...about, ok: false, response_tail: '', error });
  if (request.blocked) {
    return { ...notSent(request.error || 'Serial command blocked by IDE safety rules.'), user_denied: false };
  }
  if (request.user_denied) {
    return { ...notSent('User declined to send data to the serial device.'), user_denied: true };
  }
  // Comes after the two verdicts above, so those are told even for empty data. This one throws
  // instead of giving a result.
  if (!data) throw new Refusal('data is required.');

  // 20 becomes 100, 9000 becomes 5000, and -5 becomes 100, as a negative number passes the `||`
  // above.
  about.wait_ms = Math.min(Math.max(asked, WAIT_MS.least), WAIT_MS.most);
  const refusal = validateAgentSerialPayload(data);
  if (refusal) return notSent(refusal);
  if (!connected) {
    return notSent('IoT Monitor is not connected. Open IoT Monitor and connect a USB serial device first.');
  }
  // The request names the port it was meant for; without this the data would go to whichever
  // device is connected now.
  if (request.port !== path) return notSent(`Another device is connected by now: ${path}`);
  // A missing or blank name means `lf`; a name that the table lacks adds no ending.
  const ending = LINE_ENDINGS[request.line_ending?.trim().toLowerCase() || 'lf']?.text ?? '';
  try {
    const said = await serial.ask(Buffer.from(data + ending), `[tx] ${data}`, about.wait_ms, window);
    return { ...about, ok: true, response_tail: said };
  } catch (error) {
    return notSent((error as Error).message || 'Unable to send serial data.');
  }
}
