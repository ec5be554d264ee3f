/** The explorer: the open folder's name, and below it the tree. */
import './explorer.css';
import { signal, useSignalEffect } from '@preact/signals';
import { ChevronRight, Folder, FolderOpen } from 'lucide-preact';
import type { TargetedKeyboardEvent, TargetedMouseEvent } from 'preact';
import { onceDrawn } from '../../../ui/drawn.ts';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { FileName } from '../../../ui/file-name.tsx';
import { ListView, rowAt } from '../../../ui/list-view.tsx';
import { type MenuEntry, openMenu } from '../../../ui/menu.tsx';
import { currentDocument } from '../../editor/page/documents.ts';
import { openPicked } from '../../editor/page/go-to.ts';
import { fileMark } from '../../git/page/marks.ts';
import { picture } from '../../preview/page/pictures.ts';
import { showStatus } from '../../status/page/status.ts';
import { findCommand, runCommand } from '../../workbench/page/commands.ts';
import { isIn } from '../../workbench/page/focus.ts';
import type { FolderEntry } from '../../workspace/channels.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, isSamePath, relativePath } from '../../workspace/paths.ts';
import type { TreeRow } from '../rows.ts';
import {
  canPaste,
  createEntryFlow,
  deleteEntryFlow,
  hold,
  isCut,
  nextPathOf,
  paste,
  renameEntryFlow,
} from './flows.tsx';
import {
  choose,
  opening,
  reveal,
  rootIsListed,
  rootIsOpen,
  rows,
  toggleFolder,
  treeProblem,
} from './tree.ts';

/** Levels that are indented; deeper ones stay in line. */
const DEEPEST = 12;

/** While Alt is held, tips show whole paths. */
const isAltHeld = signal(false);

/**
 * Puts the project's label, a possible note and the tree one below the other. The effect follows
 * the document in front and brings its row into view, unless the person is already moving through
 * the rows.
 */
export function Explorer() {
  useSignalEffect(() => {
    const shown = currentDocument.value;
    // Who goes through the files here is at their row, whatever comes to the front by itself or in place of a deleted one.
    // What holds the keys for a text has come from there.
    const isInHand = () =>
      isIn(`#${rows.id}`) && !document.activeElement?.matches('.early-keys') && rows.current.peek();
    // The question is asked inside the callback, so it goes by where the focus is when that runs,
    // not when the document changed. With no document in front the tree stays as it is.
    if (shown) onceDrawn(() => isInHand() || void reveal(shown.path));
  });
  return (
    <div class="explorer">
      <WorkspaceLabel />
      <Note />
      <ListView
        list={rows}
        label="Files"
        role="tree"
        class="file-tree"
        attributesOf={attributesOf}
        onChoose={(row, event) => {
          // The row is chosen before anything opens. Enter or the second click of a double click
          // then opens with the keyboard going to the text; other ways open without taking the
          // focus.
          choose(row);
          if (goesOn(event)) edit(row);
          else show(row);
        }}
        onContextMenu={showExplorerContextMenu}
        onKeyDown={pressKey}
        onFocus={() => (typed.isLost = false)}
        onPointerDown={() => (typed.isLost = false)}
      >
        {(row) => <Entry row={row} />}
      </ListView>
    </div>
  );
}

/**
 * The project's folder is a button above the tree, not one of its rows, so it has depth 0 while
 * the first level of entries is drawn at 1.
 */
function WorkspaceLabel() {
  const path = folder.value;
  const name = basename(path);
  const isOpen = rootIsOpen.value;
  return (
    <button
      type="button"
      id="workspaceLabelRow"
      class="workspace-label file-row"
      style={{ '--depth': 0 }}
      aria-expanded={isOpen}
      aria-controls={rows.id}
      aria-label={`Project ${name}, ${isOpen ? 'collapse' : 'expand'} file list`}
      data-tip={path}
      onClick={() => toggleFolder(path)}
      onContextMenu={openProjectMenu}
    >
      <FolderIcons isOpen={isOpen} />
      <FileName name={name} />
    </button>
  );
}

