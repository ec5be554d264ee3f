/** The strip of open documents. */
import { computed } from '@preact/signals';
import { ChevronDown, FileText, X } from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { FileName } from '../../../ui/file-name.tsx';
import { openMenu } from '../../../ui/menu.tsx';
import { useTabStrip } from '../../../ui/tab-strip.ts';
import { runCommand } from '../../workbench/page/commands.ts';
import { documentViews, openOne } from '../../workbench/page/places.ts';
import { basename, folderThatDiffers } from '../../workspace/paths.ts';
import { closeDocument } from './closing.ts';
import {
  activeDocument,
  comesNoMore,
  currentDocument,
  documentAt,
  documents,
  isSplit,
  moveTab,
  type OpenDocument,
  type Pane,
  tabsOnShow,
} from './documents.ts';
import { openPicked, showTab } from './go-to.ts';

/**
 * Text dragged from anywhere can have this type, so a drop counts only if it is the path of an
 * open document.
 */
const DRAG_TYPE = 'text/plain';

/** The document that one looks at: what stands in the primary editor's place may be about another one, or about none. */
export const documentOnShow = computed(() => {
  // Undefined when the view in front is about no file; then the current document counts. A file
  // that the view names but that is not open gives undefined, and no tab is selected.
  const file = openOne(documentViews.value)?.file?.value;
  const isInPrimary = currentDocument.value === activeDocument.value;
  return file !== undefined && isInPrimary ? documentAt(file) : currentDocument.value;
});

