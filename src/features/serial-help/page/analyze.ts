/** "Analyze with QAV": what the serial log says, and what to do about it. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { currentRun } from '../../agent/page/run.ts';
import { send } from '../../agent/page/send.ts';
import { activeChat, addTurn, newChat } from '../../chat/page/chats.ts';
import { sectionOf } from '../../context/page/sendable.ts';
import { namedIn } from '../../context/page/targets.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { currentDocument } from '../../editor/page/documents.ts';
import { chatNameOf, type Subject } from '../../prompt/subject.ts';
import { scrubText } from '../../secrets/texts.ts';
import { type IotLogSnapshot, VIRTUAL_DEVICE } from '../../serial/channels.ts';
import { highlightIotLogsFromAiResponse } from '../../serial/page/monitor.ts';
import { iotIncludeInAiContext, iotMonitorConnected } from '../../serial/page/state.ts';
import { analyzeVirtualDevice } from '../../serial/page/virtual-device.ts';
import { showStatus } from '../../status/page/status.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree } from '../../workspace/page/tree.ts';
import { relativePath } from '../../workspace/paths.ts';

/**
 * Works on one snapshot of the log, taken at the start: what the device says while the person is
 * being asked is not in the prompt. The checks run from the cheapest to the one that disturbs, so
 * the question about consent comes only when there is text to send and no run in the way.
 */
export async function triggerAnalyzeWithQav(): Promise<void> {
  const log = await desktopIDE.iotGetLogBuffer();
  // Thrown and not shown here, so that whoever started the analysis gets the failure with its
  // message.
  if (!log.ok) throw new Error(log.message);
  // Stands before the checks for an empty log, a current run and consent, because this analysis is
  // made locally and needs none of them.
  if (log.path === VIRTUAL_DEVICE) {
    const analysis = await analyzeVirtualDevice();
    setAssistantPanelOpen(true);
    // The new chat has to be the active one before the turn is added, or the analysis would land
    // in the chat that was open.
    activeChat.value = newChat();
    const captured = new Date().toLocaleTimeString();
    addTurn(`Analyze QAV Virtual Device serial log\nPort: ${log.path}\nCaptured: ${captured}`, analysis);
    highlightIotLogsFromAiResponse(analysis);
    return showStatus('Analyzed QAV Virtual Device locally — see Assistant panel.');
  }
  // A log of nothing but blanks and line ends counts as empty.
  if (!log.text.trim()) {
    return showStatus('No serial output yet — connect a device first, then Analyze with QAV.');
  }
  if (currentRun.peek()) return showStatus('Stop the current QAV Agent run first, then analyze again');
  // With sharing on, the dialog is skipped. A yes holds for this call alone: the setting itself is
  // not changed.
  const maySend =
    iotIncludeInAiContext.peek() ||
    (await confirm({
      title: 'Send the serial log to QAV?',
      message: '“Share with AI” is off. To analyze the log, its last lines are sent to the agent this once.',
      confirmLabel: 'Send',
    }));
  if (!maySend) return;
  const prompt = await buildIotHardwareDebugPrompt(log);
  setAssistantPanelOpen(true);
  const subject: Subject = { kind: 'serial', port: log.path };
  activeChat.value = newChat([], { name: chatNameOf(subject) });
  // What is being written there stays for the next prompt.
  await send(prompt, { subject });
}

const MOST_LINES = 40;
const MOST_OF_ACTIVE = 2_500;
const MOST_OF_FILE = 2_000;

/**
 * Scrubs the whole text before cutting it to its last lines: the name or head that gives a secret
 * away may stand in a line that the cut drops. Blank lines go before the count, so 100 lines of
 * which 70 hold text leave the last 40 of those 70.
 */
async function buildIotHardwareDebugPrompt({ text, path, baudRate }: IotLogSnapshot): Promise<string> {
  const lines = scrubText(text)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .slice(-MOST_LINES)
    .join('\n');
  // Files are looked for in the shortened, scrubbed lines, so one that was named only further up
  // brings no section.
  const sections = await firmwareFor(lines);
  return [
    'Debug this hardware / firmware issue using the live IoT Serial Monitor stream.',
    `Serial port: ${path || 'unknown'}`,
    `Baud rate: ${baudRate}`,
    `Connection: ${iotMonitorConnected.peek() ? 'connected (live)' : 'disconnected (buffer only)'}`,
    '',
    '## Recent serial output',
    '```',
    lines || '(no serial output captured yet)',
    '```',
    '',
    '## Relevant firmware / project files',
    sections.join('\n\n') || '(No matching firmware files detected — focus on the serial log)',
    '',
    'Please provide:',
    '1) What the device is reporting (boot state, errors, sensor values)',
    '2) Root cause in firmware or configuration',
    '3) Exact code or config changes',
    '4) Serial commands or tests to verify the fix',
    '',
    'Stay on firmware/hardware. Do not redesign unrelated web dashboard CSS/HTML.',
  ].join('\n');
}

/** The file in the editor and those that the log names; else the usual place of a device's program. */
async function firmwareFor(lines: string): Promise<string[]> {
  const root = folder.peek();
  const active = currentDocument.peek()?.path ?? '';
  await refreshTree();
  // The open file gets its own section first, with its own limit, and must not appear twice.
  const named = [...namedIn(lines)].filter((path) => path !== active);
  // An empty string stands for "no section", both for a path that does not look like firmware and
  // in the filters below.
  const firmwareAt = (path: string, most: number) =>
    looksLikeFirmware(relativePath(root, path)) ? sectionOf(path, most) : '';
  // Empty results are dropped before the cut to two, so a named file without a section takes no
  // place from a later one. With the open file that makes three sections at most.
  const others = await Promise.all(named.map((path) => firmwareAt(path, MOST_OF_FILE)));
  const sections = [await firmwareAt(active, MOST_OF_ACTIVE), ...others.filter(Boolean).slice(0, 2)].filter(
    Boolean,
  );
  // Without a folder there is no usual place to look in either.
  if (sections.length || !root) return sections;
  const usual = ['edge-node-stub.ino', 'README.md'].map((name) =>
    sectionOf(`${root}/device/${name}`, MOST_OF_FILE),
  );
  // Both are read, but the README is used only when the sketch gave nothing. It skips
  // `looksLikeFirmware`, which would refuse its ending.
  return (await Promise.all(usual)).filter(Boolean).slice(0, 1);
}

/**
 * The exclusions come first and win: `device/notes.md` and `public/app.c` are refused, while
 * `device/Makefile` passes for its folder alone. Lower case and forward slashes let `src\Main.CPP`
 * pass as well.
 */
function looksLikeFirmware(path: string): boolean {
  const name = path.toLowerCase().replaceAll('\\', '/');
  if (/\.(?:html?|css|md|json|lock)$|(?:^|\/)(?:public|css|js|node_modules)\//.test(name)) return false;
  return /\.(?:ino|cpp|c|h|hpp|py|rs|toml)$|(?:^|\/)device\//.test(name);
}
