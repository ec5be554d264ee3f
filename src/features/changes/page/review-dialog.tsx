/** Where the user looks at proposed changes and lets them through, hunk by hunk: a dialog, or a place of a feature's own. */
import './review.css';
import { TriangleAlert } from 'lucide-preact';
import type { ComponentChildren, TargetedKeyboardEvent } from 'preact';
import { useMemo, useRef, useState } from 'preact/hooks';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { FileName, PathName } from '../../../ui/file-name.tsx';
import { LineCounts } from '../../../ui/line-counts.tsx';
import { Answers, openDialog } from '../../dialogs/page/dialogs.tsx';
import { folder } from '../../workspace/page/folder.ts';
import { folderThatDiffers, relativePath } from '../../workspace/paths.ts';
import type { DiffLine } from '../aligned-diff.ts';
import { DiffView } from './diff-view.tsx';
import type { PreviewedChange } from './preview.ts';

/** All changes, or those with these action indices. */
export type AiDiffDecision = 'all' | ReadonlySet<number>;

/** Undefined when the user cancels. */
export const askWhatToApply = (changes: readonly PreviewedChange[]): Promise<AiDiffDecision | undefined> =>
  openDialog<AiDiffDecision>(
    (close) => (
      <Review
        title="Review & Apply"
        changes={changes}
        words={{ leave: 'Cancel', apply: 'Apply' }}
        ids={{ leave: 'aiDiffCancelBtn', apply: 'aiDiffApplyBtn' }}
        onLeave={close}
        onApply={close}
      >
        <p>Review each file or hunk, then Apply Selected or Apply all. Uncheck items to skip them.</p>
      </Review>
    ),
    { className: 'review-dialog', label: 'Review & Apply' },
  );

/** Only to look at: nothing can be chosen. */
export const showChanges = (changes: readonly PreviewedChange[]): Promise<void> =>
  openDialog<void>(
    (close) => (
      <Review
        title="Changes"
        changes={changes}
        words={{ leave: 'Close', apply: '' }}
        ids={{ leave: 'changesCloseBtn', apply: '' }}
        onLeave={close}
      >
        <p>Nothing of this is written yet.</p>
      </Review>
    ),
    { className: 'review-dialog', label: 'Changes' },
  );

/** How many files are unfolded at first: nobody agrees to what they have not passed, and more take long to draw. */
const OPEN_AT_FIRST = 12;

type Choices = ReadonlyMap<string, boolean>;
/** Whoever goes to look something up, and comes back to the same changes, finds them as they have ticked them. */
const choicesIn = new Map<string, Choices>();
const textOf = (changes: readonly PreviewedChange[]): string =>
  JSON.stringify(
    changes.map(({ action }) => action),
    (name, value) => (name === 'base' ? undefined : value),
  );

interface ReviewProps {
  readonly title: string;
  /** What is said of the changes, below the title. */
  readonly children: ComponentChildren;
  readonly changes: readonly PreviewedChange[];
  /** What the buttons say that take nothing and everything. */
  readonly words: { readonly leave: string; readonly apply: string };
  readonly ids: { readonly leave: string; readonly apply: string };
  readonly onLeave: () => void;
  /** Without it the changes are only shown. */
  readonly onApply?: (decision: AiDiffDecision) => void;
  /** An earlier decision is being carried out. */
  readonly isBusy?: boolean;
}

