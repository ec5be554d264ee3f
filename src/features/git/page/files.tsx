/** The changed files: each can be compared, staged and unstaged, with the pointer and by keyboard. */
import { Check, Minus } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { PathName } from '../../../ui/file-name.tsx';
import { createList } from '../../../ui/list.ts';
import { ListView } from '../../../ui/list-view.tsx';
import type { GitChangedFile } from '../channels.ts';
import { isConflict, isStaged, statusWord } from '../status.ts';
import { stage, unstage } from './actions.ts';
import { showDiff, shownDiff } from './diff.ts';
import { changedFiles } from './state.ts';

const files = createList({
  // What is in conflict is settled in its own list.
  rows: () => changedFiles.value.filter((file) => !isConflict(file)),
  keyOf: ({ filePath }) => filePath,
});

export function ChangedFiles() {
  if (!changedFiles.value.length) return <p class="git-note">No changed files</p>;
  return (
    <ListView
      list={files}
      label="Changed files"
      class="git-files"
      onChoose={showDiff}
      attributesOf={(file) => ({
        'aria-label': `${file.filePath}, ${statusWord(file)}, ${markOf(file).word}`,
        'aria-selected': shownDiff.value?.file.filePath === file.filePath,
        'data-tip': file.oldPath ? `${file.oldPath} → ${file.filePath}` : file.filePath,
        'data-tip-place': 'beside',
      })}
    >
      {(file) => <ChangedFile file={file} />}
    </ListView>
  );
}

function ChangedFile({ file }: { readonly file: GitChangedFile }) {
  const { Icon } = markOf(file);
  return (
    <div class="git-file row">
      {Icon ? <Icon size={14} /> : <span />}
      <span class="git-word aside">{statusWord(file)}</span>
      <PathName path={file.filePath} />
      <Buttons>
        <button type="button" onClick={() => showDiff(file)}>
          Diff
        </button>
        {file.status[1] !== ' ' && (
          <button type="button" onClick={() => stage(file)}>
            Stage
          </button>
        )}
        {isStaged(file) && (
          <button type="button" onClick={() => unstage(file)}>
            Unstage
          </button>
        )}
      </Buttons>
    </div>
  );
}

/** How far a file is staged: a mark for those who see it, a word for those who hear it. */
function markOf(file: GitChangedFile) {
  if (!isStaged(file)) return { word: 'not staged' };
  return file.status[1] === ' ' ? { Icon: Check, word: 'staged' } : { Icon: Minus, word: 'staged in part' };
}

/** The buttons of a row. They show, and can be reached with Tab, on the row under the pointer and on the current one. */
const Buttons = ({ children }: { readonly children: ComponentChildren }) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: only keeps from the row what its buttons take
  <span
    class="git-buttons"
    onClick={(event) => {
      event.stopPropagation();
      // A button that had the keyboard may go with what it did: that goes on from the row.
      event.currentTarget.closest<HTMLElement>('.list:focus-within')?.focus();
    }}
    onKeyDown={(event) => /^(Enter| )$/.test(event.key) && event.stopPropagation()}
  >
    {children}
  </span>
);
