/*
 * Finds out whether a port is in use by trying to connect to it; the first event decides.
 */
import { connect } from 'node:net';

/** Whether something listens there. */
export function isTaken(port: number, host = '127.0.0.1'): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port, timeout: 1_000 });
    const settle = (taken: boolean) => {
      socket.destroy();
      resolve(taken);
    };
    socket.on('connect', () => settle(true));
    socket.on('error', () => settle(false));
    // Silence for a second counts as taken; only an error means free.
    socket.on('timeout', () => settle(true));
  });
}
