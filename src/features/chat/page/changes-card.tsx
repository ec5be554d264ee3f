/** What a turn changed, with its way back, and what it would like to change. Each card stays with its turn. */
import './changes-card.css';
import { FileCheck2, FileDiff, Undo2 } from 'lucide-preact';
import { useMemo, useState } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { FileName, FolderName } from '../../../ui/file-name.tsx';
import type { ChangedFile } from '../../changes/actions.ts';
import { canUndo, joined, undoApply } from '../../changes/page/apply.ts';
import { aiReviewApplyInFlight } from '../../changes/page/review.tsx';
import { revealLine } from '../../editor/page/go-to.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import { bubblesBefore, latestTurn, turnsIn } from './chats.ts';
import { isAsking } from './question.tsx';
import { dismiss, isOffered, openIn, type Proposal, type Turn } from './turn.ts';

/**
 * Holds `isUndoing` above all cards of the turn, since an undo started in the applied card also
 * has to lock the review in the proposal cards.
 */
export function ChangesCards({ turn }: { turn: Turn }) {
  // Until all is undone, a review would show a part of it.
  const [isUndoing, setUndoing] = useState(false);
  const undo = async (path?: string) => {
    setUndoing(true);
    // The failure is caught before the next line, so the cards are unlocked again after an undo
    // that failed.
    await undoTurn(turn, path).catch(showFailure);
    setUndoing(false);
  };
  return (
    <>
      <AppliedCard turn={turn} isUndoing={isUndoing} undo={undo} />
      {turn.proposals.value.map((proposal) => (
        <ProposalCard key={proposal.state} turn={turn} proposal={proposal} isUndoing={isUndoing} />
      ))}
    </>
  );
}

interface CardProps {
  readonly turn: Turn;
  readonly isUndoing: boolean;
}

function AppliedCard({ turn, isUndoing, undo }: CardProps & { readonly undo: (path?: string) => unknown }) {
  const batches = turn.batches.value;
  // Stands above the early return because hooks have to run in the same order at each draw. One
  // file changed in three batches makes one row here.
  const files = useMemo(() => byFile(batches.flatMap((batch) => batch.files)), [batches]);
  if (!batches.length) return null;
  const what = `Applied ${count(files.length)}`;
  // One batch that can still be undone is enough for the button. The rows get buttons of their own
  // only where there are several files, since for a single one the header does the same.
  const isUndoable = canUndoTurn(turn);
  return (
    <section class="changes-card" data-state="applied" aria-label={what}>
      <header class="row">
        <FileCheck2 size={16} />
        <h3>{what}</h3>
        {isUndoable && (
          <button type="button" class="quiet" disabled={isUndoing} onClick={() => undo()}>
            <Undo2 size={14} />
            Undo
          </button>
        )}
      </header>
      <Files
        files={files}
        onOpen={openFile}
        onUndo={isUndoable && files.length > 1 && !isUndoing ? ({ path }) => void undo(path) : undefined}
      />
    </section>
  );
}

/**
 * Reads `batches.value`, so a component that calls this while drawing is drawn again when batches
 * are added.
 */
export const canUndoTurn = ({ batches }: Turn): boolean => batches.value.some(({ id }) => canUndo(id));

/**
 * Takes back all that was written for the turn, or for one of its files, the newest first; what could not be restored can be
 * tried again. False where somebody does not want it after all.
 */
export async function undoTurn(turn: Turn, path?: string): Promise<boolean> {
  // The newest goes first because a later batch may have been written on top of an earlier one: if
  // two changed the same file, undoing the older first would meet text that is not its own.
  // `toReversed` copies, so the list in the signal keeps its order.
  for (const { id, files } of turn.batches.peek().toReversed()) {
    // Passes over batches that cannot be undone and, with a path, those that did not touch that
    // file.
    if (!canUndo(id) || (path && !files.some((file) => file.path === path))) continue;
    const { refused, loses } = await undoApply(id, path);
    // Stops at the first batch that did not go back whole and leaves the older ones alone, which
    // keeps the order for another try. Refused files alone still give true; only `loses` gives
    // false.
    if (loses || refused.length) return !loses;
  }
  return true;
}

const openFile = ({ path, line = 1 }: ChangedFile) => void revealLine(path, line).catch(showFailure);

/**
 * `left` reads like `open`. What tells the two apart is the buttons and the hint about what waits
 * above.
 */
const TITLES = { open: 'proposed', left: 'proposed', dismissed: 'dismissed', undone: 'undone' };

