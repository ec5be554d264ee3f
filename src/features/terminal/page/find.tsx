/** Ctrl+F on a screen: finds a text among all that it still has, the newest first. */
import type { IBuffer, Terminal } from '@xterm/xterm';
import { ArrowDown, ArrowUp, X } from 'lucide-preact';
import { render } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';

/** The line that a row belongs to, which may go over several rows, and the cell of each of its characters, from 1. */
export function lineAt(buffer: IBuffer, row: number) {
  let first = row;
  while (buffer.getLine(first)?.isWrapped) first -= 1;
  let text = '';
  const cells: { x: number; y: number }[] = [];
  for (let y = first; y === first || buffer.getLine(y)?.isWrapped; y += 1) {
    const line = buffer.getLine(y);
    const isWrapped = buffer.getLine(y + 1)?.isWrapped;
    for (let x = 0; x < (line?.length ?? 0); x += 1) {
      const cell = line!.getCell(x)!;
      // Where a wide letter had no room at the edge, nobody has written the blank before it.
      const isEdge = isWrapped && x === line!.length - 1;
      const signs = cell.getWidth() ? cell.getChars() || (isEdge ? '' : ' ') : '';
      text += signs;
      for (const _ of signs.split('')) cells.push({ x: x + 1, y: y + 1 });
    }
  }
  return { text, cells };
}

interface Place {
  readonly row: number;
  readonly column: number;
  /** In cells. */
  readonly length: number;
}

/** From the oldest to the newest, in any letter case. */
function placesOf(wanted: string, { buffer: { active }, cols }: Terminal): Place[] {
  const places: Place[] = [];
  const folded = wanted.toLowerCase();
  for (let row = 0, text = ''; folded && row < active.length; row++) {
    const isWhole = !active.getLine(row + 1)?.isWrapped;
    text += active.getLine(row)!.translateToString(isWhole);
    if (!isWhole) continue;
    // Cells are looked at only where there is something: they take long.
    const line = text.toLowerCase().includes(folded) ? lineAt(active, row) : undefined;
    text = '';
    const lower = line?.text.toLowerCase() ?? '';
    for (let at = lower.indexOf(folded); at >= 0; at = lower.indexOf(folded, at + folded.length)) {
      const [start, end] = [line!.cells[at]!, line!.cells[at + folded.length - 1]!];
      const length = (end.y - start.y) * cols + end.x - start.x + 1;
      places.push({ row: start.y - 1, column: start.x - 1, length });
    }
  }
  return places;
}

/** The screen that has the keyboard, or had it last. */
let inUse: Terminal | undefined;

export function offerFind(terminal: Terminal): void {
  terminal.textarea!.addEventListener('focus', () => (inUse = terminal));
}

export function openFind(): void {
  const screen = inUse?.element?.parentElement;
  if (!screen) return;
  const terminal = inUse!;
  const before = screen.querySelector<HTMLInputElement>('.terminal-find input');
  if (before) return before.select();
  const place = document.createElement('div');
  screen.append(place);
  const close = () => {
    render(null, place);
    place.remove();
    terminal.focus();
  };
  render(<Find terminal={terminal} close={close} />, place);
}

function Find({ terminal, close }: { readonly terminal: Terminal; readonly close: () => void }) {
  const field = useRef<HTMLInputElement>(null);
  const [found, setFound] = useState('');
  useLayoutEffect(() => {
    field.current!.focus();
    field.current!.select();
  }, []);
  /** What was found before stands selected: it goes on from there. */
  const go = (step: 1 | -1, isNew = false) => {
    const places = placesOf(field.current!.value, terminal);
    const from = isNew ? undefined : terminal.getSelectionPosition()?.start;
    const at = places.findIndex(({ row, column }) => row === from?.y && column === from.x);
    const next = at < 0 ? places.length - 1 : (at + step + places.length) % places.length;
    const place = places[next];
    setFound(field.current!.value && (place ? `${next + 1} of ${places.length}` : 'Not found'));
    if (!place) return terminal.clearSelection();
    terminal.select(place.column, place.row, place.length);
    terminal.scrollToLine(Math.max(0, place.row - Math.floor(terminal.rows / 2)));
  };
  return (
    <search
      class="terminal-find"
      onKeyDown={({ key }) => {
        if (key === 'Escape') close();
      }}
    >
      <input
        ref={field}
        aria-label="Find in the terminal"
        placeholder="Find"
        autocomplete="off"
        spellcheck={false}
        defaultValue={/^.*$/.exec(terminal.getSelection())?.[0]}
        onInput={() => go(-1, true)}
        onKeyDown={(event) => {
          const step = { Enter: event.shiftKey ? 1 : -1, ArrowUp: -1, ArrowDown: 1 }[event.key];
          if (!step) return;
          event.preventDefault();
          go(step as 1 | -1);
        }}
      />
      <span role="status">{found}</span>
      <IconButton icon={ArrowUp} label="Older (Enter)" size={14} onClick={() => go(-1)} />
      <IconButton icon={ArrowDown} label="Newer (Shift+Enter)" size={14} onClick={() => go(1)} />
      <IconButton icon={X} label="Close (Escape)" size={14} onClick={close} />
    </search>
  );
}
