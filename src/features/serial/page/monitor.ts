/** The page's side of the serial connection: what is chosen, what was said, and what one does about it. */
import { type Signal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { keepSent } from '../../../ui/sent-lines.ts';
import { logDev, showFailure, showStatus } from '../../status/page/status.ts';
import {
  type ConnectRequest,
  DEFAULT_BAUD_RATE,
  type IotStatusEvent,
  type SerialPortInfo,
  VIRTUAL_DEVICE,
} from '../channels.ts';
import { extractIotLogHighlightHintsFromAiText, iotLogLineMatchesHighlight } from '../highlight.ts';
import { hexOf, LINE_ENDINGS, readHex } from '../sending.ts';
import { scheduleIotContextSync } from './context.ts';
import {
  iotAutoApproveReadOnlySerial,
  iotIncludeInAiContext,
  iotMonitorConnected,
  iotMonitorPortPath,
  showMonitor,
} from './state.ts';
import { createTextLog } from './text-log.ts';

export const ports = signal<readonly SerialPortInfo[]>([]);
/** Why there are none to choose from. */
export const noPorts = signal('Loading serial ports...');
/** It stays chosen when it is unplugged: the readings of another device would pass for its own. */
export const chosenPort = signal('');
export const chosenRate = signal(DEFAULT_BAUD_RATE);
export const lineEnding = signal('lf');

export const iotMonitorAutoScroll = signal(true);
export const iotMonitorHexView = signal(false);
export const iotMonitorHexSend = signal(false);
export const iotMonitorTimestamps = signal(false);
export const iotMonitorFilterText = signal('');

/** What is typed for the device. */
export const draft = signal('');
/** Why the connection was lost or refused, where connecting again may help; empty hides the banner. */
export const reconnectHint = signal('');

export const textLog = createTextLog();
/**
 * Filled from an event of its own. Lines that the page adds itself, such as "[tx]", go to
 * `textLog` alone.
 */
export const hexLog = createTextLog();

/**
 * Set by `showConnected` alone, so it names a connection that has existed. It outlives a
 * disconnect, which is what Reconnect relies on.
 */
let iotLastSuccessfulConnectSpec: ConnectRequest | undefined;

// ---- ports

export async function refreshIotPortList(): Promise<void> {
  const answer = await desktopIDE.iotListPorts();
  if (answer.message) showStatus(answer.message);
  noPorts.value = answer.ok ? 'No USB serial devices found' : answer.message || 'No serial devices found';
  // After a failure the former list stays, and so does the choice.
  if (!answer.ok) return;
  // What was plugged in last is what one means, not the virtual device.
  const known = new Set(ports.peek().map(({ path }) => path));
  // Compared with the former list, so this has to come before `ports` is replaced. If the virtual
  // device was listed alone and a port with a vendor id joins it, that port is the one added.
  const added = answer.ports.find(({ path, vendorId }) => vendorId && !known.has(path));
  ports.value = answer.ports;
  // A new port does not take over the choice while another is connected. Otherwise the first port
  // is chosen only if nothing was.
  if (added && !iotMonitorConnected.peek()) chosenPort.value = added.path;
  else chosenPort.value ||= answer.ports[0]?.path ?? '';
}

// ---- the connection

export async function connectIotMonitorFromSelections({ reuseLast = false } = {}): Promise<boolean> {
  const chosen = { path: chosenPort.peek(), baudRate: chosenRate.peek() };
  // Without an earlier success, `reuseLast` falls back to the selection.
  const target = (reuseLast && iotLastSuccessfulConnectSpec) || chosen;
  if (!target.path) {
    showStatus('Select a USB serial device first.');
    return false;
  }
  const answer = await desktopIDE.iotConnect(target);
  if (!answer.ok) {
    const { message, issue } = answer;
    showFailure(message, 'Could not connect to serial device.');
    // The message is searched too, for a refusal that comes without this issue. Other refusals
    // leave the hint alone, so an earlier reason stays on view.
    if (issue === 'port_busy' || /busy/i.test(message)) {
      reconnectHint.value = 'Port busy — close other apps using this USB serial device, then Reconnect.';
    } else if (issue === 'permission_denied' || /permission denied/i.test(message)) {
      reconnectHint.value = 'Permission denied — grant serial/USB access for this device, then Reconnect.';
    }
    return false;
  }
  const { path } = answer;
  // Goes by the path and rate of the answer, not by those asked for, so the selects show what is
  // really connected.
  showConnected(answer);
  // What was said before stays: it may tell why the line was lost.
  addOwnLine(`[connected] ${path} @ ${answer.baudRate}`);
  // A device that says nothing would never start a sync by itself, yet that it is connected is
  // news too.
  scheduleIotContextSync();
  showStatus(`IoT Monitor connected: ${path}${answer.simulated ? ' (simulator)' : ''}`);
  return true;
}

/** Also the connection that this window had before its page was loaded again. */
export function showConnected({ path, baudRate }: ConnectRequest): void {
  iotLastSuccessfulConnectSpec = { path, baudRate };
  chosenPort.value = path;
  chosenRate.value = baudRate;
  setIotMonitorConnectionState(true, path);
}

function setIotMonitorConnectionState(isConnected: boolean, path: string): void {
  iotMonitorConnected.value = isConnected;
  iotMonitorPortPath.value = path;
  if (isConnected) reconnectHint.value = '';
}

export async function connectIotVirtualDevice(): Promise<boolean> {
  // Set first, because the call below reads its target from this signal. It stays chosen if the
  // connection is refused.
  chosenPort.value = VIRTUAL_DEVICE;
  const isConnected = await connectIotMonitorFromSelections();
  if (isConnected) showStatus('Virtual IoT device connected — no USB hardware required.');
  return isConnected;
}

export async function disconnectIotMonitor(): Promise<void> {
  // The page's state is not touched here: the status event that follows sets it, so a wanted
  // disconnect and a lost line take the same path. After a refusal the monitor still counts as
  // connected.
  const answer = await desktopIDE.iotDisconnect();
  if (!answer.ok) return showFailure(answer.message, 'Could not disconnect IoT Monitor.');
  showStatus('IoT Monitor disconnected.');
}

desktopIDE.onIotStatus(({ connected, path = '', error, issue }: IotStatusEvent) => {
  // A success is dealt with where the connection was asked for, so just the end of one matters
  // here.
  if (connected) return;
  setIotMonitorConnectionState(false, path);
  addOwnLine(error ? `[error] ${error}` : '[disconnected]');
  if (error) {
    showStatus(error);
    logDev({ category: 'iot_serial', message: issue ? `${issue}: ${error}` : error });
  }
  // The first case that fits wins: a busy port is named as such whatever the issue says. With
  // neither error nor issue no hint is set, since the disconnect was wanted.
  if (/busy/i.test(error ?? '')) {
    reconnectHint.value = 'Port busy — release the serial port elsewhere, then Reconnect.';
  } else if (issue === 'device_disconnected') {
    reconnectHint.value = 'Device disconnected — check USB cable/port, then Reconnect.';
  } else if (error || issue) {
    reconnectHint.value = 'Serial issue — you can try Reconnect after fixing the error above.';
  }
});

// ---- what is said

desktopIDE.onIotData(({ text }) => {
  textLog.append(text, timestamp());
  // Each piece starts the wait anew, so a sync comes after a pause and not for each piece.
  scheduleIotContextSync();
});
desktopIDE.onIotDataHex(({ hex }) => hexLog.append(`${inPairs(hex)}\n`, timestamp()));

/**
 * The lookahead demands a further character, so no blank follows the last pair: "48656c" becomes
 * "48 65 6c".
 */
const inPairs = (hex: string) => hex.replace(/..(?=.)/g, '$& ');

/** Whoever clears the log wants none of it to be seen any more. */
export function forgetLogs(): void {
  textLog.clear();
  hexLog.clear();
  // The host keeps a buffer of its own, and what the agent is told is read from that one, so
  // clearing the page's logs would not be enough.
  void desktopIDE.iotClearLogBuffer();
}

function addOwnLine(line: string): void {
  // The device may have stopped in the middle of a line. After "temp=4" the text added is
  // "\n[disconnected]\n"; an empty log counts as being at the start of a line.
  const isAtStart = (textLog.blocks.peek().at(-1)?.text ?? '\n').endsWith('\n');
  textLog.append(`${isAtStart ? '' : '\n'}${line}\n`, timestamp());
}

function timestamp(): string {
  if (!iotMonitorTimestamps.peek()) return '';
  const now = new Date();
  const two = (part: number) => String(part).padStart(2, '0');
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(two).join(':');
  // Three places for the milliseconds: 7 ms after 9:05:03 gives "[09:05:03.007] ". `SENT` in the
  // panel expects this shape, so the two have to change together.
  return `[${time}.${String(now.getMilliseconds()).padStart(3, '0')}] `;
}

/** The log's lines that hold one of these are marked. */
export const iotLogHighlightHints = signal<readonly string[]>([]);
const HIGHLIGHT_MS = 12_000;
let iotLogHighlightTimer: ReturnType<typeof setTimeout> | undefined;

export function highlightIotLogsFromAiResponse(answer: string): void {
  const hints = extractIotLogHighlightHintsFromAiText(answer);
  const isMeant = (line: string) => iotLogLineMatchesHighlight(line, hints);
  // Unless a hint is found in the log, nothing happens: the panel does not open and earlier marks
  // stay until their time is up.
  if (!textLog.blocks.peek().some(({ text }) => text.split('\n').some(isMeant))) return;
  iotLogHighlightHints.value = hints;
  showMonitor();
  // Otherwise the timer of an earlier answer would take the new marks away too soon.
  clearTimeout(iotLogHighlightTimer);
  iotLogHighlightTimer = setTimeout(() => (iotLogHighlightHints.value = []), HIGHLIGHT_MS);
}

export const sentLines = keepSent();

export async function sendDraft(): Promise<void> {
  if (!iotMonitorConnected.peek()) return showStatus('Connect IoT Monitor before sending.');
  // Kept untrimmed, to tell after the answer whether the field has changed since.
  const typed = draft.peek();
  const input = typed.trim();
  if (!input) return;
  const isHex = iotMonitorHexSend.peek();
  const ending = LINE_ENDINGS[lineEnding.peek()]!.text;
  const hex = isHex ? readHex(input) : '';
  // Undefined means unreadable, while the empty string of text mode passes. Nothing has been sent
  // yet, so the draft stays.
  if (hex === undefined) return showStatus('HEX send expects an even number of hex characters.', 4_000);
  // The line ending goes along in hex too: "0x48 0x69" with a line feed is sent as 48690a.
  const answer = await desktopIDE.iotWrite(isHex ? { hex: hex + hexOf(ending) } : { text: input + ending });
  if (!answer.ok) return showFailure(answer.message, 'Unable to send serial data.');
  // Logged and remembered only once the host has accepted it, so a failed attempt appears neither
  // in the log nor among the lines to recall.
  addOwnLine(`${isHex ? '[tx hex]' : '[tx]'} ${input}`);
  sentLines.add(input);
  // What was typed meanwhile stays.
  if (draft.peek() === typed) draft.value = '';
}

/**
 * The panel draws a checkbox for each entry and writes straight to its signal. The id is both
 * element id and key, so it has to be unique.
 */
export const toggles: readonly (readonly [id: string, label: string, state: Signal<boolean>])[] = [
  ['iotAutoScrollToggle', 'Auto-scroll', iotMonitorAutoScroll],
  ['iotHexViewToggle', 'HEX view', iotMonitorHexView],
  ['iotHexSendToggle', 'HEX send', iotMonitorHexSend],
  ['iotTimestampToggle', 'Timestamps', iotMonitorTimestamps],
  ['iotIncludeAiToggle', 'Share with AI', iotIncludeInAiContext],
  ['iotAutoApproveSerialToggle', 'Auto-approve read-only', iotAutoApproveReadOnlySerial],
];
