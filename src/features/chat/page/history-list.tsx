/** The chat history: earlier exchanges of the folder, found again, put in order and opened anew. */
import './history.css';
import { computed, signal } from '@preact/signals';
import { ChevronDown, ChevronRight, Ellipsis, History, Pin, Search } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { createList } from '../../../ui/list.ts';
import { fieldOf, ListView } from '../../../ui/list-view.tsx';
import { openMenu } from '../../../ui/menu.tsx';
import { focusPrompt } from '../../composer/page/composer.ts';
import { askText } from '../../dialogs/page/dialogs.tsx';
import { confirmWithRemember } from '../../dialogs/page/remembered.tsx';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { beforeFolderChange, folder } from '../../workspace/page/folder.ts';
import { inOneLine } from '../markup.ts';
import { activeChat, exchange, newChat, promptsIn, turnsIn } from './chats.ts';
import { type AiHistoryEntry, aiHistory, changeAiHistory } from './history.ts';
import { reopenChat } from './keeping.ts';

const query = signal('');
const showsArchived = signal(false);
// Words searched for in one folder would otherwise still filter the entries of the next.
beforeFolderChange(() => {
  query.value = '';
});

/** The head of the archived entries, by their number. */
type Row = AiHistoryEntry | { readonly archived: number };
/**
 * An entry has `archived` as well, but as a boolean, so the type of the value tells the two kinds
 * of row apart.
 */
const isHead = (row: Row): row is Extract<Row, { archived: number }> => typeof row.archived === 'number';

/**
 * Blank words match every entry, since each text includes the empty string. `filter` makes a new
 * array, so sorting it leaves the stored history in its own order. Pinned entries come first, and
 * within both groups the newest.
 */
const found = computed(() => {
  const wanted = query.value.trim().toLowerCase();
  return aiHistory.value
    .filter(({ title, prompt, response }) =>
      `${title}\n${prompt}\n${response}`.toLowerCase().includes(wanted),
    )
    .sort((a, b) => Number(b.pinned) - Number(a.pinned) || b.ts - a.ts);
});

/**
 * The head counts only archived entries that match the search. Of five matches with two archived,
 * the list has four rows while folded (three entries and the head) and six once unfolded.
 */
const list = createList<Row>({
  rows() {
    const archived = found.value.filter((entry) => entry.archived);
    return [
      ...found.value.filter((entry) => !entry.archived),
      ...(archived.length ? [{ archived: archived.length }] : []),
      ...(showsArchived.value ? archived : []),
    ];
  },
  // The head's key is a word and can never equal an entry's, which is a number written out.
  keyOf: (row) => (isHead(row) ? 'archived' : `${row.ts}`),
  rowHeight: 44,
});

const PANEL = 'aiHistoryPopover';
const panel = () => document.getElementById(PANEL);

/** A dialog takes the place of the list for as long as it asks. */
async function during(work: Promise<unknown>): Promise<void> {
  // Giving up in the dialog ends the work as well, so the list comes back whether or not something
  // was changed.
  await work;
  panel()?.showPopover();
}

function choose(row: Row): void {
  // The head only folds or unfolds what is below it, and the panel stays open.
  if (isHead(row)) return void (showsArchived.value = !showsArchived.peek());
  // Closing a popover can give the focus back to where it was before, so this comes first and the
  // prompt takes the focus last.
  panel()!.hidePopover();
  openEntry(row);
}

export function HistoryButton() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        icon={History}
        id="aiHistoryToggleBtn"
        label="Chat history"
        aria-expanded={isOpen}
        popovertarget={PANEL}
      />
      <dialog
        id={PANEL}
        class="menu history"
        aria-label="Chat history"
        popover="auto"
        onToggle={(event) => {
          setOpen(event.newState === 'open');
          // The rows may be others than last time, so each opening begins at the first one.
          if (event.newState === 'open') list.go(0);
        }}
      >
        <header>
          <h3>Chat history</h3>
          <button
            id="aiHistoryClearBtn"
            type="button"
            class="quiet"
            hidden={!aiHistory.value.length}
            onClick={() => during(clear())}
          >
            Clear
          </button>
          <button
            id="aiHistoryExportBtn"
            type="button"
            class="quiet"
            hidden={!aiHistory.value.length}
            onClick={() => exportHistory().catch(showFailure)}
          >
            Export
          </button>
        </header>
        <SearchField />
        {isOpen && <Found />}
      </dialog>
    </>
  );
}

