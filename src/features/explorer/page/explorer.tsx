/** The explorer: the open folder's name, and below it the tree. Only the rows in view are drawn. */
import './explorer.css';
import { computed, signal, useSignalEffect } from '@preact/signals';
import { ChevronRight, Folder, FolderOpen } from 'lucide-preact';
import type { TargetedEvent, TargetedKeyboardEvent, TargetedMouseEvent } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { type MenuEntry, openMenu } from '../../../ui/menu.tsx';
import { activeDocument, openFileByPath } from '../../editor/page/documents.ts';
import { focusEditor } from '../../editor/page/editors.ts';
import { findCommand, runCommand } from '../../workbench/page/commands.ts';
import type { FolderEntry } from '../../workspace/channels.ts';
import type { TreeRow } from '../../workspace/listing.ts';
import { folder } from '../../workspace/page/folder.ts';
import {
  latestTree,
  listEarly,
  revealInTree,
  rootIsOpen,
  scrollTop,
  shownRows,
  toggleFolder,
  treeProblem,
} from '../../workspace/page/tree.ts';
import { basename, isSamePath, relativePath } from '../../workspace/paths.ts';
import { createEntryFlow, deleteEntryFlow, renameEntryFlow } from './flows.tsx';

/** Height of a row in px, the same as `--row`. */
const ROW = 24;
/** Rows drawn above and below those in view, so that fast scrolling shows no gap. */
const SPARE = 12;
/** A level's indentation in px; deeper ones than the twelfth stay in line. */
const INDENT = 10;
const DEEPEST = 12;

/** The entry that the keyboard is at. */
const current = signal('');
/** Its place among the rows that show, or -1. */
const currentRow = computed(() => shownRows.value.findIndex(({ node }) => node.fullPath === current.value));
/** Height of the list on screen, in px. */
const viewHeight = signal(0);
/** While Alt is held, tips show whole paths. */
const isAltHeld = signal(false);

export function Explorer() {
  return (
    <div class="explorer">
      <WorkspaceLabel />
      <FileTree />
    </div>
  );
}

function WorkspaceLabel() {
  const path = folder.value;
  const name = basename(path);
  const isOpen = rootIsOpen.value;
  return (
    <button
      type="button"
      class="workspace-label"
      aria-expanded={isOpen}
      aria-controls="fileTree"
      aria-label={`Project ${name}, ${isOpen ? 'collapse' : 'expand'} file list`}
      data-tip={path}
      onClick={() => toggleFolder(path)}
    >
      <Chevron isOpen={isOpen} />
      <span>{name}</span>
    </button>
  );
}

const Chevron = ({ isOpen }: { isOpen: boolean }) => (
  <ChevronRight size={14} class="chevron" data-open={isOpen ? '' : undefined} aria-hidden="true" />
);

function FileTree() {
  const list = useRef<HTMLDivElement>(null);
  const rows = shownRows.value;
  const first = Math.max(0, Math.floor(scrollTop.value / ROW) - SPARE);
  const last = Math.ceil((scrollTop.value + viewHeight.value) / ROW) + SPARE;
  const at = currentRow.value;

  useLayoutEffect(() => {
    const watch = new ResizeObserver(([entry]) => {
      viewHeight.value = entry?.contentRect.height ?? 0;
    });
    watch.observe(list.current!);
    return () => watch.disconnect();
  }, []);

  // A new listing, or one that comes after a reload of the page, finds the list where it was.
  const wanted = scrollTop.value;
  useLayoutEffect(() => {
    if (list.current && list.current.scrollTop !== wanted) list.current.scrollTop = wanted;
  }, [wanted, rows.length]);

  useSignalEffect(() => {
    const path = activeDocument.value?.path;
    if (path) showInTree(path);
  });

  const note = noteFor(rows.length);
  return (
    <div
      ref={list}
      id="fileTree"
      class="file-tree"
      role="tree"
      aria-label="Files"
      aria-activedescendant={at < 0 ? undefined : rowId(at)}
      tabIndex={0}
      onScroll={({ currentTarget }) => {
        if (rows.length) scrollTop.value = currentTarget.scrollTop;
      }}
      onClick={(event) => rowOf(event) && choose(rowOf(event)!)}
      onContextMenu={showExplorerContextMenu}
      onKeyDown={pressKey}
    >
      {note && <p class="file-tree-note">{note}</p>}
      <div style={{ height: `${rows.length * ROW}px` }}>
        <div style={{ transform: `translateY(${first * ROW}px)` }}>
          {rows.slice(first, last).map((row, index) => (
            <Row key={row.node.fullPath} row={row} index={first + index} />
          ))}
        </div>
      </div>
    </div>
  );
}

