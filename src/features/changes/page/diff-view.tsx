/** Draws a difference line by line; what did not change opens on a click. */
import './diff.css';
import { UnfoldVertical } from 'lucide-preact';
import { useMemo, useState } from 'preact/hooks';
import { type DiffLine, type DiffPart, foldEqualLines } from '../aligned-diff.ts';

/** Lines drawn at once of a long stretch. */
const PAGE = 300;

export function DiffView({ lines }: { lines: readonly DiffLine[] }) {
  const parts = useMemo(() => foldEqualLines(lines), [lines]);
  if (!lines.some(({ kind }) => kind !== 'same'))
    return (
      <p class="diff-empty">
        {lines.some(({ text }) => text) ? 'The file reads so already.' : 'The file is empty.'}
      </p>
    );
  return (
    <div class="diff" data-selectable>
      {parts.map((part, index) => (
        <Part key={index} part={part} />
      ))}
    </div>
  );
}

function Part({ part: { isFolded, lines } }: { part: DiffPart }) {
  const [more, setMore] = useState(0);
  const shown = more + (isFolded ? 0 : PAGE);
  const left = lines.length - shown;
  return (
    <>
      {lines.slice(0, shown).map((line) => (
        <Line key={`${line.oldNumber}:${line.newNumber}`} line={line} />
      ))}
      {left > 0 && (
        <button type="button" class="diff-fold" onClick={() => setMore(more + PAGE)}>
          <UnfoldVertical size={14} />
          {left} {isFolded ? 'unchanged' : 'more'} lines
        </button>
      )}
    </>
  );
}

const SIGN = { same: ' ', removed: '−', added: '+' } as const;

function Line({ line: { kind, oldNumber, newNumber, text, changed } }: { line: DiffLine }) {
  const [from, to] = changed ?? [0, 0];
  return (
    <div class="diff-line" data-kind={kind}>
      <span data-line={oldNumber} />
      <span data-line={newNumber} />
      <span data-sign={SIGN[kind]} />
      <code>
        {text.slice(0, from)}
        {to > from && <mark>{text.slice(from, to)}</mark>}
        {text.slice(to)}
      </code>
    </div>
  );
}