/**
 * Both ways to the menu end here: a click on an entry's button, and the keyboard from the search
 * field.
 */
const showMenu = (entry: AiHistoryEntry, at: Element) =>
  openMenu(at, menuOf(entry), { label: 'More actions', place: 'below-end' });

/** There before the rest, which comes once it opens: who types at once would press "Clear". */
function SearchField() {
  // An entry's button carries its `ts` in `data-entry`, which is also the entry's key in the list.
  // So the keyboard finds the same button to place the menu at as a click would.
  const ofRow = (row: Row) => document.querySelector(`#${list.id} [data-entry="${list.keyOf(row)}"]`);
  return (
    <label class="icon-field history-search">
      <Search size={14} />
      <input
        id="aiHistorySearchInput"
        type="text"
        placeholder="Search AI history…"
        aria-label="Search AI history"
        autofocus
        value={query.value}
        // Earlier words are still there; the next ones take their place.
        onFocus={({ currentTarget }) => currentTarget.select()}
        onInput={({ currentTarget }) => {
          query.value = currentTarget.value;
          list.go(0);
        }}
        {...fieldOf(list, {
          onChoose: choose,
          // The entries' buttons are out of the tab order, so the menu key and Shift+F10 open the
          // menu of the current row from the field.
          onKeyDown(event) {
            const row = list.current.peek();
            const isMenuKey = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey);
            // Falsy for any other key, without a current row, on the head, or when the row's
            // button is not on the page; the browser then handles the key as usual.
            const button = row && !isHead(row) && isMenuKey && ofRow(row);
            if (!button) return;
            event.preventDefault();
            showMenu(row, button);
          },
        })}
      />
    </label>
  );
}

/**
 * The list is styled as high as all its rows together: five rows of 44 make 220px.
 */
function Found() {
  return (
    <>
      {list.rows.value.length ? (
        <ListView
          list={list}
          label="Chat history"
          hasField
          style={{ height: `${list.rows.value.length * list.rowHeight}px` }}
          onChoose={choose}
        >
          {(row) =>
            isHead(row) ? (
              <ArchivedHead count={row.archived} />
            ) : (
              <Entry entry={row} onMenu={(button) => showMenu(row, button)} />
            )
          }
        </ListView>
      ) : (
        <p class="history-empty">{query.value.trim() ? 'No matching AI history' : 'No AI history yet'}</p>
      )}
    </>
  );
}

const ArchivedHead = ({ count }: { count: number }) => (
  <div class="history-archived row">
    {showsArchived.value ? <ChevronDown size={14} /> : <ChevronRight size={14} />}
    Archived ({count})
  </div>
);

const LONGEST_TITLE = 72;
const LONGEST_PREVIEW = 220;

function Entry({ entry, onMenu }: { entry: AiHistoryEntry; onMenu: (button: Element) => void }) {
  const { ts, prompt, response, pinned, byButton } = entry;
  // A title of blanks counts as none. The start of the prompt then stands in, and for an empty
  // prompt a fixed text.
  const title = entry.title.trim() || prompt.slice(0, LONGEST_TITLE) || 'AI entry';
  // What the title does not say already.
  const hasAll = byButton || prompt === title;
  // An untitled prompt of 50 characters is its own title, so the response is shown below. One of
  // 100 is cut to 72 for the title and no longer equals it, so the prompt is shown again, up to
  // 220 characters.
  const more = (hasAll ? response : prompt).slice(0, LONGEST_PREVIEW);
  return (
    <div class="history-entry">
      <strong class="cut" dir="auto">
        {title}
      </strong>
      {pinned && <Pin size={12} aria-label="Pinned" />}
      <time data-tip={new Date(ts).toLocaleString()}>{timeOf(ts)}</time>
      <button
        type="button"
        class="icon-button"
        tabIndex={-1}
        aria-label="More actions"
        aria-haspopup="menu"
        data-entry={ts}
        onClick={(event) => {
          // The click would otherwise go on to the row around the button, and choosing a row opens
          // its entry.
          event.stopPropagation();
          onMenu(event.currentTarget);
        }}
      >
        <Ellipsis size={16} />
      </button>
      <p class="cut" dir="auto">
        {hasAll ? inOneLine(more) : more}
      </p>
    </div>
  );
}

