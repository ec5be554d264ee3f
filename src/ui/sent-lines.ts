/** What was sent from a field of one line: the arrows bring it back, as in a shell. */
export interface SentLines {
  add(line: string): void;
  /** An earlier line, or the next one, and in the end what one had begun. */
  recall(event: KeyboardEvent, begun: string): string | undefined;
}

const STEPS: Partial<Record<string, 1 | -1>> = { ArrowUp: 1, ArrowDown: -1 };

export function keepSent(): SentLines {
  let sent: readonly string[] = [];
  /** So far the arrows have led. */
  let back = 0;
  let unsent = '';
  return {
    add(line) {
      sent = [...sent.filter((other) => other !== line), line];
      back = 0;
    },
    recall(event, begun) {
      const step = STEPS[event.key];
      if (!step) return undefined;
      event.preventDefault();
      if (back === 0) unsent = begun;
      back = Math.min(Math.max(back + step, 0), sent.length);
      return back ? sent.at(-back)! : unsent;
    },
  };
}
