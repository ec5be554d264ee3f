/** Answers what the page asks about serial devices. */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { type SerialPortInfo, serialChannels, VIRTUAL_DEVICE } from '../channels.ts';
import { openSerial, type Serial } from './connection.ts';
import { listPorts, loadPorts } from './ports.ts';

const VIRTUAL_PORT: SerialPortInfo = {
  path: VIRTUAL_DEVICE,
  manufacturer: 'QAV IoT Lab',
  friendlyName: 'QAV Virtual Device (no hardware)',
  virtual: true,
};

export function registerSerial({ bridge }: { readonly bridge: Bridge }): Serial {
  const { handle } = bridge;
  const serial = openSerial(bridge);

  handle(serialChannels.iotListPorts, async () => {
    const library = await loadPorts();
    if (!library) return { ports: [VIRTUAL_PORT], simulatorOnly: true as const };
    try {
      return { ports: [VIRTUAL_PORT, ...(await listPorts(library))] };
    } catch (error) {
      const message = (error as Error).message || 'Could not list USB serial ports.';
      return { ok: true as const, ports: [VIRTUAL_PORT], message };
    }
  });
  handle(serialChannels.iotConnect, serial.connect);
  handle(serialChannels.iotDisconnect, (_, window) => serial.disconnect(window));
  handle(
    serialChannels.iotWrite,
    async (request, window) => {
      const { bytes, shown } = readWrite(request);
      if (bytes.length === 0) throw new Refusal('Nothing to send.');
      await serial.write(bytes, shown, window);
      return {};
    },
    'Unable to send serial data.',
  );
  handle(serialChannels.iotGetLogBuffer, serial.snapshot);
  return serial;
}

function readWrite(request: { readonly text?: unknown; readonly hex?: unknown }) {
  if (request.hex === undefined) {
    const text = String(request.text ?? '');
    return { bytes: Buffer.from(text), shown: `[tx] ${text}` };
  }
  const hex = String(request.hex);
  if (!/^(?:[\da-f]{2})*$/i.test(hex))
    throw new Refusal('HEX send expects an even number of hex characters.');
  return { bytes: Buffer.from(hex, 'hex'), shown: `[tx hex] ${hex}` };
}
