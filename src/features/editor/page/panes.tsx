/** The middle of the workbench: the tabs, and under them one editor or two side by side. */
import './editor.css';
import { computed, signal } from '@preact/signals';
import { Columns2 } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { chordText, runCommand } from '../../workbench/page/commands.ts';
import { EmptyState } from '../../workbench/page/empty-state.tsx';
import type { Extent } from '../../workbench/page/extent.ts';
import { Part, Places } from '../../workbench/page/part.tsx';
import { documentViews, editorActions, openOne } from '../../workbench/page/places.ts';
import { ResizeHandle } from '../../workbench/page/resize-handle.tsx';
import { activeDocument, currentDocument, isSplit, type Pane, shownIn, workIn } from './documents.ts';
import { containers, editors } from './editors.ts';
import { focusEditor } from './go-to.ts';
import { RivalBar, RivalText, rivalled } from './rival.tsx';
import { DocumentName, showsTab, Tabs } from './tabs.tsx';

export function Panes({ children }: { children?: ComponentChildren }) {
  const isEmpty = !activeDocument.value;
  const view = openOne(documentViews.value);
  const waiting = rivalled();
  return (
    <>
      <header class="editor-bar">
        <Tabs />
        <div class="editor-actions row">
          <Places of={editorActions.value} isSmall />
          {children}
        </div>
      </header>
      {isEmpty && !view && <EmptyState />}
      {waiting && <RivalBar document={waiting} />}
      <div class="panes" hidden={isEmpty && !view}>
        {view && (
          // It takes the keyboard in the editor's place, to scroll.
          <section
            key={view.id}
            class="pane-place document-view"
            aria-label={view.label}
            // biome-ignore lint/a11y/noNoninteractiveTabindex: see above
            tabIndex={0}
            onFocusIn={() => workIn('primary')}
          >
            <Part view={view.view} label={view.label} />
          </section>
        )}
        <Place pane="primary" isHidden={view !== undefined} />
        {isSplit.value && <Place pane="secondary" />}
        {waiting && <RivalText document={waiting} />}
      </div>
    </>
  );
}

export function SplitButton() {
  if (!activeDocument.value) return null;
  const [label, tip] = isSplit.value
    ? ['Single editor', 'Single editor (merge panes)']
    : ['Split editor', `Split editor (${chordText('toggle-split')})`];
  return (
    <IconButton
      id="toggleSplitBtn"
      icon={Columns2}
      label={label}
      tip={tip}
      onClick={() => runCommand('toggle-split')}
    />
  );
}

const LEAST_WIDTH = 160;
/** What both editors have, in px. */
const room = signal(0);
/** What the right one has of it; before the line between them is dragged the style sheet has it. */
const dragged = signal(0);
const width: Extent = {
  now: dragged,
  least: LEAST_WIDTH,
  most: computed(() => room.value - LEAST_WIDTH),
  resize(to) {
    room.value = containers.primary.offsetWidth + containers.secondary.offsetWidth;
    dragged.value = Math.max(LEAST_WIDTH, Math.min(to, width.most.peek()));
  },
  keep() {},
};

/** The editors outlive what is drawn around them. */
function Place({ pane, isHidden = false }: { pane: Pane; isHidden?: boolean }) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => place.current?.append(containers[pane]), [pane]);
  // A press where the editor is still to come: what is typed now is meant for it.
  const typeAhead = (event: MouseEvent) => {
    if (editors.peek()) return;
    event.preventDefault();
    focusEditor(pane);
  };
  const isRight = pane === 'secondary';
  const document = shownIn[pane].value;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the editor takes the keyboard by itself once it is there
    <div
      class="pane-place"
      hidden={isHidden}
      style={isRight && dragged.value ? { flex: `0 1 ${(100 * dragged.value) / room.value}%` } : {}}
      onMouseDown={typeAhead}
      {...showsTab(pane)}
    >
      {isRight && <ResizeHandle kind="column" grows={-1} label="Width of the right editor" extent={width} />}
      {/* Of two alike nobody could tell which is which: the tabs name only the one that one works in. */}
      {isSplit.value && (
        <button
          type="button"
          class="pane-name row aside"
          tabIndex={-1}
          aria-current={document === currentDocument.value}
          onClick={() => focusEditor(pane)}
        >
          {document && <DocumentName document={document} />}
        </button>
      )}
      <div class="pane-room" ref={place} />
    </div>
  );
}