export function Review(props: ReviewProps) {
  const { title, children, changes, words, ids, onLeave, onApply, isBusy = false } = props;
  const offer = useMemo(() => textOf(changes), [changes]);
  const undoubted = changes.flatMap(({ doubt, actionIndex }) => (doubt ? [] : actionIndex));
  /** What the person has ticked or not, with what was said against it by then: files may change below an open review. */
  const [choices, setChoices] = useState<Choices>(choicesIn.get(offer) ?? new Map());
  const keyOf = ({ actionIndex, doubt }: PreviewedChange) => `${actionIndex} ${doubt}`;
  const chosen = new Set(
    changes.flatMap((change) => ((choices.get(keyOf(change)) ?? !change.doubt) ? change.actionIndex : [])),
  );
  const paths = [...new Set(changes.map(({ filePath }) => filePath))];
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set(paths.slice(0, OPEN_AT_FIRST)));
  const list = useRef<HTMLDivElement>(null);
  const files = paths.map((path) => ({
    path,
    changes: changes.filter(({ filePath }) => filePath === path),
    chosen,
    onChoose(some: readonly PreviewedChange[], isChosen: boolean) {
      const now = new Map([...choices, ...some.map((change) => [keyOf(change), isChosen] as const)]);
      choicesIn.set(offer, now);
      setChoices(now);
    },
  }));
  const isPartial = !undoubted.every((index) => chosen.has(index));
  const take = (some: ReadonlySet<number>) => {
    choicesIn.delete(offer);
    onApply?.(some.size === changes.length ? 'all' : some);
  };

  const show = (path: string) => {
    setOpen(withMember(open, path, true));
    const heading =
      list.current!.querySelectorAll<HTMLElement>('.review-change > summary')[paths.indexOf(path)];
    heading?.focus();
    heading?.scrollIntoView({ block: 'start', behavior: 'smooth' });
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the key is for all that stands in it
    <div class="review" data-shown={onApply ? undefined : ''} onKeyDown={applyByEnter}>
      <header class="row">
        <div>
          <h2>{title}</h2>
          {children}
        </div>
        <div class="review-folds row" hidden={files.length < 3}>
          <span id="aiDiffCountIndicator" class="review-count aside">
            Expanded {open.size}/{files.length}
          </span>
          <button id="aiDiffExpandAllBtn" type="button" class="quiet" onClick={() => setOpen(new Set(paths))}>
            Expand All
          </button>
          <button id="aiDiffCollapseAllBtn" type="button" class="quiet" onClick={() => setOpen(new Set())}>
            Collapse All
          </button>
        </div>
      </header>
      <div class="review-columns">
        {files.length > 1 && (
          <nav aria-label="Files">
            {files.map((file) => (
              <FileRow
                key={file.path}
                {...file}
                folderName={folderThatDiffers(file.path, paths)}
                onShow={() => show(file.path)}
              />
            ))}
          </nav>
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys move between its headings */}
        <div id="aiDiffPreviewOutput" class="review-list" ref={list} onKeyDown={moveBetweenHeadings}>
          {changes.length === 0 && <p class="review-none">No preview available.</p>}
          {files.map((file, index) => (
            <FileSection
              key={file.path}
              {...file}
              isOpen={open.has(file.path)}
              isFirst={index === 0}
              onToggle={(isOpen) => setOpen((now) => withMember(now, file.path, isOpen))}
            />
          ))}
        </div>
      </div>
      <Answers>
        {onApply && isPartial && (
          <button
            id={ids.apply}
            type="button"
            disabled={isBusy}
            onClick={() => take(new Set([...undoubted, ...chosen]))}
          >
            Apply all
          </button>
        )}
        <button id={ids.leave} type="button" disabled={isBusy} onClick={() => onLeave()}>
          {words.leave}
        </button>
        {onApply && (
          <button
            id={isPartial ? 'aiDiffApplySelectedBtn' : ids.apply}
            type="button"
            class="primary"
            data-tip="Ctrl+Enter"
            disabled={isBusy || (!undoubted.length && !chosen.size && changes.length > 0)}
            onClick={() => take(chosen)}
          >
            {isPartial ? 'Apply Selected' : words.apply}
          </button>
        )}
      </Answers>
    </div>
  );
}

/** The same set when nothing changes, so that nothing is drawn again. */
function withMember<T>(set: ReadonlySet<T>, member: T, isIn: boolean): ReadonlySet<T> {
  if (set.has(member) === isIn) return set;
  const next = new Set(set);
  if (isIn) next.add(member);
  else next.delete(member);
  return next;
}

/** In a dialog Enter says yes, as to every question, unless it was held down since before: a space folds a file. */
function applyByEnter(event: TargetedKeyboardEvent<HTMLElement>): void {
  const isOnChoice = (event.target as Element).matches('dialog summary, dialog [type="checkbox"]');
  if (event.key !== 'Enter' || !(isOnChoice || event.ctrlKey || event.metaKey)) return;
  event.preventDefault();
  if (!event.repeat) event.currentTarget.querySelector<HTMLButtonElement>('.answers > .primary')?.click();
}

function moveBetweenHeadings(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const from = (event.target as HTMLElement).closest('summary');
  if (!step || !from) return;
  event.preventDefault();
  const headings = [...(event.currentTarget as HTMLElement).querySelectorAll('summary')];
  headings[headings.indexOf(from) + step]?.focus();
}

interface ChangedFile {
  readonly path: string;
  readonly changes: readonly PreviewedChange[];
  /** Of all files. */
  readonly chosen: ReadonlySet<number>;
  readonly onChoose: (some: readonly PreviewedChange[], isChosen: boolean) => void;
}