export function Tabs() {
  const active = documentOnShow.value;
  // One tab has to be reachable with the Tab key even when none is on show; the others get -1.
  const focusable = active ?? documents.value[0];
  const tabs = tabsOnShow.value;
  const ids = tabs.map((tab) => (typeof tab === 'string' ? tab : tab.id));
  // This string changes with the active tab, its name and the order of the tabs. A tab still
  // coming counts by its path and later by its id, so its arrival changes the string as well.
  const strip = useTabStrip([active?.id, active?.name, ...ids].join());
  const overflows = useOverflow(strip.ref);
  return (
    <>
      <div {...strip} class="editor-tabs strip" role="tablist" aria-label="Open files">
        {tabs.map((tab) =>
          typeof tab === 'string' ? (
            <ComingTab key={tab} path={tab} />
          ) : (
            <Tab key={tab.id} document={tab} isFocusable={tab === focusable} />
          ),
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the command "New Text File" does the same */}
        <div
          class="editor-tabs-rest"
          data-tip="Double-click to create a new Untitled file"
          onDblClick={() => runCommand('new-text-file')}
          {...takesTab(() => documents.peek().at(-1))}
        />
      </div>
      {overflows && (
        <IconButton
          icon={ChevronDown}
          label="All open files"
          class="editor-tabs-all"
          onClick={(event) => openMenu(event.currentTarget, allTabs(), { label: 'Open files' })}
        />
      )}
    </>
  );
}

/** A tab that is dropped there shows, in the half that is given, else as after a click. */
export const showsTab = (pane?: Pane, take?: (document: OpenDocument) => void) => ({
  // Without this the browser refuses the drop, and `onDrop` is not called.
  onDragOver: (event: DragEvent) => event.preventDefault(),
  onDrop(event: DragEvent) {
    event.preventDefault();
    const path = event.dataTransfer?.getData(DRAG_TYPE);
    const dragged = documents.peek().find((document) => document.path === path);
    if (!dragged) return;
    // The tab is moved first, then shown, so it is already in its new place when it becomes the
    // active one.
    take?.(dragged);
    showTab(dragged, pane ?? paneFor(event));
  },
});

/** In the strip it takes the place of another. A click whose hand moves a little is a drag for the engine, and ends there, too. */
const takesTab = (other: () => OpenDocument | undefined) =>
  showsTab(undefined, (dragged) => {
    // Asked for only now, at the drop: the last document may be another one than when the strip
    // was drawn.
    const place = other();
    if (place) moveTab(dragged, place);
  });

/**
 * Shift means the second half only while the editor is split; otherwise there is just the primary
 * one.
 */
const paneFor = ({ shiftKey }: MouseEvent | KeyboardEvent): Pane =>
  shiftKey && isSplit.peek() ? 'secondary' : 'primary';

function Tab({ document, isFocusable }: { document: OpenDocument; isFocusable: boolean }) {
  const { name, isDirty, hasLostFile } = document;
  // Empty without a twin, and `filter(Boolean)` leaves it out of the label: "index.ts, core,
  // unsaved" or just "cart.ts".
  const folder = folderOfTwin(document);
  const isActive = documentOnShow.value === document;
  const show = (event: MouseEvent | KeyboardEvent) => showTab(document, paneFor(event));
  return (
    <div
      role="tab"
      class="tab editor-tab"
      aria-selected={isActive}
      aria-label={[name, folder, hasLostFile && 'deleted', isDirty && 'unsaved'].filter(Boolean).join(', ')}
      tabIndex={isFocusable ? 0 : -1}
      data-dirty={isDirty ? '' : undefined}
      data-lost={hasLostFile ? '' : undefined}
      data-tip={tipOf(document)}
      draggable
      onClick={show}
      onAuxClick={(event) => event.button === 1 && void closeDocument(document)}
      onKeyDown={(event) => {
        if (event.key === 'Enter' || event.key === ' ') show(event);
        else if (event.key === 'Delete') void closeDocument(document);
        else return;
        // Reached only for the keys handled above, which keeps Space from scrolling; others return
        // before and keep their usual effect.
        event.preventDefault();
      }}
      onDragStart={(event) => event.dataTransfer?.setData(DRAG_TYPE, document.path)}
      {...takesTab(() => document)}
    >
      <DocumentName document={document} />
      <button
        type="button"
        class="tab-close editor-tab-close"
        tabIndex={-1}
        aria-label="Close tab"
        data-tip="Close tab"
        onClick={(event) => {
          // Else the click would reach the tab around the button and show the document that is
          // being closed.
          event.stopPropagation();
          void closeDocument(document);
        }}
      >
        <X size={14} />
      </button>
    </div>
  );
}

/** Pressed, it need not wait for its turn. The file may take its place before the button is up again. */
const ComingTab = ({ path }: { path: string }) => (
  <div
    role="tab"
    class="tab editor-tab"
    tabIndex={-1}
    onMouseDown={({ button, target }) => {
      // The cross is tested before the left button, since a press on it is a left press too and
      // would open the file. It is a plain span here, so the tab itself has to tell where the
      // press went.
      if (button === 1 || (target as Element).matches('.tab-close')) comesNoMore(path);
      else if (button === 0) void openPicked(path);
    }}
  >
    <DocumentName document={{ path, name: basename(path), isUntitled: false }} />
    <span class="tab-close" />
  </div>
);

/**
 * Just these three, so that a plain object can stand for a file that has not been read yet.
 */
type Named = Pick<OpenDocument, 'path' | 'name' | 'isUntitled'>;

/** With what tells it from others of its name. */
export function DocumentName({ document }: { document: Named }) {
  const { name, isUntitled } = document;
  const folder = folderOfTwin(document);
  return (
    <>
      {isUntitled ? <FileText size={14} /> : <FileIcon name={name} />}
      <FileName name={name} />
      {folder && <span class="editor-tab-folder cut">{folder}</span>}
    </>
  );
}

function tipOf({ name, isUntitled, hasLostFile, isDirty }: OpenDocument): string {
  // Comes first because an untitled document has no file that could be lost.
  if (isUntitled) return `${name} (unsaved) — Ctrl+S to save`;
  // With nothing unsaved the tip names "Save As" in place of Ctrl+S.
  return hasLostFile ? `${name} was deleted — ${isDirty ? 'Ctrl+S' : '"Save As"'} writes it again` : name;
}

/**
 * Compares with the tabs still coming, too, so a label need not change when their files arrive.
 * Reading the signal while drawing lets a folder appear or go when a twin is opened or closed.
 */
const folderOfTwin = ({ path, isUntitled }: Named): string =>
  isUntitled
    ? ''
    : folderThatDiffers(
        path,
        tabsOnShow.value.map((other) => (typeof other === 'string' ? other : other.path)),
      );

/**
 * Built at the click, with `peek`, so an open menu does not follow later changes. An unsaved twin
 * has a hint such as "cart ●".
 */
const allTabs = () =>
  documents.peek().map((document) => ({
    label: document.name,
    hint: [folderOfTwin(document), document.isDirty && '●'].filter(Boolean).join(' '),
    checked: document === documentOnShow.peek(),
    // Goes to the primary half whatever keys are held, unlike a click on a tab.
    run: () => showTab(document, 'primary'),
  }));

function useOverflow(strip: { readonly current: HTMLDivElement | null }): boolean {
  const [overflows, setOverflows] = useState(false);
  // The observer hears only of the strip's own size. One more tab widens the content and not the
  // strip, so a new count has to run the effect again.
  const count = documents.value.length;
  useEffect(() => {
    const element = strip.current;
    if (!element) return;
    // One pixel over is tolerated, as both widths are rounded: 301 in 300 still fits, 302 does
    // not.
    const measure = () => setOverflows(element.scrollWidth > element.clientWidth + 1);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [strip, count]);
  return overflows;
}
