/** What has changed in a file, side by side: what is not staged yet, and below it what is. */
import '../../changes/page/diff.css';
import './diff.css';
import { FileDiff, UnfoldVertical } from 'lucide-preact';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { onFreeEscape } from '../../../ui/escape.ts';
import { alignedDiff, countChangedLines, type DiffLine } from '../../changes/aligned-diff.ts';
import { colouredLines } from '../../editor/page/colours.ts';
import { editors } from '../../editor/page/editors.ts';
import { isInEditors } from '../../editor/page/hands.ts';
import { detectLanguage } from '../../workspace/language.ts';
import type { GitTexts } from '../channels.ts';
import { type Stretch, sideBySide } from '../side-by-side.ts';
import { closeDiff, leaveDiff, shownDiff } from './diff.ts';

export function DiffPage() {
  // Who writes in the other half has a use of their own for it.
  useEffect(() => onFreeEscape(() => (isInEditors() ? false : closeDiff())), []);
  const diff = shownDiff.value;
  if (!diff) return null;
  const { file, unstaged, unstagedTexts, staged, stagedTexts } = diff;
  // Git says nothing of it.
  const isNewPicture = file.status === '??' && !unstagedTexts && !/[\\/]$/.test(file.filePath);
  return (
    <div key={file.filePath} class="git-diff">
      <header>
        <FileDiff size={16} />
        <h2>Git Diff - {file.filePath}</h2>
        <button type="button" id="gitDiffCloseBtn" onClick={leaveDiff}>
          Close
        </button>
      </header>
      <Half
        title="Unstaged"
        path={file.filePath}
        patch={isNewPicture ? 'A new file, which is no text.' : unstaged}
        texts={unstagedTexts}
      />
      <Half title="Staged" path={file.filePath} patch={staged} texts={stagedTexts} />
    </div>
  );
}

interface HalfProps {
  readonly title: string;
  readonly path: string;
  readonly patch: string;
  readonly texts: GitTexts | undefined;
}

function Half({ title, path, patch, texts }: HalfProps) {
  const { before = '', after = '' } = texts ?? {};
  const lines = useMemo(() => alignedDiff(before, after), [before, after]);
  const { plus, minus } = countChangedLines(lines);
  return (
    <section aria-label={title}>
      <h3>
        {title}
        {texts && (
          <small>
            <ins>+{plus}</ins> <del>-{minus}</del>
          </small>
        )}
      </h3>
      {plus + minus > 0 ? (
        <Columns lines={lines} path={path} before={before} after={after} />
      ) : (
        // What is no text, or differs in its rights only, git describes better.
        <pre class="git-diff-none">
          {before === after
            ? patch.trim() || (texts ? 'The file is empty.' : '(none)')
            : 'Only the ends of its lines have changed.'}
        </pre>
      )}
    </section>
  );
}

/** Lines as the editor colours them, by their number; undefined until it has. */
interface Colours {
  readonly old: readonly string[];
  readonly now: readonly string[];
}

/** Longer texts stay in one colour, in characters. */
const MOST_COLOURED = 200_000;
const TAB = 4;

function useColours(path: string, before: string, after: string): Colours | undefined {
  const [colours, setColours] = useState<Colours>();
  const monaco = editors.value?.monaco;
  useEffect(() => {
    setColours(undefined);
    if (!monaco || before.length + after.length > MOST_COLOURED) return;
    let isWanted = true;
    const linesOf = (text: string) => colouredLines(monaco, text, detectLanguage(path), TAB);
    Promise.all([linesOf(before), linesOf(after)]).then(
      ([old, now]) => isWanted && setColours({ old, now }),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [monaco, path, before, after]);
  return colours;
}

interface ColumnsProps {
  readonly lines: readonly DiffLine[];
  readonly path: string;
  readonly before: string;
  readonly after: string;
}

function Columns({ lines, path, before, after }: ColumnsProps) {
  const colours = useColours(path, before, after);
  const stretches = useMemo(() => sideBySide(lines), [lines]);
  return (
    <div class="diff" data-selectable>
      {stretches.map((stretch, index) => (
        <Rows key={index} stretch={stretch} colours={colours} />
      ))}
    </div>
  );
}

/** Lines drawn at once of a long stretch. */
const PAGE = 300;

function Rows({ stretch, colours }: { readonly stretch: Stretch; readonly colours: Colours | undefined }) {
  const [more, setMore] = useState(0);
  const shown = more + (stretch.kind === 'folded' ? 0 : PAGE);
  const [old, now] = stretch.kind === 'changed' ? [stretch.old, stretch.now] : [stretch.lines, stretch.lines];
  const left = Math.max(old.length, now.length) - shown;
  const side = (lines: readonly DiffLine[], which: keyof Colours) => (
    <div class="git-diff-side" data-side={which}>
      {lines.slice(0, shown).map((line) => (
        <Line key={line.newNumber ?? line.oldNumber} line={line} side={which} colours={colours} />
      ))}
    </div>
  );
  return (
    <>
      {shown > 0 && (
        <div class="git-diff-rows" data-kind={stretch.kind === 'changed' ? 'changed' : 'same'}>
          {side(old, 'old')}
          {side(now, 'now')}
        </div>
      )}
      {left > 0 && (
        <button type="button" class="diff-fold" onClick={() => setMore(more + PAGE)}>
          <UnfoldVertical size={14} />
          {left} {stretch.kind === 'changed' ? 'more' : 'unchanged'} lines
        </button>
      )}
    </>
  );
}

interface LineProps {
  readonly line: DiffLine;
  readonly side: keyof Colours;
  readonly colours: Colours | undefined;
}

const SIGNS = { same: '', removed: '-', added: '+' };

function Line({ line: { kind, oldNumber, newNumber, text, changed }, side, colours }: LineProps) {
  const number = side === 'old' ? oldNumber : newNumber;
  const html = colours?.[side][number! - 1];
  const [from, to] = changed ?? [0, 0];
  return (
    <div class="diff-line" data-kind={kind}>
      <span data-line={number} />
      <span data-sign={SIGNS[kind]} />
      <div class="git-diff-text">
        {/* Lies below the text, so that the text keeps its colours. */}
        {to > from && (
          <code class="git-diff-words" aria-hidden="true">
            {text.slice(0, from)}
            <mark>{text.slice(from, to)}</mark>
            {text.slice(to)}
          </code>
        )}
        {html === undefined ? <code>{text}</code> : <code dangerouslySetInnerHTML={{ __html: html }} />}
      </div>
    </div>
  );
}
