/** One end of the line between a page and the host. What is sent arrives whole, and in its order. */
export interface Connection {
  /** Once the line is cut, what is sent is dropped. */
  send(text: string): void;
  onText(take: (text: string) => void): void;
  /** Runs when the line is cut, from whichever end. */
  onClosed(run: () => void): void;
}
