/** Draws a difference line by line; what did not change opens on a click. */
import './diff.css';
import { UnfoldVertical } from 'lucide-preact';
import { useMemo, useState } from 'preact/hooks';
import { useColouredLines } from '../../editor/page/colours.ts';
import { detectLanguage } from '../../workspace/language.ts';
import { type DiffLine, type DiffPart, foldEqualLines } from '../aligned-diff.ts';

/** Lines drawn at once of a long stretch. */
const PAGE = 300;

export function DiffView({ path, lines }: { path: string; lines: readonly DiffLine[] }) {
  const colours = useColours(path, lines);
  // Kept until `lines` is another array, so a list changed in place would go on showing its old
  // parts.
  const parts = useMemo(() => foldEqualLines(lines), [lines]);
  // An empty list lands here as well and counts as an empty file.
  if (!lines.some(({ kind }) => kind !== 'same'))
    return (
      <p class="diff-empty">
        {lines.some(({ text }) => text) ? 'The file reads so already.' : 'The file is empty.'}
      </p>
    );
  return (
    <div class="diff" data-selectable>
      {parts.map((part, index) => (
        <Part key={index} part={part} colours={colours} />
      ))}
    </div>
  );
}

/**
 * Each part counts its own opened lines, so a click in one stretch leaves the others as they are.
 */
function Part({ part: { isFolded, lines }, colours }: { part: DiffPart; colours: Colours }) {
  const [more, setMore] = useState(0);
  // A folded part starts with none of its lines, any other with the first 300. Folded, 700 lines
  // go 0, 300, 600, 900 with the clicks; at 900 `left` is -200 and the button goes.
  const shown = more + (isFolded ? 0 : PAGE);
  const left = lines.length - shown;
  return (
    <>
      {lines.slice(0, shown).map((line) => (
        <div key={`${line.oldNumber}:${line.newNumber}`} class="diff-line" data-kind={line.kind}>
          <span data-line={line.oldNumber} />
          <span data-line={line.newNumber} />
          <span data-sign={SIGN[line.kind]} />
          <LineText line={line} colours={colours} />
        </div>
      ))}
      {left > 0 && (
        <button type="button" class="diff-fold row" onClick={() => setMore(more + PAGE)}>
          <UnfoldVertical size={14} />
          {left} {isFolded ? 'unchanged' : 'more'} lines
        </button>
      )}
    </>
  );
}

export const SIGN = { same: ' ', removed: '−', added: '+' } as const;

/** Lines as the editor colours them, by their number; undefined until it has. */
export type Colours = Readonly<Record<'old' | 'now', readonly string[] | undefined>>;

export function useColours(path: string, lines: readonly DiffLine[]): Colours {
  // A line of the given kind drops out whole, while a blank one stays as an empty string. So same
  // "a", removed "b", added "c" give "a\nb" before and "a\nc" after, and positions match line
  // numbers as long as `lines` holds the file from its first line without gaps.
  const textWithout = (kind: DiffLine['kind']) =>
    lines.flatMap((line) => (line.kind === kind ? [] : line.text)).join('\n');
  const [before, after] = useMemo(() => [textWithout('added'), textWithout('removed')], [lines]);
  const language = detectLanguage(path);
  return { old: useColouredLines(before, language), now: useColouredLines(after, language) };
}

interface LineTextProps {
  readonly line: DiffLine;
  readonly side?: keyof Colours;
  readonly colours: Colours;
}

/**
 * An unchanged line stands in both texts and takes its colours from the new one unless `side` says
 * otherwise.
 */
export function LineText({ line, side = line.kind === 'removed' ? 'old' : 'now', colours }: LineTextProps) {
  // `to` is exclusive: [10, 11] in "const x = 1" marks the "1". The default [0, 0] marks nothing.
  const { text, changed: [from, to] = [0, 0] } = line;
  // Numbers start at 1, the array at 0. Without colours or a number on that side this is
  // undefined, and the plain text is drawn.
  const html = colours[side]?.[(side === 'old' ? line.oldNumber : line.newNumber)! - 1];
  return (
    <div class="diff-text">
      {/* Lies below the text, so that the text keeps its colours. */}
      {to > from && (
        <code class="diff-words" aria-hidden="true">
          {text.slice(0, from)}
          <mark>{text.slice(from, to)}</mark>
          {text.slice(to)}
        </code>
      )}
      {html === undefined ? <code>{text}</code> : <code dangerouslySetInnerHTML={{ __html: html }} />}
    </div>
  );
}
