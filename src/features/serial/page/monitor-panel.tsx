/** The serial monitor in the bottom panel. */
import './serial.css';
import { type Signal, useSignalEffect } from '@preact/signals';
import { useEffect, useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import { isMarked } from '../../../ui/marked.ts';
import { goBackFrom } from '../../workbench/page/focus.ts';
import type { SerialPortInfo } from '../channels.ts';
import { iotLogLineMatchesHighlight } from '../highlight.ts';
import { LINE_ENDINGS } from '../sending.ts';
import {
  chosenPort,
  chosenRate,
  connectIotMonitorFromSelections,
  connectIotVirtualDevice,
  disconnectIotMonitor,
  draft,
  forgetLogs,
  hexLog,
  iotLogHighlightHints,
  iotMonitorAutoScroll,
  iotMonitorFilterText,
  iotMonitorHexSend,
  iotMonitorHexView,
  lineEnding,
  noPorts,
  ports,
  reconnectHint,
  refreshIotPortList,
  sendDraft,
  sentLines,
  textLog,
  toggles,
} from './monitor.ts';
import {
  iotAutoApproveReadOnlySerial,
  iotIncludeInAiContext,
  iotMonitorConnected,
  iotMonitorPortPath,
  keysForDevice,
  openMonitor,
} from './state.ts';

const RATES = [9_600, 19_200, 38_400, 57_600, 115_200, 230_400];

export function MonitorPanel() {
  // `void` drops the promise: what an effect returns is taken for its cleanup function.
  useEffect(() => void refreshIotPortList(), []);
  return (
    <div class="serial">
      <div class="serial-controls">
        <Connection />
        <div class="serial-row serial-toggles">
          {toggles.map(([id, label, state]) => (
            <label key={id}>
              <input
                id={id}
                type="checkbox"
                checked={state.value}
                onChange={(event) => (state.value = event.currentTarget.checked)}
              />
              {label}
            </label>
          ))}
        </div>
        <AssistLine />
      </div>
      <Sending />
      <div class="serial-said">
        <Output />
        <ReconnectBanner />
      </div>
    </div>
  );
}

function AssistLine() {
  const port = iotMonitorPortPath.value || 'device';
  const isShared = iotIncludeInAiContext.value;
  const shared = isShared
    ? `Live serial stream from ${port} is shared with QAV AI.`
    : 'Serial stream is connected but not shared with AI (enable Share with AI).';
  const idle = textLog.blocks.value.length
    ? 'Recent serial output is available — click Analyze with QAV in the panel header.'
    : 'Connect a USB serial device to stream firmware logs into QAV AI.';
  // With sharing off, the auto-approve toggle alone adds nothing to the text.
  const approves = iotAutoApproveReadOnlySerial.value && isShared;
  const text =
    (iotMonitorConnected.value ? shared : idle) +
    (approves ? ' Read-only agent serial queries (e.g. AT+CSQ?) auto-approve.' : '');
  return (
    <p class="serial-assist aside" data-tip={text}>
      {text}
    </p>
  );
}

/**
 * Shows as long as there is a hint. Reconnect asks for the connection that worked last, not for
 * what is selected now. Success empties the hint by way of the connection state; after a refusal
 * the banner stays, with the old reason or a new one.
 */
function ReconnectBanner() {
  if (!reconnectHint.value) return null;
  return (
    <div class="serial-row serial-banner" role="alert">
      <p>{reconnectHint.value}</p>
      <button
        type="button"
        id="iotReconnectBtn"
        onClick={() => talk(() => connectIotMonitorFromSelections({ reuseLast: true }))}
      >
        Reconnect
      </button>
      <button
        type="button"
        id="iotReconnectDismissBtn"
        class="quiet"
        onClick={() => (reconnectHint.value = '')}
      >
        Dismiss
      </button>
    </div>
  );
}

/** What one writes next is for the device. */
function talk(connect: () => Promise<boolean>): void {
  // The monitor opens at once, without waiting for the device. The answer can be dropped here,
  // since the connect functions report a refusal themselves.
  openMonitor();
  void connect();
}

/** A command goes to the device that one sees chosen. */
function choose<T>(choice: Signal<T>, value: T): void {
  // Stored before anything connects, because the delayed call reads port and rate from their
  // signals. Choosing 9600 while connected at 115200 asks for the same path again at 9600; while
  // nothing is connected, the choice just waits for Connect.
  choice.value = value;
  // The list takes the keyboard back when it closes.
  if (iotMonitorConnected.peek()) setTimeout(() => talk(connectIotMonitorFromSelections));
}

function Connection() {
  // The chosen port may be missing from the list. It then gets an option of its own below, as
  // otherwise the select could not show which port a connection would ask for: `/nowhere` reads
  // "/nowhere (not found)" beside other ports, and with no ports at all the reason for that stands
  // there.
  const [all, chosen] = [ports.value, chosenPort.value];
  const isConnected = iotMonitorConnected.value;
  return (
    <div class="serial-row">
      <select
        class="serial-port"
        aria-label="Serial port"
        value={chosen}
        onPointerEnter={refreshIotPortList}
        onChange={(event) => choose(chosenPort, event.currentTarget.value)}
      >
        {all.map((port) => (
          <option key={port.path} value={port.path}>
            {labelOf(port)}
          </option>
        ))}
        {!all.some(({ path }) => path === chosen) && (
          <option value={chosen}>{all.length ? `${chosen} (not found)` : noPorts.value}</option>
        )}
      </select>
      <select
        aria-label="Baud rate"
        value={chosenRate.value}
        onChange={(event) => choose(chosenRate, Number(event.currentTarget.value))}
      >
        {RATES.map((rate) => (
          <option key={rate}>{rate}</option>
        ))}
      </select>
      <button type="button" id="iotRefreshBtn" onClick={refreshIotPortList}>
        Refresh
      </button>
      <button
        type="button"
        id="iotVirtualDeviceBtn"
        data-tip="Connect QAV virtual ESP32 — no USB hardware"
        onClick={() => talk(connectIotVirtualDevice)}
      >
        Virtual device
      </button>
      <button
        type="button"
        id="iotConnectBtn"
        class={isConnected ? '' : 'primary'}
        disabled={isConnected}
        onClick={() => talk(connectIotMonitorFromSelections)}
      >
        Connect
      </button>
      <button type="button" id="iotDisconnectBtn" disabled={!isConnected} onClick={disconnectIotMonitor}>
        Disconnect
      </button>
      <button type="button" id="iotClearBtn" onClick={forgetLogs}>
        Clear
      </button>
      <select
        class="serial-ending"
        aria-label="Line ending"
        value={lineEnding.value}
        onChange={(event) => (lineEnding.value = event.currentTarget.value)}
      >
        {Object.entries(LINE_ENDINGS).map(([id, { label }]) => (
          <option key={id} value={id}>
            {label}
          </option>
        ))}
      </select>
    </div>
  );
}

function labelOf({ path, manufacturer, friendlyName, vendorId, productId, virtual }: SerialPortInfo): string {
  if (virtual) return friendlyName;
  // Both ids are needed for the second part, and absent parts drop out. Manufacturer M with ids 12
  // and 34 on path P gives "P (M · 12:34)"; with neither part the path stands alone.
  const about = [manufacturer, vendorId && productId && `${vendorId}:${productId}`].filter(Boolean);
  return about.length ? `${path} (${about.join(' · ')})` : path;
}

function Sending() {
  const field = useRef<HTMLInputElement>(null);
  // Reading the signal here draws the form again when a request for the keyboard comes in, which
  // lets the effect below answer it.
  const keys = keysForDevice.value;
  useLayoutEffect(() => {
    if (!keys) return;
    // Emptied before use, so that one request is answered once: the render that this causes finds
    // nothing and returns early.
    keysForDevice.value = undefined;
    const { text, isInUse } = keys();
    // Added to the end, so a draft "AT" and the keys "+R" become "AT+R" and nothing typed earlier
    // is lost.
    draft.value += text;
    // A layout effect runs when the elements are in place, so the field exists by now.
    if (isInUse) field.current!.focus();
  }, [keys]);
  // The filter sits in the same form as the draft. Its Enter is therefore stopped, or it would
  // submit the form and send the draft to the device.
  return (
    <form class="serial-row" onSubmit={() => void sendDraft()}>
      <input
        id="iotFilterInput"
        class="serial-filter"
        aria-label="Filter output"
        placeholder="Filter output..."
        value={iotMonitorFilterText.value}
        onInput={(event) => (iotMonitorFilterText.value = event.currentTarget.value)}
        onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
      />
      <input
        ref={field}
        id="iotSendInput"
        class="serial-draft"
        aria-label="Data for the device"
        placeholder={
          iotMonitorHexSend.value ? 'Send hex bytes (e.g. 48 65 6c 6c 6f)' : 'Send data to device...'
        }
        autocomplete="off"
        spellcheck={false}
        value={draft.value}
        onInput={(event) => (draft.value = event.currentTarget.value)}
        onKeyDown={(event) => {
          if (event.key === 'Escape') goBackFrom('.serial-draft');
          // `recall` answers undefined for a key that it does not deal with, such as a letter, and
          // the draft then stays as it is. `??` lets an empty string count as an answer.
          draft.value = sentLines.recall(event, draft.peek()) ?? draft.peek();
        }}
      />
      <button type="submit" id="iotSendBtn">
        Send
      </button>
    </form>
  );
}

/** In px. */
const LINE_HEIGHT = 18;
/** Who has scrolled up reads there; at the end one follows again. */
const isAtEnd = ({ scrollHeight, scrollTop, clientHeight }: Element) =>
  scrollHeight - scrollTop - clientHeight < LINE_HEIGHT;

function Output() {
  const area = useRef<HTMLDivElement>(null);
  // Where the area was scrolled to last. It is a ref, since a change of it must not draw anything.
  const top = useRef(0);
  // Both logs fill all the time, whichever is shown, so a switch of view also has the earlier
  // output. Additions to the one that is not shown do not draw this again.
  const { blocks } = iotMonitorHexView.value ? hexLog : textLog;
  const filter = iotMonitorFilterText.value.trim().toLowerCase();
  // The id goes along unchanged as the key, and an equal text keeps its memoized element, so new
  // output redraws just the blocks whose text differs. Blocks that the filter leaves empty are
  // dropped.
  const shown = blocks.value
    .map(({ id, text }) => ({ id, text: filter ? linesWith(filter, text) : text }))
    .filter(({ text }) => text !== '');
  // Does not scroll while something in the area is marked, or the text would move away under the
  // selection.
  const toEnd = () => isMarked(area.current!) || area.current!.scrollTo({ top: area.current!.scrollHeight });
  // Before it is painted: else each piece would be drawn twice.
  useLayoutEffect(() => {
    // The effect has no dependency list, so it runs after each render and thus follows each new
    // piece of output.
    if (iotMonitorAutoScroll.peek()) toEnd();
  });
  useSignalEffect(() => {
    if (!iotMonitorAutoScroll.value) return;
    // Also when it has been hidden, or gets smaller.
    const observer = new ResizeObserver(toEnd);
    // Observing also reports the first size, so switching auto-scroll on goes to the end without
    // waiting for output.
    observer.observe(area.current!);
    return () => observer.disconnect();
  });
  return (
    <div
      ref={area}
      class="serial-output"
      role="log"
      aria-live="off"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls is reached by keyboard
      tabIndex={0}
      onScroll={({ currentTarget }) => {
        // With a height of 1000, of which 200 show, the end is at 800. Going up to 700 leaves 100
        // px and switches following off; coming back to 790 leaves 10, less than a line, and
        // switches it on. Moving down without reaching the end changes nothing, so output that
        // grows during a scroll does not stop the following.
        const isUp = currentTarget.scrollTop < top.current;
        // Must come after the comparison, which needs the former position.
        top.current = currentTarget.scrollTop;
        if (isUp || isAtEnd(currentTarget)) iotMonitorAutoScroll.value = isAtEnd(currentTarget);
      }}
      data-selectable
    >
      {shown.length ? (
        shown.map(({ id, text }) => <Lines key={id} text={text} hints={iotLogHighlightHints.value} />)
      ) : (
        <p class="serial-nothing">
          {blocks.value.length ? 'No line matches the filter.' : 'No serial output yet.'}
        </p>
      )}
    </div>
  );
}

/**
 * `filter` must come in lower case, as just the lines are lowered here. With "err", the text
 * "Error 1\r\nok\r\nerr 2" becomes "Error 1\nerr 2".
 */
const linesWith = (filter: string, text: string) =>
  text
    .split(/\r?\n/)
    .filter((line) => line.toLowerCase().includes(filter))
    .join('\n');

/** Colours that a device sets are not drawn. */
const COLOURS = /\x1b\[[\d;]*m/g;
/**
 * Fits the lines that `sendDraft` adds, with or without a time: "[tx] AT" and "[09:05:03.007] [tx
 * hex] 48". The marker has to open the line, so one further along does not count.
 */
const SENT = /^(?:\[[\d:.]+\] )?\[tx(?: hex)?\] /;

/** The same element for the same text: nothing is compared or drawn again. */
const Lines = ({ text, hints }: { text: string; hints: readonly string[] }) =>
  useMemo(() => <div class="serial-lines">{partsOf(text, hints)}</div>, [text, hints]);

/** Each line is a text of its own: what somebody has marked stays marked when others come. */
function partsOf(text: string, hints: readonly string[]) {
  // Colours go first, since a code at the start of a line would keep `SENT` from matching. Several
  // carriage returns before a line feed count as one line end.
  const lines = text.replace(COLOURS, '').split(/\r*\n/);
  return lines.map((line, index) => {
    // Splitting took the line ends away, and each line but the last gets its own back: "a\r\nb\n"
    // yields "a\n", "b\n" and an empty rest.
    const whole = index < lines.length - 1 ? `${line}\n` : line;
    if (iotLogLineMatchesHighlight(line, hints)) return <mark key={index}>{line}</mark>;
    return SENT.test(line) ? <b key={index}>{whole}</b> : whole;
  });
}