function noteFor(rows: number): string {
  if (treeProblem.value) return treeProblem.value;
  if (rows || !rootIsOpen.value) return '';
  if (!latestTree.value) return 'Loading project files...';
  return 'Folder appears empty (or only hidden files are present).';
}

const rowId = (index: number) => `file-row-${index}`;

function Row({ row, index }: { row: TreeRow; index: number }) {
  const { node, depth, isOpen } = row;
  const FolderIcon = isOpen ? FolderOpen : Folder;
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the tree has the focus and names the current row
    <div
      id={rowId(index)}
      class="file-row"
      role="treeitem"
      aria-level={depth + 1}
      aria-posinset={row.position}
      aria-setsize={row.siblings}
      aria-expanded={node.isDirectory ? isOpen : undefined}
      aria-selected={isSamePath(node.fullPath, activeDocument.value?.path ?? '')}
      data-current={node.fullPath === current.value ? '' : undefined}
      data-row={index}
      data-tip={isAltHeld.value ? node.fullPath : relativePath(folder.value, node.fullPath)}
      data-tip-place="beside"
      style={{ paddingLeft: `${Math.min(depth, DEEPEST) * INDENT}px` }}
    >
      {node.isDirectory ? <Chevron isOpen={isOpen} /> : <span class="chevron" />}
      {node.isDirectory ? (
        <FolderIcon size={15} strokeWidth={1.6} class="folder-icon" aria-hidden="true" />
      ) : (
        <FileIcon name={node.name} />
      )}
      <span class="file-name">{node.name}</span>
    </div>
  );
}

function rowOf(event: TargetedEvent<HTMLElement>): TreeRow | undefined {
  const row = (event.target as Element).closest<HTMLElement>('[data-row]');
  return row ? shownRows.peek()[Number(row.dataset.row)] : undefined;
}

function choose({ node }: TreeRow): void {
  current.value = node.fullPath;
  if (!node.isDirectory) return void openFileByPath(node.fullPath, node.name);
  toggleFolder(node.fullPath);
  if (!node.children) void listEarly(node.fullPath);
}

/** Opens a file and takes the keyboard there. */
async function edit({ fullPath, name }: FolderEntry): Promise<void> {
  if (await openFileByPath(fullPath, name)) focusEditor();
}

/** Opens the folders on the way to a file and scrolls no further than needed to show it. */
function showInTree(path: string): void {
  revealInTree(path);
  current.value = path;
  showRow(shownRows.peek().findIndex(({ node }) => isSamePath(node.fullPath, path)));
}

function showRow(index: number): void {
  if (index < 0) return;
  const top = index * ROW;
  const bottom = top + ROW - viewHeight.peek();
  scrollTop.value = Math.max(Math.min(scrollTop.peek(), top), bottom, 0);
}

/** Takes the keyboard to a row, or to the first or last one when there are not so many. */
function go(to: number): void {
  const rows = shownRows.peek();
  const next = Math.max(0, Math.min(to, rows.length - 1));
  current.value = rows[next]?.node.fullPath ?? '';
  showRow(next);
}

// ---- menu

async function goTo(path: Promise<string | undefined>): Promise<void> {
  const changed = await path;
  if (changed) showInTree(changed);
}