interface FileRowProps extends ChangedFile {
  readonly folderName: string;
  readonly onShow: () => void;
}

function FileRow({ folderName, onShow, ...file }: FileRowProps) {
  const { path, changes } = file;
  const name = relativePath(folder.value, path);
  return (
    <div class="review-file row">
      <Choice {...file} label={`All changes of ${name}`} />
      <button type="button" class="review-file-name row" data-tip={name} onClick={onShow}>
        <FileIcon name={name} />
        <FileName name={changes[0]!.basename} /> <small class="cut">{folderName}</small>
        <Outcome changes={changes} />
      </button>
    </div>
  );
}

/** Ticked when all of the changes are chosen. */
function Choice({
  changes,
  chosen,
  onChoose,
  label,
  isFirst = false,
}: ChangedFile & { readonly label: string; readonly isFirst?: boolean }) {
  const count = changes.filter(({ actionIndex }) => chosen.has(actionIndex)).length;
  return (
    <input
      type="checkbox"
      autofocus={isFirst}
      aria-label={label}
      aria-description={changes.length === 1 ? inWords(changes[0]!.diff) : undefined}
      checked={count === changes.length}
      indeterminate={count > 0 && count < changes.length}
      onClick={(event) => event.stopPropagation()}
      onChange={(event) => onChoose(changes, event.currentTarget.checked)}
    />
  );
}

/** So many lines of a change are said with its choice; all of them can be read below. */
const MOST_SAID = 20;

/** For those who hear what they agree to. */
function inWords(diff: readonly DiffLine[]): string {
  const changed = diff.filter(({ kind }) => kind !== 'same');
  const said = changed.slice(0, MOST_SAID).map(({ kind, text }) => `${kind}: ${text.trim()}`);
  const more = changed.length - said.length;
  return [...said, ...(more > 0 ? [`and ${more} more lines`] : [])].join('\n');
}

function Outcome({ changes }: { changes: readonly PreviewedChange[] }) {
  const sum = (side: 'plus' | 'minus') => changes.reduce((total, change) => total + change[side], 0);
  return (
    <>
      {changes.some(({ problem }) => problem) && <Blocked />}
      {changes.some(({ problem }) => !problem) && <LineCounts plus={sum('plus')} minus={sum('minus')} />}
    </>
  );
}

const Blocked = () => (
  <span class="review-blocked row">
    <TriangleAlert size={14} />
    <span>blocked</span>
  </span>
);

interface FileSectionProps extends ChangedFile {
  readonly isOpen: boolean;
  readonly isFirst: boolean;
  readonly onToggle: (isOpen: boolean) => void;
}

/** A file with its changes; several have a heading and a choice each. */
function FileSection({ isOpen, isFirst, onToggle, ...file }: FileSectionProps) {
  const { path, changes, chosen } = file;
  const name = relativePath(folder.value, path);
  const [, ...others] = changes;
  const isSkipped = (some: readonly PreviewedChange[]) =>
    some.some(({ actionIndex }) => chosen.has(actionIndex)) ? undefined : '';
  const doubts = [...new Set(changes.flatMap(({ doubt }) => doubt || []))];
  const what = others.length ? `${changes.length} changes` : wordsFor(changes[0]!);
  return (
    <details
      class="review-change"
      data-skipped={isSkipped(changes)}
      open={isOpen}
      onToggle={(event) => onToggle(event.currentTarget.open)}
    >
      {/* Where nothing is ticked, a space ticks the first one: Enter alone would do nothing. */}
      <summary class="row" autofocus={isFirst && chosen.size > 0}>
        <Choice {...file} label={`${what} ${name}`} isFirst={isFirst && !chosen.size} />
        <PathName path={name} />
        <small>{what}</small>
        {doubts.length > 0 && <small class="review-doubt">{doubts.join(', ')}</small>}
        <Outcome changes={changes} />
      </summary>
      {isOpen &&
        changes.map((change) => (
          <div key={change.actionIndex} data-skipped={isSkipped([change])}>
            {others.length > 0 && (
              <div class="review-edit row aside">
                <Choice {...file} changes={[change]} label={`${wordsFor(change)} ${name}`} />
                <span>{wordsFor(change)}</span>
                <Outcome changes={[change]} />
              </div>
            )}
            {change.problem ? (
              <p class="review-problem">{change.problem}</p>
            ) : (
              <DiffView path={path} lines={change.diff} />
            )}
          </div>
        ))}
    </details>
  );
}

const wordsFor = ({ kind, tags }: PreviewedChange): string => [kind, ...tags].join(' ');
