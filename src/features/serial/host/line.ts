/** What a serial port and the virtual device have in common. */
export interface Line {
  /** Resolves once everything has been transmitted. */
  write(bytes: Buffer): Promise<void>;
  /** Resolves once the port is free again. */
  close(): Promise<void>;
}

export interface LineEvents {
  onData(bytes: Buffer): void;
  /** It has ended by itself; an error says more than that the device has gone. */
  onEnd(error?: Error): void;
}
