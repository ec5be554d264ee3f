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
import { latestTurn } from './chats.ts';
import { isAsking } from './question.tsx';
import { dismiss, type Turn, undoneIn } from './turn.ts';

export function ChangesCards({ turn }: { turn: Turn }) {
  return (
    <>
      <AppliedCard turn={turn} />
      <ProposalCard turn={turn} />
    </>
  );
}

function AppliedCard({ turn }: { turn: Turn }) {
  const [atWork, setAtWork] = useState(false);
  const batches = turn.batches.value;
  const standing = batches.filter(({ isUndone }) => !isUndone);
  const told = standing.length ? standing : batches;
  const files = useMemo(() => byFile(told.flatMap((batch) => batch.files)), [batches]);
  if (!batches.length) return null;
  const isBegun = told.every((batch) => batch.isBegun);
  const changes = isBegun ? 'begun, empty' : count(files.length);
  const what = standing.length ? (isBegun ? 'Begun, empty' : `Applied ${changes}`) : `Undone: ${changes}`;
  const undo = async (path?: string) => {
    setAtWork(true);
    await undoTurn(turn, path).catch(showFailure);
    setAtWork(false);
  };
  const isUndoable = canUndoTurn(turn);
  return (
    <section class="changes-card" data-state={standing.length ? 'applied' : 'undone'} aria-label={what}>
      <header>
        <FileCheck2 size={16} />
        <h3>{what}</h3>
        {isUndoable && (
          <button type="button" class="quiet" disabled={atWork} onClick={() => undo()}>
            <Undo2 size={14} />
            Undo
          </button>
        )}
        {undoneIn(turn) && turn.review.value && <ReviewButton turn={turn} />}
      </header>
      <Files
        files={files}
        onOpen={({ path, line = 1 }) => void revealLine(path, line).catch(showFailure)}
        onUndo={isUndoable && files.length > 1 && !atWork ? ({ path }) => void undo(path) : undefined}
      />
    </section>
  );
}

export const canUndoTurn = ({ batches }: Turn): boolean =>
  batches.value.some(({ id, isUndone }) => !isUndone && canUndo(id));

/**
 * Takes back all that was written for the turn, or for one of its files, the newest first; what could not be restored can be
 * tried again.
 */
export async function undoTurn(turn: Turn, path?: string): Promise<void> {
  for (const { id, isUndone, files } of turn.batches.peek().toReversed()) {
    if (isUndone || !canUndo(id) || (path && !files.some((file) => file.path === path))) continue;
    if ((await undoApply(id, path)).refused.length) return;
  }
}

const reviewOf = (turn: Turn) => void turn.review.peek()?.().catch(showFailure);

const ReviewButton = ({ turn }: { turn: Turn }) => (
  <button type="button" class="quiet" onClick={() => reviewOf(turn)}>
    Review
  </button>
);

function ProposalCard({ turn }: { turn: Turn }) {
  const proposal = turn.proposal.value;
  // What was applied stands on the other card, and a command's question tells of what the agent has ready so far.
  if (!proposal || proposal.state === 'applied' || turn.isLive.value) return null;
  const isOpen = proposal.state === 'open';
  const files = byFile(proposal.files);
  const notes = new Set(files.map(({ note }) => note));
  /** What holds for all of them stands there once. */
  const note = files.length > 1 && notes.size === 1 && files[0]!.note;
  const what = count(files.length, isOpen ? 'proposed' : 'dismissed');
  const review = () => reviewOf(turn);
  const putAside = () => {
    dismiss(turn);
    showStatus('Proposed changes dismissed');
  };
  return (
    <section class="changes-card" data-state={proposal.state} aria-label={what}>
      <header>
        <FileDiff size={16} />
        <h3>{what}</h3>
        {!isOpen && <ReviewButton turn={turn} />}
      </header>
      {note && <em>{note}</em>}
      <Files files={note ? files.map((file) => ({ ...file, note: '' })) : files} onOpen={review} />
      {isOpen && (
        <footer>
          <button type="button" class="quiet" onClick={putAside}>
            Dismiss
          </button>
          <button
            type="button"
            class={isAsking.value || latestTurn.value !== turn ? '' : 'primary'}
            disabled={aiReviewApplyInFlight.value}
            onClick={review}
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
  readonly onUndo?: ((file: ChangedFile) => void) | undefined;
}

const Files = ({ files, onOpen, onUndo }: FilesProps) => (
  <ul>
    {files.map((file) => (
      <li key={file.path}>
        <FileIcon name={file.name} />
        <button type="button" class="file-link" aria-label={file.name} onClick={() => onOpen(file)}>
          <FileName name={file.name} />
        </button>
        <FolderName path={folderOf(file.path)} />
        <em data-tip={file.note || undefined}>{file.note}</em>
        <ins>{file.plus > 0 && `+${file.plus}`}</ins>
        <del>{file.minus > 0 && `-${file.minus}`}</del>
        {onUndo && (
          <IconButton icon={Undo2} label={`Undo ${file.name}`} size={14} onClick={() => onUndo(file)} />
        )}
      </li>
    ))}
  </ul>
);

const folderOf = (path: string): string => relativePath(folder.value, path).replace(/\/?[^/]*$/, '');

const count = (files: number, how = '') => counted(files, `${how && `${how} `}file change`);

/** One entry for each file, however many changes it had. */
function byFile(changes: readonly ChangedFile[]): ChangedFile[] {
  const paths = new Set(changes.map(({ path }) => path));
  return [...paths].map((path) => joined(changes.filter((change) => change.path === path)));
}
