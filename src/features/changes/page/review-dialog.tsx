/** The dialog in which the user looks at proposed changes and lets them through, hunk by hunk. */
import './review.css';
import { TriangleAlert } from 'lucide-preact';
import { useRef, useState } from 'preact/hooks';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { openDialog } from '../../dialogs/page/dialogs.tsx';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import { DiffView } from './diff-view.tsx';
import type { PreviewedChange } from './preview.ts';

/** All changes, or those with these action indices. */
export type AiDiffDecision = 'all' | ReadonlySet<number>;

/** Undefined when the user cancels. */
export const askWhatToApply = (changes: readonly PreviewedChange[]): Promise<AiDiffDecision | undefined> =>
  openDialog<AiDiffDecision>((close) => <Review changes={changes} close={close} />, {
    className: 'review',
    label: 'Review & Apply',
  });

/** How many changes are unfolded at first. */
const OPEN_AT_FIRST = 2;

interface ReviewProps {
  readonly changes: readonly PreviewedChange[];
  readonly close: (decision?: AiDiffDecision) => void;
}

function Review({ changes, close }: ReviewProps) {
  const indices = changes.map(({ actionIndex }) => actionIndex);
  const [chosen, setChosen] = useState<ReadonlySet<number>>(new Set(indices));
  const [open, setOpen] = useState<ReadonlySet<number>>(new Set(indices.slice(0, OPEN_AT_FIRST)));
  const list = useRef<HTMLDivElement>(null);
  const files = [...new Set(changes.map(({ filePath }) => filePath))].map((path) => ({
    path,
    ofFile: changes.filter(({ filePath }) => filePath === path),
  }));
  const isPartial = chosen.size < changes.length;

  const show = (index: number) => {
    setOpen(withMember(open, index, true));
    const heading = list.current!.querySelector<HTMLElement>(`[data-index="${index}"] > summary`);
    heading?.focus();
    heading?.scrollIntoView({ block: 'start', behavior: 'smooth' });
  };

  return (
    <>
      <header>
        <div>
          <h2>Review & Apply</h2>
          <p>Review each file or hunk, then Apply Selected or Apply all. Uncheck items to skip them.</p>
        </div>
        <span id="aiDiffCountIndicator" class="review-count">
          Expanded {open.size}/{changes.length}
        </span>
        <button type="button" class="quiet" onClick={() => setOpen(new Set(indices))}>
          Expand All
        </button>
        <button type="button" class="quiet" onClick={() => setOpen(new Set())}>
          Collapse All
        </button>
      </header>
      <div class="review-columns">
        {files.length > 1 && (
          <nav aria-label="Files">
            {files.map(({ path, ofFile }) => (
              <FileRow
                key={path}
                path={path}
                changes={ofFile}
                chosen={chosen}
                onShow={() => show(ofFile[0]!.actionIndex)}
                onChoose={(isChosen) =>
                  setChosen(
                    ofFile.reduce((set, { actionIndex }) => withMember(set, actionIndex, isChosen), chosen),
                  )
                }
              />
            ))}
          </nav>
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys move between its headings */}
        <div id="aiDiffPreviewOutput" class="review-list" ref={list} onKeyDown={moveBetweenHeadings}>
          {changes.length === 0 && <p class="review-none">No preview available.</p>}
          {changes.map((change) => (
            <Change
              key={change.actionIndex}
              change={change}
              isChosen={chosen.has(change.actionIndex)}
              isOpen={open.has(change.actionIndex)}
              isFirst={change === changes[0]}
              onChoose={(isChosen) => setChosen(withMember(chosen, change.actionIndex, isChosen))}
              onToggle={(isOpen) => setOpen((now) => withMember(now, change.actionIndex, isOpen))}
            />
          ))}
        </div>
      </div>
      <footer>
        <button type="button" onClick={() => close()}>
          Cancel
        </button>
        {isPartial && (
          <button type="button" onClick={() => close('all')}>
            Apply all
          </button>
        )}
        <button type="button" class="primary" onClick={() => close(isPartial ? chosen : 'all')}>
          {isPartial ? 'Apply Selected' : 'Apply'}
        </button>
      </footer>
    </>
  );
}

/** The same set when nothing changes, so that nothing is drawn again. */
function withMember(set: ReadonlySet<number>, member: number, isIn: boolean): ReadonlySet<number> {
  if (set.has(member) === isIn) return set;
  const next = new Set(set);
  if (isIn) next.add(member);
  else next.delete(member);
  return next;
}

function moveBetweenHeadings(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const from = (event.target as HTMLElement).closest('summary');
  if (!step || !from) return;
  event.preventDefault();
  const headings = [...(event.currentTarget as HTMLElement).querySelectorAll('summary')];
  headings[headings.indexOf(from) + step]?.focus();
}

interface FileRowProps {
  readonly path: string;
  readonly changes: readonly PreviewedChange[];
  readonly chosen: ReadonlySet<number>;
  readonly onShow: () => void;
  readonly onChoose: (isChosen: boolean) => void;
}

function FileRow({ path, changes, chosen, onShow, onChoose }: FileRowProps) {
  const count = changes.filter(({ actionIndex }) => chosen.has(actionIndex)).length;
  const name = relativePath(folder.value, path);
  const sum = (side: 'plus' | 'minus') => changes.reduce((total, change) => total + change[side], 0);
  return (
    <div class="review-file">
      <input
        type="checkbox"
        aria-label={`All changes of ${name}`}
        checked={count === changes.length}
        indeterminate={count > 0 && count < changes.length}
        onChange={(event) => onChoose(event.currentTarget.checked)}
      />
      <button type="button" class="review-file-name" data-tip={name} onClick={onShow}>
        <FileIcon name={name} />
        <span class="name">{changes[0]!.basename}</span>
        {changes.some(({ problem }) => problem) && <Blocked />}
        {changes.some(({ problem }) => !problem) && <Counts plus={sum('plus')} minus={sum('minus')} />}
      </button>
    </div>
  );
}

const Blocked = () => (
  <span class="review-blocked">
    <TriangleAlert size={13} aria-hidden="true" />
    <span>blocked</span>
  </span>
);

const Counts = ({ plus, minus }: { plus: number; minus: number }) => (
  <span class="review-counts">
    <ins>+{plus}</ins> <del>−{minus}</del>
  </span>
);

interface ChangeProps {
  readonly change: PreviewedChange;
  readonly isChosen: boolean;
  readonly isOpen: boolean;
  readonly isFirst: boolean;
  readonly onChoose: (isChosen: boolean) => void;
  readonly onToggle: (isOpen: boolean) => void;
}

function Change({ change, isChosen, isOpen, isFirst, onChoose, onToggle }: ChangeProps) {
  const { kind, tags, filePath, basename, plus, minus, diff, problem } = change;
  const path = relativePath(folder.value, filePath);
  return (
    <details
      class="review-change"
      data-index={change.actionIndex}
      data-skipped={isChosen ? undefined : ''}
      open={isOpen}
      onToggle={(event) => onToggle(event.currentTarget.open)}
    >
      <summary autofocus={isFirst}>
        <input
          type="checkbox"
          aria-label={[kind, path, ...tags].join(' ')}
          checked={isChosen}
          onClick={(event) => event.stopPropagation()}
          onChange={(event) => onChoose(event.currentTarget.checked)}
        />
        <span class="review-path">
          <span>{path.slice(0, path.length - basename.length)}</span>
          <b>{basename}</b>
        </span>
        <small>{[kind, ...tags].join(' ')}</small>
        {problem ? <Blocked /> : <Counts plus={plus} minus={minus} />}
      </summary>
      {isOpen && (problem ? <p class="review-problem">{problem}</p> : <DiffView lines={diff} />)}
    </details>
  );
}
