/**
 * A text that grows at its end and loses its start. It is kept in blocks of whole lines: only the last one changes, so
 * that a long log costs no more to draw than a short one.
 */
import { type ReadonlySignal, signal } from '@preact/signals';

export interface Block {
  readonly id: number;
  readonly text: string;
}

export interface TextLog {
  readonly blocks: ReadonlySignal<readonly Block[]>;
  /** `mark` stands before the first line that begins with it: what a device says may come in the middle of a number. */
  append(text: string, mark?: string): void;
  clear(): void;
}

const BLOCK = 1_000;
const MOST = 250_000;
/** So much is left when it has become too long. */
const KEPT = 180_000;

export function createTextLog(): TextLog {
  const blocks = signal<readonly Block[]>([]);
  let length = 0;
  let lastId = 0;
  const block = (text: string): Block => ({ id: ++lastId, text });

  return {
    blocks,
    append(added, mark = '') {
      const last = blocks.peek().at(-1);
      const isInLine = last && !last.text.endsWith('\n');
      const text = mark ? added.replace(isInLine ? /(?<=\n)(?=.)/ : /(?<=\n|^)(?=.)/, mark) : added;
      const isOpen = last && !(last.text.length >= BLOCK && last.text.endsWith('\n'));
      const next = isOpen ? { ...last, text: last.text + text } : block(text);
      const all = [...(isOpen ? blocks.peek().slice(0, -1) : blocks.peek())];
      const cut = next.text.length > BLOCK ? next.text.lastIndexOf('\n') + 1 : 0;
      if (cut > 0 && cut < next.text.length) {
        all.push({ ...next, text: next.text.slice(0, cut) }, block(next.text.slice(cut)));
      } else all.push(next);
      length += text.length;
      if (length > MOST) {
        while (length - all[0]!.text.length >= KEPT) length -= all.shift()!.text.length;
        all[0] = { ...all[0]!, text: all[0]!.text.slice(length - KEPT) };
        length = KEPT;
      }
      blocks.value = all;
    },
    clear() {
      length = 0;
      blocks.value = [];
    },
  };
}