function FolderIcons({ isOpen }: { isOpen: boolean }) {
  const Icon = isOpen ? FolderOpen : Folder;
  return (
    <>
      <ChevronRight size={14} class="chevron" data-open={isOpen ? '' : undefined} />
      <Icon size={16} class="folder-icon" />
    </>
  );
}

/**
 * A problem with the tree comes first. Otherwise a note is due when the root is open and has no
 * rows; with rows, or with the root closed, the text is false and nothing is drawn.
 */
function Note() {
  const text = treeProblem.value || (rootIsOpen.value && !rows.rows.value.length && noteWithoutRows());
  return text ? <p class="file-tree-note">{text}</p> : null;
}

/**
 * No rows can mean two things: until the root has been listed they may still come, after that
 * there are none to show.
 */
const noteWithoutRows = () =>
  rootIsListed.value
    ? 'Folder appears empty (or only hidden files are present).'
    : 'Loading project files...';

/**
 * What a row tells assistive tools and tips. Depth counts from 0 but aria-level from 1, hence the
 * added one. A picture on show wins over the document in front when the selected row is picked,
 * and with neither the path compared is empty.
 */
const attributesOf = ({ name, fullPath, depth, isDirectory, isOpen, position, siblings }: TreeRow) => ({
  'aria-label': name,
  'aria-description': fileMark(fullPath)?.word,
  'aria-level': depth + 1,
  'aria-posinset': position,
  'aria-setsize': siblings,
  'aria-expanded': isDirectory ? isOpen : undefined,
  'aria-selected': isSamePath(fullPath, picture.value || (currentDocument.value?.path ?? '')),
  'data-tip': isAltHeld.value ? fullPath : relativePath(folder.value, fullPath),
  'data-tip-place': 'beside',
});

/**
 * Indents by at most DEEPEST levels plus one: depth 0 gives 1, depth 12 gives 13, and depth 20
 * also gives 13. A file gets an empty chevron, so that its icon stands in line with those of
 * folders.
 */
const Entry = ({ row: { name, fullPath, depth, isDirectory, isOpen } }: { row: TreeRow }) => (
  <div
    class="file-row"
    style={{ '--depth': Math.min(depth, DEEPEST) + 1 }}
    data-git={fileMark(fullPath)?.word}
    data-cut={isCut(fullPath) ? '' : undefined}
  >
    {isDirectory ? (
      <FolderIcons isOpen={isOpen} />
    ) : (
      <>
        <span class="chevron" />
        <FileIcon name={name} />
      </>
    )}
    <FileName name={name} />
    <span class="file-mark" aria-hidden="true">
      {fileMark(fullPath)?.letter}
    </span>
  </div>
);

/** Enter and a double click lead on to the file's text. */
const goesOn = (event: Event): boolean =>
  event instanceof KeyboardEvent ? event.key === 'Enter' : event instanceof MouseEvent && event.detail === 2;

/**
 * A file that is being renamed is handed on as the promise from nextPathOf, so it opens under the
 * name it ends up with. The keyboard stays in the tree.
 */
function show(row: TreeRow): void {
  if (row.isDirectory) toggleFolder(row.fullPath);
  else void openPicked(nextPathOf(row), { andFocus: false });
}

/** Opens a file and takes the keyboard there. */
function edit(entry: FolderEntry): void {
  if (entry.isDirectory) toggleFolder(entry.fullPath);
  else void openPicked(nextPathOf(entry));
}

// ---- menu

function showExplorerContextMenu(event: TargetedMouseEvent<HTMLElement>): void {
  // A right click reports button 2, and the row under the pointer is meant; otherwise it is the
  // row that the list is at.
  const isPointer = event.button === 2;
  // The menu key asks at the tree itself.
  const at = isPointer ? rowAt(event) : rows.at.peek();
  const row = rows.rows.peek()[at];
  // Below the last row there is no entry, so the menu of the project's folder opens in its place.
  if (!row) return openProjectMenu(event);
  event.preventDefault();
  rows.go(at);
  const element = event.currentTarget.querySelector(`[data-row="${at}"]`);
  // Opened by key, the menu hangs on the row's element. Where that row is not in the page, the
  // event's coordinates have to do.
  const place = isPointer || !element ? { x: event.clientX, y: event.clientY } : element;
  openMenu(place, menuOf(row), { label: row.name });
}

