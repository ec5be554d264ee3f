/** Answers what the page asks about serial devices. */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { recordOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import { type SerialPortInfo, serialChannels, VIRTUAL_DEVICE } from '../channels.ts';
import { openSerial, type Serial } from './connection.ts';
import { listPorts, loadPorts } from './ports.ts';

/**
 * Heads the list of ports in each outcome below, so there is something to connect to even where
 * the library does not load.
 */
const VIRTUAL_PORT: SerialPortInfo = {
  path: VIRTUAL_DEVICE,
  manufacturer: 'QAV IoT Lab',
  friendlyName: 'QAV Virtual Device (no hardware)',
  virtual: true,
};

interface SerialHost {
  readonly bridge: Bridge;
  readonly config: Pick<Config, 'endpoints'>;
  readonly platform: Pick<PlatformClient, 'postJson'>;
}

export function registerSerial({ bridge, config, platform }: SerialHost): Serial {
  const { handle } = bridge;
  const serial = openSerial(bridge);

  handle(serialChannels.iotListPorts, async () => {
    const library = await loadPorts();
    if (!library) return { ports: [VIRTUAL_PORT], simulatorOnly: true as const };
    try {
      return { ports: [VIRTUAL_PORT, ...(await listPorts(library))] };
    } catch (error) {
      const message = (error as Error).message || 'Could not list USB serial ports.';
      // A failed listing still counts as an answer: the virtual device stays on offer, and the
      // message tells why the others are absent.
      return { ok: true as const, ports: [VIRTUAL_PORT], message };
    }
  });
  handle(serialChannels.iotConnect, serial.connect);
  handle(serialChannels.iotResume, (_, window) => serial.resume(window));
  handle(serialChannels.iotDisconnect, (_, window) => serial.disconnect(window));
  handle(
    serialChannels.iotWrite,
    async (request, window) => {
      const { bytes, shown } = readWrite(request);
      // Checked after decoding, since an empty `hex` passes the pattern below and a request with
      // neither field becomes empty text.
      if (bytes.length === 0) throw new Refusal('Nothing to send.');
      await serial.write(bytes, shown, window);
      return {};
    },
    'Unable to send serial data.',
  );
  handle(serialChannels.iotGetLogBuffer, serial.snapshot);
  handle(serialChannels.iotClearLogBuffer, () => {
    serial.clearLog();
    return {};
  });
  handle(serialChannels.syncIotContext, async (context) => {
    try {
      const reply = await platform.postJson(config.endpoints.iotContext, context);
      return recordOf(reply);
    } catch (error) {
      // Offline it comes every few seconds: nothing to report.
      throw new Refusal((error as Error).message || 'IoT context sync failed.');
    }
  });
  return serial;
}

/**
 * `hex` wins when both fields are given. The bytes go to the device, while `shown` is only for the
 * log.
 */
function readWrite(request: { readonly text?: unknown; readonly hex?: unknown }) {
  if (request.hex === undefined) {
    const text = String(request.text ?? '');
    return { bytes: Buffer.from(text), shown: `[tx] ${text}` };
  }
  const hex = String(request.hex);
  // Buffer.from stops silently at the first pair that is not hex, so a mistyped string would go
  // out cut short. Here 'ff0' is refused, and '41540a' gives three bytes. Spaces between pairs are
  // refused too.
  if (!/^(?:[\da-f]{2})*$/i.test(hex))
    throw new Refusal('HEX send expects an even number of hex characters.');
  return { bytes: Buffer.from(hex, 'hex'), shown: `[tx hex] ${hex}` };
}
