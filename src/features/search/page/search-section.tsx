/** The search section: what is typed, what it did before, and what it finds or would do now. */
import './search.css';
import { Bookmark, type LucideIcon, Replace, RotateCcw, Search, X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { IconButton } from '../../../ui/controls.tsx';
import { onceDrawn } from '../../../ui/drawn.ts';
import { HistoryChips } from '../../../ui/history-chips.tsx';
import { fieldOf } from '../../../ui/list-view.tsx';
import { goBackFrom } from '../../workbench/page/focus.ts';
import { showSection } from '../../workbench/page/layout.ts';
import {
  applyReplace,
  canApply,
  canUndoReplace,
  previewReplace,
  replaceText,
  restoreLabel,
  restorePoint,
  undoReplace,
} from './replace.ts';
import {
  formatRestorePointTime,
  type ReplaceRestorePoint,
  removeRestorePoint,
  restorePoints,
} from './restore-points.ts';
import { Results } from './results.tsx';
import {
  clearProjectSearchState,
  isStillToFind,
  openResult,
  resultRows,
  runProjectSearchInWorkspace,
  searchFor,
  searchHistory,
  searchText,
} from './search.ts';

/**
 * History and restore points take up room only once there are some. All parts read shared signals,
 * so a search begun elsewhere shows here as well.
 */
export const SearchSection = () => (
  <div class="search">
    <Fields />
    {searchHistory.value.length > 0 && (
      <section class="search-history" aria-label="Search history">
        <header>
          <h3>Search history</h3>
          <button
            type="button"
            class="quiet"
            id="clearProjectSearchBtn"
            onClick={() => {
              // Clears first and then leads to the field, as the button that was clicked vanishes
              // together with the history.
              clearProjectSearchState();
              goToSearch();
            }}
          >
            Clear searches
          </button>
        </header>
        <HistoryChips label="Search history" values={searchHistory.value} onChoose={goToSearch} />
      </section>
    )}
    {restorePoints.value.length > 0 && (
      <section class="search-points" aria-label="Replace restore points">
        <h3>Replace restore points</h3>
        <ul>
          {restorePoints.value.map((point) => (
            <RestorePoint key={point.id} point={point} />
          ))}
        </ul>
      </section>
    )}
    <Results />
  </div>
);

/** Takes the keyboard there, as what one types next is another word, or the one to put in its place. */
export function goToSearch(query?: string, place = '#projectSearchInput'): void {
  // Without a query nothing is searched and the field keeps its text. The search is not waited
  // for, so the field has the keyboard before the results are there.
  if (query) void searchFor(query);
  showSection('search');
  // The section may have been hidden until now, and its field is not in the page before it is
  // drawn. Selecting the text lets the next letter replace it.
  onceDrawn(() => {
    const field = document.querySelector<HTMLInputElement>(place);
    field?.focus();
    field?.select();
  });
}

/**
 * The search field keeps the focus while the arrow keys move through the results, so one Enter key
 * has two meanings. hasMoved tells them apart.
 */
function Fields() {
  // Enter looks for the words, or opens the line to which the arrow keys have led from them; Escape leads back to the text.
  const press = (event: KeyboardEvent) => {
    if (event.key === 'Escape') return void goBackFrom('#projectSearchInput');
    // Only noted here; the press goes on to the check for Enter and ends there. A plain variable
    // is enough, since nothing on screen depends on it.
    if (/^Arrow(Up|Down)$/.test(event.key)) hasMoved = true;
    if (event.key !== 'Enter') return;
    event.preventDefault();
    // A key held down acts once, instead of starting one search after another.
    if (event.repeat) return;
    const row = resultRows.current.peek();
    // Type a word and press Enter: it searches. Press Down and Enter: the marked line opens.
    // Change the word and press Enter: it searches again, though a line may still be marked. With
    // an empty field there is nothing to search for, so the marked line opens even without an
    // arrow key.
    if (row && (hasMoved || !searchText.peek().trim())) void openResult(row);
    else void runProjectSearchInWorkspace();
    // Each Enter uses up the arrow keys before it. Pressed again without another arrow, it
    // searches, unless the field is empty.
    hasMoved = false;
  };
  return (
    <div class="fields search-fields">
      <Field icon={Search}>
        <input
          {...named('Search in project (Ctrl/Cmd+Shift+F)')}
          {...fieldOf(resultRows, { onKeyDown: press })}
          id="projectSearchInput"
          value={searchText.value}
          onInput={(event) => {
            searchText.value = event.currentTarget.value;
            // Other words make the line chosen before them meaningless for Enter. The results
            // themselves stay until the next search.
            hasMoved = false;
          }}
        />
        {isStillToFind.value && (
          <button type="button" class="key" tabIndex={-1} onClick={runProjectSearchInWorkspace}>
            Enter
          </button>
        )}
      </Field>
      <Field icon={Replace}>
        <input
          {...named('Replace with...')}
          id="projectReplaceInput"
          value={replaceText.value}
          onInput={(event) => (replaceText.value = event.currentTarget.value)}
          onKeyDown={(event) => event.key === 'Enter' && void previewReplace()}
        />
      </Field>
      <div class="search-buttons">
        <button type="button" id="projectReplaceBtn" onClick={previewReplace}>
          Preview Replace
        </button>
        <NextStep />
      </div>
      {canApply.value && (
        <Field icon={Bookmark}>
          <input
            {...named('Restore point label (optional)')}
            value={restoreLabel.value}
            onInput={(event) => (restoreLabel.value = event.currentTarget.value)}
          />
        </Field>
      )}
    </div>
  );
}

/** Does what was looked at, and then takes it back: two buttons, so that one more Enter takes nothing back. */
function NextStep() {
  // Applying comes first: after a preview this button shows, and after the replacement, which
  // clears the preview, the one for undo. If either text is edited after a preview, neither shows,
  // as the preview has dropped the last point.
  if (canApply.value) {
    // The two keys make Preact build a new button instead of changing the old one. The focus
    // therefore does not pass from applying to undoing.
    return (
      <button key="apply" type="button" id="projectApplyReplaceBtn" class="primary" onClick={applyReplace}>
        Apply Replace
      </button>
    );
  }
  if (!canUndoReplace.value) return null;
  return (
    <button key="undo" type="button" id="projectUndoReplaceBtn" onClick={undoReplace}>
      Undo Replace
    </button>
  );
}

/** The arrow keys have chosen a line since the words were typed or looked for. */
let hasMoved = false;

/**
 * The icon gets a name with a capital letter, because JSX takes a small one for an HTML element.
 */
const Field = ({ icon: Icon, children }: { icon: LucideIcon; children: ComponentChildren }) => (
  <div class="search-field">
    <Icon size={14} />
    {children}
  </div>
);

/** What a field is for, for those who see it and those who hear it. */
const named = (label: string) => ({
  placeholder: label,
  'aria-label': label,
  spellcheck: false,
  autocomplete: 'off',
});

/**
 * One stored replacement with its two actions. Restoring asks first and may leave the point in the
 * list if some files were not put back; removing drops it from the list at once, without a
 * question, and changes no file.
 */
function RestorePoint({ point }: { point: ReplaceRestorePoint }) {
  const { id, label, query, replaceWith, timestamp, changedMatches, changedFiles } = point;
  // For "foo" and "bar" this reads "foo -> bar". It stands behind the label in brackets, or alone
  // where the label is empty. The line may be cut off on screen, so the tip repeats it in full.
  const change = `${query} -> ${replaceWith}`;
  return (
    <li>
      <p class="cut" data-tip={label ? `${label} (${change})` : change}>
        {label ? (
          <>
            {label} <small>({change})</small>
          </>
        ) : (
          change
        )}
      </p>
      <div>
        <span class="cut">
          {formatRestorePointTime(timestamp)} | {changedMatches} matches in {changedFiles} files
        </span>
        <IconButton icon={RotateCcw} label="Restore" size={14} onClick={() => restorePoint(point)} />
        <IconButton icon={X} label="Remove" size={14} onClick={() => removeRestorePoint(id)} />
      </div>
    </li>
  );
}