/** What goes into the project's folder itself; below the last row, too. */
function openProjectMenu(event: TargetedMouseEvent<HTMLElement>): void {
  const fullPath = folder.peek();
  if (!fullPath) return;
  event.preventDefault();
  const project = { name: basename(fullPath), fullPath, isDirectory: true };
  const place = { x: event.clientX, y: event.clientY };
  openMenu(place, [...newIn(project), 'separator', pasteInto(project)], { label: project.name });
}

const newIn = (entry: FolderEntry): MenuEntry[] => [
  { id: 'ctxNewFileBtn', label: 'New File', run: () => createEntryFlow('file', entry) },
  { id: 'ctxNewFolderBtn', label: 'New Folder', run: () => createEntryFlow('folder', entry) },
];

/**
 * Whether Paste is greyed out is settled when the menu is built. It says just that something was
 * held; paste still compares the clipboard and may refuse.
 */
const pasteInto = (entry: FolderEntry): MenuEntry => ({
  id: 'ctxPasteBtn',
  label: 'Paste',
  hint: 'Ctrl+V',
  disabled: !canPaste(),
  run: () => paste(entry),
});

const PREVIEW = 'open-markdown-preview';

function menuOf(entry: FolderEntry): MenuEntry[] {
  const { name, fullPath, isDirectory } = entry;
  // The entry for a preview needs both a Markdown ending and a registered command, so without that
  // command the menu simply lacks it.
  const hasPreview = !isDirectory && /\.(md|markdown|mdx)$/i.test(name) && findCommand(PREVIEW);
  return [
    ...(isDirectory ? [] : [{ id: 'ctxOpenBtn', label: 'Open', run: () => edit(entry) }]),
    ...(hasPreview
      ? [
          {
            id: 'ctxOpenMarkdownPreviewBtn',
            label: 'Open Markdown Preview',
            run: () => runCommand(PREVIEW, fullPath),
          },
        ]
      : []),
    ...newIn(entry),
    'separator',
    { id: 'ctxCutBtn', label: 'Cut', hint: 'Ctrl+X', run: () => hold(entry, true) },
    { id: 'ctxCopyBtn', label: 'Copy', hint: 'Ctrl+C', run: () => hold(entry, false) },
    pasteInto(entry),
    'separator',
    { id: 'ctxRenameBtn', label: 'Rename', hint: 'F2', run: () => renameEntryFlow(entry) },
    { id: 'ctxDeleteBtn', label: 'Delete', hint: 'Del', danger: true, run: () => deleteEntryFlow(entry) },
  ];
}

// ---- keys

const CLIPBOARD_KEYS = /^[cxv]$/;
/**
 * The lone dot stands for any single character. Longer names such as Tab, Shift or Escape do not
 * match and so are not held back while rows are opening.
 */
const TREE_KEYS = /^(?:Arrow.*|Page.*|Home|End|Enter|F2|Delete|.)$/;

/**
 * Sorts a key in a fixed order: foreign shortcuts are let through, early keys wait, lost typing is
 * caught, then come the clipboard, letters, the row's own keys and finally the list's. Keys that
 * nobody takes keep their default action.
 */
