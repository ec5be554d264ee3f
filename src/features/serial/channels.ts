/**
 * What the page may ask of the one serial connection. The window that has connected owns it: it alone may write, and
 * what the device sends and how the connection ends is told to it.
 */
import { push, request } from '../../bridge/channel.ts';

/** A device of the application's own: everything works without hardware too. */
export const VIRTUAL_DEVICE = 'QAV://virtual-iot-device';

export const DEFAULT_BAUD_RATE = 115_200;

/** What the system does not say of a port is empty. */
export interface SerialPortInfo {
  readonly path: string;
  readonly manufacturer: string;
  readonly friendlyName: string;
  readonly serialNumber?: string;
  readonly vendorId?: string;
  readonly productId?: string;
  readonly virtual?: true;
}

export interface ConnectRequest {
  readonly path: string;
  readonly baudRate: number;
}

export interface Connected extends ConnectRequest {
  readonly connected: true;
  readonly simulated?: true;
}

export type ConnectIssue = 'port_busy' | 'permission_denied' | 'unknown';

export interface IotStatusEvent {
  readonly connected: boolean;
  readonly path?: string;
  readonly baudRate?: number;
  readonly simulated?: true;
  /** Why a connection has ended. */
  readonly reason?: EndReason;
  readonly error?: string;
  readonly issue?: 'device_disconnected' | 'serial_error';
}

/** "closed": by the device or the system. "reconnect": another connection took its place. */
export type EndReason = 'closed' | 'manual' | 'reconnect' | 'window_closed';

/** The end of what went over the line, of the last connection when there is none. */
export interface IotLogSnapshot {
  readonly connected: boolean;
  readonly path: string;
  readonly baudRate: number;
  readonly text: string;
  /** Pieces, as they came; one may hold several lines. */
  readonly lineCount: number;
  /** Milliseconds since the epoch; 0 before the first connection. */
  readonly updatedAt: number;
  readonly simulated: boolean;
}

/** What the agent knows of the device. */
export interface IotSerialMonitorContext {
  readonly connected: boolean;
  readonly port: string;
  readonly baud_rate: number;
  readonly log_tail: string;
  readonly line_count: number;
  readonly updated_at: number;
}

/** Text, or bytes as hexadecimal digits. */
export type WriteRequest = { readonly text: string } | { readonly hex: string };

export const serialChannels = {
  /** The virtual device comes first. */
  iotListPorts: request<void, { ports: readonly SerialPortInfo[]; simulatorOnly?: true }>(
    'ide:iot-list-ports',
  ),
  /** Answers once the port is open. */
  iotConnect: request<ConnectRequest, Connected & { issue?: ConnectIssue }>('ide:iot-connect', 'or empty'),
  iotDisconnect: request<void, { connected: false }>('ide:iot-disconnect'),
  /** Goes on with the connection of this window's earlier page; tells whether there is one. */
  iotResume: request<void, Connected | { connected: false }>('ide:iot-resume'),
  iotWrite: request<WriteRequest>('ide:iot-write', 'or empty'),
  iotGetLogBuffer: request<void, IotLogSnapshot>('ide:iot-get-log-buffer'),
  /** The person has cleared what was said so far: the agent does not get it either. */
  iotClearLogBuffer: request('ide:iot-clear-log-buffer'),
  /** Gives the platform what the agent may know of the device. */
  syncIotContext: request<IotSerialMonitorContext>('ide:iot-sync-context', 'or empty'),
  onIotStatus: push<IotStatusEvent>('ide:iot-status', 'or empty'),
  onIotData: push<{ readonly text: string; readonly path: string }>('ide:iot-data', 'or empty'),
  /** The same bytes, two lower-case digits each. */
  onIotDataHex: push<{ readonly hex: string; readonly path: string }>('ide:iot-data-hex', 'or empty'),
};