/** What stands in no file, with the way there. */
function ProposalCard({ turn, proposal, isUndoing }: CardProps & { readonly proposal: Proposal }) {
  const { state, actions } = proposal;
  const isOpen = isOffered(proposal);
  // A command's question tells of what the agent has ready so far.
  if (isOpen && turn.isLive.value) return null;
  const files = byFile(proposal.files);
  // Three files with the same note give a set of one: the note moves to the top and is blanked in
  // the rows. With different notes, or a single file, each row keeps its own.
  const notes = new Set(files.map(({ note }) => note));
  /** What holds for all of them stands there once. */
  const note = files.length > 1 && notes.size === 1 && files[0]!.note;
  const what = count(files.length, TITLES[state]);
  // Either the function that opens the review or something falsy: while an undo runs, where the
  // turn has no review, or where the proposal has no actions. The file names then open the files
  // themselves, and the main button does nothing.
  const review =
    !isUndoing &&
    turn.review.value &&
    actions.length > 0 &&
    (() => void turn.review.peek()!(proposal).catch(showFailure));
  const putAside = () => {
    // Takes the turn, not this one proposal.
    dismiss(turn);
    showStatus('Proposed changes dismissed');
  };
  return (
    <section class="changes-card" data-state={state} aria-label={what}>
      <header class="row">
        <FileDiff size={16} />
        <h3>{what}</h3>
        {!isOpen && review && (
          <button type="button" class="quiet" onClick={review}>
            Review
          </button>
        )}
      </header>
      {note && <em>{note}</em>}
      <Files
        files={note ? files.map((file) => ({ ...file, note: '' })) : files}
        onOpen={review || openFile}
      />
      {state === 'open' && turnsIn(bubblesBefore(turn)).some(openIn) && (
        <p class="aside">The review also holds what waits above.</p>
      )}
      {isOpen && (
        <footer>
          <button type="button" class="quiet" onClick={putAside}>
            Dismiss
          </button>
          <button
            type="button"
            class={isAsking.value || latestTurn.value !== turn ? '' : 'primary'}
            disabled={isUndoing || aiReviewApplyInFlight.value}
            onClick={review || undefined}
          >
            Review &amp; Apply
          </button>
        </footer>
      )}
    </section>
  );
}

interface FilesProps {
  readonly files: readonly ChangedFile[];
  readonly onOpen: (file: ChangedFile) => void;
  /**
   * Left out, the rows have no undo button.
   */
  readonly onUndo?: ((file: ChangedFile) => void) | undefined;
}

/** Thousands, as a command may delete, take the page seconds to draw. */
const MOST_SHOWN = 50;

function Files({ files, onOpen, onUndo }: FilesProps) {
  const [isWhole, setWhole] = useState(false);
  // With 120 files, 50 are drawn and the button offers 70 more. With 20 this is -30, so the tests
  // below ask for more than 0 and not for truth. Once opened, the list stays whole as long as the
  // card is there.
  const more = isWhole ? 0 : files.length - MOST_SHOWN;
  return (
    <>
      <ul>
        {(more > 0 ? files.slice(0, MOST_SHOWN) : files).map((file) => (
          <li key={file.path}>
            <FileIcon name={file.name} />
            <button type="button" class="file-link" aria-label={file.name} onClick={() => onOpen(file)}>
              <FileName name={file.name} />
            </button>
            <FolderName path={folderOf(file.path)} />
            <em class="cut" data-tip={file.note || undefined}>
              {file.note}
            </em>
            <ins>{file.plus > 0 && `+${file.plus}`}</ins>
            <del>{file.minus > 0 && `-${file.minus}`}</del>
            {onUndo && (
              <IconButton icon={Undo2} label={`Undo ${file.name}`} size={14} onClick={() => onUndo(file)} />
            )}
          </li>
        ))}
      </ul>
      {more > 0 && (
        <button type="button" class="quiet" onClick={() => setWhole(true)}>
          Show {more} more
        </button>
      )}
    </>
  );
}

/**
 * Cuts the last slash and what follows: `src/page/a.ts` gives `src/page`. A file directly in the
 * folder, such as `a.ts`, gives an empty text.
 */
const folderOf = (path: string): string => relativePath(folder.value, path).replace(/\/?[^/]*$/, '');

/**
 * The space belongs to the word before it: `dismissed` makes `dismissed file change`, and without
 * a word it is plain `file change`.
 */
const count = (files: number, how = '') => counted(files, `${how && `${how} `}file change`);

/** One entry for each file, however many changes it had. */
function byFile(changes: readonly ChangedFile[]): ChangedFile[] {
  // A map keeps the order in which keys were first set. Changes to a, b and a again give a before
  // b, and `joined` gets both changes of a, the older first.
  const files = new Map<string, ChangedFile[]>();
  for (const change of changes) files.set(change.path, [...(files.get(change.path) ?? []), change]);
  return [...files.values()].map(joined);
}
