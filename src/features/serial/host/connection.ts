/** The one serial connection of the application, to a port or to the virtual device, and its log. */
import { StringDecoder } from 'node:string_decoder';
import { setTimeout as pause } from 'node:timers/promises';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import {
  type Connected,
  type ConnectIssue,
  type ConnectRequest,
  DEFAULT_BAUD_RATE,
  type EndReason,
  type IotLogSnapshot,
  serialChannels,
  VIRTUAL_DEVICE,
} from '../channels.ts';
import type { Line, LineEvents } from './line.ts';
import { createLog } from './log.ts';
import { loadPorts, openPort } from './ports.ts';
import { startVirtualDevice } from './virtual-device.ts';

interface Held extends ConnectRequest {
  window: PageWindow;
  readonly opening: Promise<Line>;
  /** Once it is open. */
  line?: Line;
  /** Passes on what has come so far. */
  flush(): void;
}

/** A port hands out a few bytes at a time; what comes within so many ms is one piece. */
const GATHERING_MS = 50;
/** So long a line waits, in ms, for its window's page to load again: opening a port anew would restart many a device. */
const RELOADING_MS = 5_000;
/** How long a new connection waits for the one before it to let go of its port. */
const LETTING_GO_MS = 2_000;

const NOT_CONNECTED = 'IoT Monitor is not connected.';

export type Serial = ReturnType<typeof openSerial>;

export function openSerial(bridge: Bridge) {
  const log = createLog();
  let held: Held | undefined;
  let lastClose: Promise<unknown> = Promise.resolve();

  async function connect(request: ConnectRequest, window: PageWindow): Promise<Connected> {
    const path = String(request.path ?? '').trim();
    const baudRate = Number(request.baudRate || DEFAULT_BAUD_RATE);
    if (!path) throw new Refusal('Select a serial port first.');
    if (!Number.isFinite(baudRate) || baudRate <= 0) throw new Refusal('Invalid baud rate.');
    if (held) end(held, 'reconnect');

    const target = { path, baudRate };
    const received = gather((bytes, text) => {
      log.append(text);
      if (text) bridge.push(own.window, serialChannels.onIotData, { text, path });
      return bridge.deliver(own.window, serialChannels.onIotDataHex, { hex: bytes.toString('hex'), path });
    });
    const opening = open(target, {
      onData: (bytes) => held === own && received.take(bytes),
      onEnd: (error) => held === own && end(own, 'closed', error),
    });
    const own: Held = { ...target, window, opening, flush: received.flush };
    held = own;
    giveTo(window, own);
    let line: Line;
    try {
      line = await opening;
    } catch (error) {
      if (held === own) held = undefined;
      throw error instanceof Refusal ? error : whyNotOpened(error as Error);
    }
    if (held !== own) throw new Refusal('The connection was called off.');
    own.line = line;
    log.begin(path, baudRate);
    const connected = stateOf(own);
    bridge.push(own.window, serialChannels.onIotStatus, connected);
    return connected;
  }

  const stateOf = ({ path, baudRate }: Held): Connected => ({
    connected: true,
    path,
    baudRate,
    ...(path === VIRTUAL_DEVICE ? { simulated: true } : {}),
  });

  /** The connection ends with its window. */
  function giveTo(window: PageWindow, own: Held): void {
    own.window = window;
    const leave = () => held === own && own.window === window && end(own, 'window_closed');
    window.onClosed(() => {
      if (window.desktopWindow) setTimeout(leave, RELOADING_MS).unref();
      else leave();
    });
  }

  async function open(target: ConnectRequest, events: LineEvents): Promise<Line> {
    await Promise.race([lastClose, pause(LETTING_GO_MS, undefined, { ref: false })]);
    if (target.path === VIRTUAL_DEVICE) return startVirtualDevice(events.onData);
    const ports = await loadPorts();
    if (!ports) throw new Refusal('Serial monitor unavailable on this build.');
    return openPort(ports, target, events);
  }

  function end(own: Held, reason: EndReason, error?: Error): void {
    own.flush();
    held = undefined;
    lastClose = own.opening.then((line) => line.close()).catch(() => {});
    log.end(reason === 'reconnect' ? '' : reason);
    const { path, baudRate, window } = own;
    const byItself = reason === 'closed' && { path, baudRate, ...trouble(error) };
    bridge.push(window, serialChannels.onIotStatus, {
      connected: false,
      ...(!error && { reason }),
      ...byItself,
    });
  }

  /** The open connection, for the window that owns it. */
  function lineOf(window: PageWindow): Line {
    if (!held?.line) throw new Refusal(NOT_CONNECTED);
    if (held.window !== window) throw new Refusal('Another window owns the current IoT Monitor connection.');
    return held.line;
  }

  return {
    connect,
    resume(window: PageWindow): Connected | { connected: false } {
      const name = held?.window.desktopWindow;
      if (!held?.line || !name || name !== window.desktopWindow) return { connected: false };
      giveTo(window, held);
      return stateOf(held);
    },
    disconnect(window: PageWindow): { connected: false } {
      if (held && held.window !== window) {
        throw new Refusal('Another window owns the current IoT monitor connection.');
      }
      if (held) end(held, 'manual');
      return { connected: false };
    },
    /** `shown` is how the log names it. */
    async write(bytes: Buffer, shown: string, window: PageWindow): Promise<void> {
      const line = lineOf(window);
      log.answer(bytes.toString().trim());
      await line.write(bytes);
      log.append(`\n${shown}\n`);
    },
    /** Writes what the window itself has not typed, so it is shown there, and gives back what is said until `ms` later. */
    async ask(bytes: Buffer, shown: string, ms: number, window: PageWindow): Promise<string> {
      const line = lineOf(window);
      const { path, flush } = held!;
      flush();
      const mark = log.mark();
      await line.write(bytes);
      const text = `\n${shown}\n`;
      log.append(text);
      bridge.push(window, serialChannels.onIotData, { text, path });
      await pause(ms);
      flush();
      return log.since(mark);
    },
    clearLog: log.clear,
    snapshot: (): IotLogSnapshot => ({ ...log.snapshot(), simulated: held?.path === VIRTUAL_DEVICE }),
  };
}

