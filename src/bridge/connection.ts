/** One end of the line between a page and the host. What is sent arrives whole. */
export interface Connection {
  /**
   * What goes by the same lane arrives in its order; a short text may pass a long one in another. Once the line is
   * cut, what is sent is dropped.
   */
  send(text: string, lane?: string): void;
  onText(take: (text: string) => void): void;
  /** Runs when the line is cut, from whichever end. */
  onClosed(run: () => void): void;
}