/** The keyboard goes on at the entry that takes the place of the deleted one. */
async function deleteEntry(entry: FolderEntry): Promise<void> {
  const place = () => shownRows.peek().findIndex(({ node }) => node.fullPath === entry.fullPath);
  const at = place();
  await deleteEntryFlow(entry);
  if (place() < 0) go(at);
}

function showExplorerContextMenu(event: TargetedMouseEvent<HTMLElement>): void {
  const rows = shownRows.peek();
  // The menu key asks at the tree itself.
  const row = rowOf(event) ?? (event.button === 2 ? undefined : rows[currentRow.peek()]);
  if (!row) return;
  event.preventDefault();
  current.value = row.node.fullPath;
  const element = document.getElementById(rowId(rows.indexOf(row)));
  const isAtPointer = event.button === 2 || !element;
  openMenu(isAtPointer ? { x: event.clientX, y: event.clientY } : element, menuOf(row.node), {
    label: row.node.name,
  });
}

const PREVIEW = 'open-markdown-preview';

function menuOf(entry: FolderEntry): MenuEntry[] {
  const { name, fullPath, isDirectory } = entry;
  const hasPreview = !isDirectory && /\.(md|markdown|mdx)$/i.test(name) && findCommand(PREVIEW);
  return [
    ...(isDirectory ? [] : [{ label: 'Open', run: () => edit(entry) }]),
    ...(hasPreview ? [{ label: 'Open Markdown Preview', run: () => runCommand(PREVIEW, fullPath) }] : []),
    { label: 'New File', run: () => goTo(createEntryFlow('file', entry)) },
    { label: 'New Folder', run: () => goTo(createEntryFlow('folder', entry)) },
    'separator',
    { label: 'Rename', hint: 'F2', run: () => goTo(renameEntryFlow(entry)) },
    { label: 'Delete', hint: 'Del', danger: true, run: () => deleteEntry(entry) },
  ];
}

// ---- keys

function pressKey(event: TargetedKeyboardEvent<HTMLElement>): void {
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  const rows = shownRows.peek();
  const at = currentRow.peek();
  const row = rows[at];
  const page = Math.max(1, Math.floor(viewHeight.peek() / ROW) - 1);
  const keys: Record<string, () => unknown> = {
    ArrowDown: () => go(at + 1),
    ArrowUp: () => go(at - 1),
    PageDown: () => go(at + page),
    PageUp: () => go(at - page),
    Home: () => go(0),
    End: () => go(rows.length - 1),
    ...(row && {
      ArrowRight: () => row.node.isDirectory && (row.isOpen ? go(at + 1) : choose(row)),
      ArrowLeft: () =>
        row.isOpen
          ? choose(row)
          : go(rows.findLastIndex(({ depth }, index) => index < at && depth < row.depth)),
      Enter: () => (row.node.isDirectory ? choose(row) : edit(row.node)),
      ' ': () => choose(row),
      F2: () => goTo(renameEntryFlow(row.node)),
      Delete: () => deleteEntry(row.node),
    }),
  };
  const act = keys[event.key] ?? (event.key.length === 1 ? () => go(startingWith(event.key, at)) : undefined);
  if (!act) return;
  event.preventDefault();
  act();
}

/** The next row whose name begins with a letter; the current one when there is none. */
function startingWith(letter: string, at: number): number {
  const rows = shownRows.peek();
  const isMatch = ({ node }: TreeRow) => node.name.toLowerCase().startsWith(letter.toLowerCase());
  const next = rows.findIndex((row, index) => index > at && isMatch(row));
  return next >= 0 ? next : rows.findIndex(isMatch) >= 0 ? rows.findIndex(isMatch) : at;
}

for (const name of ['keydown', 'keyup', 'blur'] as const) {
  window.addEventListener(name, (event) => {
    isAltHeld.value = event instanceof KeyboardEvent && event.altKey;
  });
}