/** Today the time says it. */
function timeOf(ts: number): string {
  // The calendar day counts, not the hours gone by: at 0:05 an entry from 23:55 already shows its
  // date. The year stands only in the tip.
  const date = new Date(ts);
  const isToday = date.toDateString() === new Date().toDateString();
  const day = isToday ? {} : ({ month: 'short', day: 'numeric' } as const);
  return date.toLocaleString(undefined, { ...day, hour: 'numeric', minute: '2-digit' });
}

// ---- what is done with an entry

function menuOf(entry: AiHistoryEntry) {
  const { ts, pinned, archived } = entry;
  // Works on the history as it is when the action runs, not as it was when the menu was built, and
  // finds the entry by its `ts`. If that is gone by then, nothing is changed.
  const change = (more: Partial<AiHistoryEntry>) =>
    changeAiHistory((now) => now.map((other) => (other.ts === ts ? { ...other, ...more } : other)));
  return [
    { label: pinned ? 'Unpin' : 'Pin', run: () => change({ pinned: !pinned }) },
    { label: 'Rename', run: () => during(rename(entry, (title) => change({ title }))) },
    { label: archived ? 'Restore' : 'Archive', run: () => change({ archived: !archived }) },
    { label: 'Delete', run: () => changeAiHistory((now) => now.filter((other) => other.ts !== ts)) },
  ];
}

async function rename({ title: value }: AiHistoryEntry, save: (title: string) => void): Promise<void> {
  const title = await askText({ title: 'Rename chat history item', label: 'Title', value });
  // Undefined means that the dialog was given up. An empty title is saved, and the entry then goes
  // by its prompt again.
  if (title !== undefined) save(title.trim());
}

/**
 * With the whole chat where that was closed. Else in the chat on show when that holds nothing, or nothing but another entry;
 * or in a new one.
 */
function openEntry({ prompt, response, title, byButton }: AiHistoryEntry): void {
  if (reopenChat(prompt, response)) return focusPrompt();
  // What a button has asked cannot be sent again, so it is not offered as a draft.
  const again = byButton ? '' : prompt;
  // Without an answer it goes no further than the prompt.
  const said = response.trim() ? exchange(prompt, response) : [];
  const { bubbles, draft, images, name } = activeChat.peek();
  // Holds for an empty chat too, since `every` is true of no turns.
  const isEntry =
    promptsIn(bubbles.peek()).length < 2 && turnsIn(bubbles.peek()).every(({ isHearsay }) => isHearsay);
  const prompts = aiHistory.peek().map((entry) => entry.prompt);
  // A draft that is blank or equals a prompt of the history may be replaced. With any other draft,
  // or with images attached, the chat stays as it is and the entry gets a new one.
  if (isEntry && !images.peek().length && ['', ...prompts].includes(draft.peek().trim())) {
    bubbles.value = said;
    draft.value = again;
    name.value = title;
  } else activeChat.value = newChat(said, { name: title, draft: again });
  // Whoever asks something new types over what was asked before.
  focusPrompt({ isSelected: said.length > 0 });
}

async function clear(): Promise<void> {
  const question = 'Clear AI history for this workspace?';
  const key = 'clear_ai_history_workspace';
  if (!(await confirmWithRemember('Clear AI history', question, key, { danger: true }))) return;
  // Pinned and archived entries go too, whatever the search shows at the moment.
  changeAiHistory(() => []);
  showStatus('AI history cleared');
}

async function exportHistory(): Promise<void> {
  if (!folder.peek()) return showStatus('Open a workspace first');
  // The whole history is written, not just what the search has found.
  const content = JSON.stringify(aiHistory.peek(), null, 2);
  const name = `ai-history-${Date.now()}.json`;
  const made = await desktopIDE.createEntry({ parentPath: folder.peek(), name, type: 'file' });
  // If the file could not be made, its answer stands in for that of saving, so the message below
  // comes from the step that failed.
  const written = made.ok ? await desktopIDE.saveFile({ filePath: made.fullPath, content }) : made;
  if (!made.ok || !written.ok) return showStatus(written.message || 'Unable to write history file');
  showStatus(`AI history exported: ${name} (${made.fullPath})`, 8_000);
}
