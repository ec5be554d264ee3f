/** The machine's serial ports. The library for them loads when they are first asked for. */
import { oneByOne } from '../../../in-turn.ts';
import type { SerialPortInfo } from '../channels.ts';
import type { Line, LineEvents } from './line.ts';

/** Undefined where the library does not work. */
export const loadPorts = async () => {
  try {
    return (await import('serialport')).SerialPort;
  } catch {
    return undefined;
  }
};

type Ports = NonNullable<Awaited<ReturnType<typeof loadPorts>>>;

export async function listPorts(ports: Ports): Promise<SerialPortInfo[]> {
  const found: readonly Record<string, string | undefined>[] = (await ports.list()).map((port) => ({
    ...port,
  }));
  return found
    .map((port) => {
      const said = (name: string) => port[name]?.trim() ?? '';
      return {
        path: said('path'),
        manufacturer: said('manufacturer'),
        serialNumber: said('serialNumber'),
        vendorId: said('vendorId'),
        productId: said('productId'),
        friendlyName: said('friendlyName') || said('manufacturer') || said('path'),
      };
    })
    .filter(({ path }) => path !== '');
}

export async function openPort(
  ports: Ports,
  { path, baudRate }: { path: string; baudRate: number },
  { onData, onEnd }: LineEvents,
): Promise<Line> {
  const port = new ports({ path, baudRate, autoOpen: false });
  await new Promise<void>((resolve, reject) => port.open((error) => (error ? reject(error) : resolve())));
  // A write that is under way when the device goes would wait for ever.
  const gone = new Promise<never>((_, reject) => {
    port.once('close', () => reject(new Error('The device was disconnected.')));
  });
  gone.catch(() => {});
  port.on('data', onData);
  port.on('error', onEnd);
  port.on('end', () => onEnd());
  port.on('close', () => onEnd());
  const write = (bytes: Buffer) =>
    new Promise<void>((resolve, reject) => {
      const done = (error: Error | null | undefined) => (error ? reject(error) : resolve());
      port.write(bytes, (error) => (error ? reject(error) : port.drain(done)));
    });
  // Each wait for a device takes one of the few threads that also read and save files.
  const inTurn = oneByOne();
  return {
    write: (bytes) => Promise.race([inTurn(() => write(bytes)), gone]),
    close: () => new Promise((resolve) => port.close(() => resolve())),
  };
}