/** So many bytes wait for a page that is not done with those before. */
const MOST_WAITING = 50_000;

/**
 * Joins what comes in quick succession, and while the page is busy; of a device that says more than anybody can read, the end. A
 * character whose bytes come apart is given out whole.
 */
function gather(pass: (bytes: Buffer, text: string) => Promise<void>) {
  const decoder = new StringDecoder('utf8');
  let waiting = Buffer.alloc(0);
  let gap = '';
  let isDue = false;
  let passed = Promise.resolve();
  function flush(): void {
    if (!waiting.length) return;
    passed = pass(waiting, gap + decoder.write(waiting));
    [waiting, gap] = [Buffer.alloc(0), ''];
  }
  async function flushOnceTaken(): Promise<void> {
    await passed;
    isDue = false;
    flush();
  }
  return {
    flush,
    take(bytes: Buffer): void {
      if (waiting.length > MOST_WAITING) [waiting, gap] = [Buffer.alloc(0), '\n[…]\n'];
      waiting = Buffer.concat([waiting, bytes]);
      if (!isDue) setTimeout(flushOnceTaken, GATHERING_MS);
      isDue = true;
    },
  };
}

function trouble(error: Error | undefined) {
  if (!error) return { issue: 'device_disconnected' } as const;
  const message = error.message || 'Serial connection error';
  const isGone = /disconnect|not open|enoent/i.test(message);
  return { error: message, issue: isGone ? 'device_disconnected' : 'serial_error' } as const;
}

const OPENING_FAILURES: readonly { fits: RegExp; issue: ConnectIssue; tip: string }[] = [
  {
    fits: /ebus|resource busy|port is busy|cannot lock port/i,
    issue: 'port_busy',
    tip: '\nTip: Close other apps using this serial port or pick a different port.',
  },
  {
    fits: /eacces|permission denied/i,
    issue: 'permission_denied',
    tip: '\nTip: Grant serial/USB permissions or run with sufficient access for this device.',
  },
  {
    fits: /enoent|no such file/i,
    issue: 'unknown',
    tip: '\nTip: Check that the device is plugged in, then refresh the list of ports.',
  },
];

function whyNotOpened({ message }: Error): Refusal {
  const reason = message || 'Unable to connect serial port.';
  const { issue, tip } = OPENING_FAILURES.find(({ fits }) => fits.test(reason)) ?? {
    issue: 'unknown',
    tip: '',
  };
  return new Refusal(reason + tip, { issue });
}