function pressKey(event: TargetedKeyboardEvent<HTMLElement>): void {
  const isCommand = event.ctrlKey || event.metaKey;
  if (event.altKey || (isCommand && (event.shiftKey || !CLIPBOARD_KEYS.test(event.key)))) return;
  if (opening && TREE_KEYS.test(event.key)) {
    // Keys that are quicker than the disk wait for the rows that they are meant for.
    const { currentTarget } = event;
    // currentTarget was taken out beforehand because the browser clears it once the event has been
    // delivered. The old event serves as the settings of the new one, which thus has the same key
    // and modifiers and runs through pressKey again.
    event.preventDefault();
    event.stopPropagation();
    void opening.then(() => currentTarget.dispatchEvent(new KeyboardEvent('keydown', event)));
    return;
  }
  const isMove = /^(?:Arrow|Page|Home|End)/.test(event.key);
  if (isMove) typed.isLost = false;
  // The next letter begins another name.
  if (isMove || isCommand) typed.at = Number.NEGATIVE_INFINITY;
  // Whoever types a text here believes to be in a file: these keys are for that, and open, move or delete none.
  if (typed.isLost && (isCommand || /^(?:Enter|Delete|F2)$/.test(event.key))) {
    // The key is swallowed and isLost stays set, so pressing it again changes nothing either. A
    // move key, a pointer press, a new focus or letters that match end this state.
    showStatus(`No name begins with "${typed.text}"`);
    return event.preventDefault();
  }
  const row = rows.current.peek();
  if (isCommand) {
    if (!row) return;
    event.preventDefault();
    return void (event.key === 'v' ? paste(row) : hold(row, event.key === 'x'));
  }
  // A space counts as a letter inside a name, as in "my notes", or while typing is lost. At other
  // times it goes on to the list.
  const isLetter = /^\S$/.test(event.key) || (event.key === ' ' && (typed.isLost || isWithinName()));
  const act = isLetter ? () => goToTyped(event.key) : row && keysOf(row)[event.key];
  // The row's own action goes first; rows.press is asked when there is none, as with ArrowDown. If
  // it does not take the key either, the default is left alone.
  if (!act && !rows.press(event)) return;
  event.preventDefault();
  act?.();
  const next = rows.current.peek();
  if (next) choose(next);
}

/**
 * The keys that depend on the row's kind and place. The parent is the nearest row above with a
 * smaller depth: with depths 0, 1, 2, 1 and the last row current, that is the first one. At the
 * top level it is -1 and ArrowLeft goes nowhere.
 */
function keysOf(row: TreeRow): Readonly<Record<string, () => unknown>> {
  const at = rows.at.peek();
  const above = rows.rows.peek().findLastIndex(({ depth }, index) => index < at && depth < row.depth);
  const fold = () => toggleFolder(row.fullPath);
  return {
    ArrowRight: () => row.isDirectory && (row.isOpen ? rows.go(at + 1) : fold()),
    ArrowLeft: () => (row.isOpen ? fold() : above >= 0 && rows.go(above)),
    F2: () => renameEntryFlow(row),
    // isByKey makes deleteEntryFlow ask even if an answer is remembered, since the key may have
    // been meant for the text.
    Delete: () => deleteEntryFlow(row, { isByKey: true }),
  };
}

/** Letters that follow each other within this time, in ms, make one name. */
const ONE_NAME_MS = 800;
/** Lost: no name begins like that. */
const typed = { text: '', at: 0, isLost: false };
/**
 * Setting typed.at to minus infinity makes this false at once, whatever the clock says.
 */
const isWithinName = () => performance.now() - typed.at < ONE_NAME_MS;

/** Goes to the next row whose name begins with what was typed; the same letter again leads on among its rows. */
function goToTyped(letter: string): void {
  // Typing "a", "a" gives "aa", which is searched as "a" from the row after the current one. "a",
  // "p" gives "ap" and starts at the current row, so a row that still matches is kept.
  const text = (isWithinName() ? typed.text : '') + letter.toLowerCase();
  Object.assign(typed, { text, at: performance.now() });
  const isOneLetter = text === letter.toLowerCase().repeat(text.length);
  const name = isOneLetter ? text[0]! : text;
  const all = rows.rows.peek();
  const from = rows.at.peek() + (isOneLetter ? 1 : 0);
  const isMatch = (row: TreeRow) => row.name.toLowerCase().startsWith(name);
  const next = all.findIndex((row, index) => index >= from && isMatch(row));
  // With no match further down the search starts again from the top, which may lead back to the
  // current row.
  const found = next >= 0 ? next : all.findIndex(isMatch);
  typed.isLost = found < 0;
  if (found >= 0) rows.go(found);
}

// Leaving the window with Alt held can mean that its keyup never arrives here. A blur is no
// KeyboardEvent, so it sets the signal to false.
for (const name of ['keydown', 'keyup', 'blur'] as const) {
  window.addEventListener(name, (event) => {
    isAltHeld.value = event instanceof KeyboardEvent && event.altKey;
  });
}
