/** What has changed in a file, side by side: what is not staged yet, and below it what is. */
import './diff.css';
import { FileDiff, UnfoldVertical } from 'lucide-preact';
import { useLayoutEffect, useMemo, useState } from 'preact/hooks';
import { onFreeEscape } from '../../../ui/escape.ts';
import { LineCounts } from '../../../ui/line-counts.tsx';
import { alignedDiff, countChangedLines, type DiffLine } from '../../changes/aligned-diff.ts';
import { type Colours, LineText, SIGN, useColours } from '../../changes/page/diff-view.tsx';
import { isInEditors } from '../../editor/page/hands.ts';
import type { GitTexts } from '../channels.ts';
import { type Stretch, sideBySide } from '../side-by-side.ts';
import { closeDiff, leaveDiff, shownDiff } from './diff.ts';

/**
 * The effect stands before the early return because hooks must run in the same order on every
 * draw. What onFreeEscape returns serves as its cleanup.
 */
export function DiffPage() {
  // From the first moment that it shows. Who writes in the other half has a use of their own for it.
  useLayoutEffect(() => onFreeEscape(() => (isInEditors() ? false : closeDiff())), []);
  const diff = shownDiff.value;
  if (!diff) return null;
  // In `isNewPicture`, "??" is git's mark for an untracked path. "img/logo.png" without texts gets
  // the fixed sentence; "img/" is a whole folder and keeps what git gave as its patch.
  const { file, unstaged, unstagedTexts, staged, stagedTexts } = diff;
  // Git says nothing of it.
  const isNewPicture = file.status === '??' && !unstagedTexts && !/[\\/]$/.test(file.filePath);
  // The key makes another file start with fresh state, so long stretches are cut short again. A
  // refresh of the same file keeps what was unfolded.
  return (
    <div key={file.filePath} class="git-diff">
      <header>
        <FileDiff size={16} />
        <h2 class="cut">Git Diff - {file.filePath}</h2>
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

/**
 * Without texts both sides count as empty, which yields no changed lines and leads to the plain
 * description below.
 */
function Half({ title, path, patch, texts }: HalfProps) {
  const { before = '', after = '' } = texts ?? {};
  // Depends on the two strings, not on the object around them: a refresh with equal texts returns
  // the same array, and the memo in Columns holds too.
  const lines = useMemo(() => alignedDiff(before, after), [before, after]);
  // If nothing is counted though the texts differ, as with "a\r\n" against "a\n", only the line
  // ends have changed. If they are equal, git's patch is shown, for instance for changed rights,
  // and failing that a short note.
  const { plus, minus } = countChangedLines(lines);
  return (
    <section aria-label={title}>
      <h3>
        {title}
        <LineCounts plus={plus} minus={minus} />
      </h3>
      {plus + minus > 0 ? (
        <Columns lines={lines} path={path} />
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

function Columns({ lines, path }: { readonly lines: readonly DiffLine[]; readonly path: string }) {
  const colours = useColours(path, lines);
  // Rests on Half handing over the same array as long as the texts are the same.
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

/**
 * Draws one stretch in portions, so that a very long one does not fill the page with elements at
 * once.
 */
function Rows({ stretch, colours }: { readonly stretch: Stretch; readonly colours: Colours }) {
  const [more, setMore] = useState(0);
  // A folded stretch starts with no lines, the others with 300. Folded with 450 lines: the button
  // says 450, one press shows 300 and leaves 150, the next raises the limit to 600 and the button
  // goes.
  const shown = more + (stretch.kind === 'folded' ? 0 : PAGE);
  // Unchanged lines stand on both sides, so one list serves twice.
  const [old, now] = stretch.kind === 'changed' ? [stretch.old, stretch.now] : [stretch.lines, stretch.lines];
  // The longer side decides: 310 old lines against 20 new ones leave 10 to unfold. It may turn
  // negative, which hides the button just as zero does.
  const left = Math.max(old.length, now.length) - shown;
  // Both sides are cut at the same count, and the shorter one simply ends earlier.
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
        <button type="button" class="diff-fold row" onClick={() => setMore(more + PAGE)}>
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
  readonly colours: Colours;
}

/**
 * An unchanged line can have a different number on each side, say 10 on the left and 12 on the
 * right. Number and sign are attributes of empty spans and so no part of the line's text.
 */
const Line = ({ line, side, colours }: LineProps) => (
  <div class="diff-line" data-kind={line.kind}>
    <span data-line={side === 'old' ? line.oldNumber : line.newNumber} />
    <span data-sign={SIGN[line.kind]} />
    <LineText line={line} side={side} colours={colours} />
  </div>
);
