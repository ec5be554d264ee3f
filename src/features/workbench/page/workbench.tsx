/**
 * The window's frame: title bar, activity bar and sidebar, editor over bottom panel, AI column, status bar.
 * Without an open folder one page takes the place of all that lies between title and status bar.
 */
import './workbench.css';
import {
  type LucideIcon,
  PanelBottom,
  PanelLeft,
  PanelRight,
  Search,
  Settings,
  Sparkles,
  X,
} from 'lucide-preact';
import type { ComponentChildren, ComponentType } from 'preact';
import { useRef } from 'preact/hooks';
import { Chip, IconButton } from '../../../ui/controls.tsx';
import { useTabStrip } from '../../../ui/tab-strip.ts';
import { StatusLine } from '../../status/page/status-line.tsx';
import { folder } from '../../workspace/page/folder.ts';
import { BrandLogo } from './brand.tsx';
import { chordText, findCommand, runCommand } from './commands.ts';
import {
  assistantCovers,
  assistantFloats,
  assistantMark,
  assistantOpen,
  assistantWidth,
  showSection,
  sidebarSection,
  sidebarShown,
  sidebarWidth,
  toggleAssistantPanel,
  togglePrimarySidebar,
} from './layout.ts';
import { MenuBar } from './menu-bar.tsx';
import { bottomPanel, hidePanel, panelHeight, showPanel, togglePanelMaximized } from './panel.ts';
import { Part, Places } from './part.tsx';
import {
  fullPages,
  openOne,
  type Place,
  panelState,
  panelTabs,
  sidebarSections,
  sidePanels,
  statusItems,
  titleItems,
} from './places.ts';
import { ResizeHandle } from './resize-handle.tsx';

/**
 * The frame draws these components through `Part`, so one that throws while drawing shows a
 * message in its own area and the rest goes on.
 */
interface WorkbenchProps {
  /** What fills the middle, the right column, and the window while no folder is open. */
  readonly editors: ComponentType;
  readonly assistant: ComponentType;
  /**
   * Stands in only while none of the `fullPages` is open; an open one takes its place.
   */
  readonly welcome: ComponentType;
}

/**
 * Signals are read through `.value` while drawing, so a change of folder, width or visibility
 * draws the frame again. Widths and the panel's height reach the style sheet as custom properties
 * on the root element. The AI column is hidden rather than removed while a folder is open, so what
 * runs in it keeps its state. `BottomPanel` has two positions in the tree: in the middle column
 * with a folder, under the page without one. Going from one to the other mounts it anew, and its
 * tabs start afresh.
 */
export function Workbench({ editors, assistant, welcome }: WorkbenchProps) {
  // A path of nothing but spaces counts as no folder.
  const hasFolder = folder.value.trim() !== '';
  // The first open page in order, or undefined, which leads to the welcome screen. It matters only
  // without a folder. Its id is also the key of the `Part` below: when one page follows another,
  // the new one mounts afresh and does not inherit an error caught for the last.
  const page = openOne(fullPages.value);
  return (
    <div
      id="rootLayout"
      class={[
        'workbench',
        !hasFolder && 'layout--welcome',
        !sidebarShown.value && 'layout--hide-primary-sidebar',
        !assistantOpen.value && 'layout--hide-assistant',
        hasFolder && assistantFloats.value && 'layout--floating-assistant',
        assistantCovers.value && 'layout--covered-editor',
      ]
        .filter(Boolean)
        .join(' ')}
      style={{
        '--primary-sidebar-width': `${sidebarWidth.now.value}px`,
        '--assistant-panel-width': `${assistantWidth.now.value}px`,
        '--terminal-panel-height': `${panelHeight.now.value}px`,
      }}
    >
      {(hasFolder || !page?.hasOwnHeader) && (
        <TitleBar hasFolder={hasFolder} isWelcome={!hasFolder && !page} />
      )}
      {hasFolder ? (
        <div class="workbench-columns">
          <Sidebar />
          <div class="workbench-middle">
            <div class="editor-row">
              <main class="editor-area">
                <Part view={editors} label="The editor" />
              </main>
              <SidePanels />
            </div>
            <BottomPanel />
          </div>
          <aside id="assistantPanel" class="assistant" aria-label="AI" hidden={!assistantOpen.value}>
            <ResizeHandle kind="column" grows={-1} label="Width of the AI panel" extent={assistantWidth} />
            <Part view={assistant} label="The AI panel" />
          </aside>
        </div>
      ) : (
        <main class="full-page">
          <Part
            key={page?.id ?? 'welcome'}
            view={page?.view ?? welcome}
            label={page?.label ?? 'The welcome screen'}
          />
        </main>
      )}
      {!hasFolder && bottomPanel.value && <BottomPanel />}
      <StatusBar />
    </div>
  );
}

/**
 * The search button and the layout buttons need a folder, as what they act on is drawn only then.
 * Title items are drawn in either case, and as small parts, so that a failed one shrinks to an
 * icon button.
 */
function TitleBar({ hasFolder, isWelcome }: { hasFolder: boolean; isWelcome: boolean }) {
  // Splits at both kinds of slash and takes the last piece that is not empty, so a slash at the
  // end does no harm: `/home/me/app/` gives '', 'home', 'me', 'app', '' and so `app`. A path of
  // slashes alone gives an empty name.
  const name = folder.value.split(/[\\/]/).findLast(Boolean) ?? '';
  return (
    <header class="title-bar row">
      <div class="title-start">
        <BrandLogo size={20} />
        <MenuBar isWelcome={isWelcome} />
      </div>
      {hasFolder && findCommand('quick-open') && (
        <button type="button" class="command-centre row" onClick={() => runCommand('quick-open')}>
          <Search size={14} />
          <span class="cut">{name}</span>
          <kbd>{chordText('quick-open')}</kbd>
        </button>
      )}
      <div class="title-end">
        {hasFolder && <LayoutButtons />}
        <Places of={titleItems.value} isSmall />
      </div>
    </header>
  );
}

/** Who opens the AI column is about to write there. */
function pressAssistant(): void {
  // This has to come first: the check below asks for the state after the toggle. The other way
  // round, closing the column would send the keyboard into it.
  toggleAssistantPanel();
  // The command is looked up first because it exists only where a feature has registered it;
  // without it the column just opens.
  if (assistantOpen.peek() && findCommand('focus-ai')) runCommand('focus-ai');
}

/**
 * A button appears only where there is something for it to act on: the side bar's needs its
 * command, the panel's at least one tab. The AI button has no such condition.
 */
function LayoutButtons() {
  return (
    <div class="layout-buttons" role="group" aria-label="Layout">
      {findCommand('toggle-primary-sidebar') && (
        <IconButton
          id="togglePrimarySidebarBtn"
          icon={PanelLeft}
          label="Toggle Primary Side Bar"
          chord={chordText('toggle-primary-sidebar')}
          aria-pressed={sidebarShown.value}
          onClick={togglePrimarySidebar}
        />
      )}
      {panelTabs.value.length > 0 && (
        <IconButton
          icon={PanelBottom}
          label="Toggle Terminal Panel"
          chord={chordText('toggle-terminal')}
          aria-pressed={bottomPanel.value !== ''}
          onClick={() => {
            // `bottomPanel` is empty while the panel is hidden, so any id means it is on show and
            // the press closes it. Otherwise the command goes first, and `showPanel()` without an
            // id is the fallback, which opens the tab shown last.
            if (bottomPanel.peek()) hidePanel();
            else if (findCommand('toggle-terminal')) runCommand('toggle-terminal');
            else showPanel();
          }}
        />
      )}
      <IconButton
        icon={PanelRight}
        label="Toggle AI panel"
        aria-pressed={assistantOpen.value}
        onClick={pressAssistant}
      />
    </div>
  );
}

/**
 * Hiding sets an attribute and leaves everything mounted, so `Kept` still knows which sections
 * were opened when the side bar returns. The resize handle must stay a direct child of the outer
 * element, because it measures its parent. A badge is capped for the eye only: at 120 the button
 * shows `99+`, while its label still reads 120.
 */
function Sidebar() {
  const sections = sidebarSections.value;
  // The remembered id may belong to a section that is not there; the first in order then takes its
  // place. With no sections at all this is undefined, hence the optional access further down.
  const chosen = sections.find(({ id }) => id === sidebarSection.value) ?? sections[0];
  return (
    <div class="sidebar" hidden={!sidebarShown.value}>
      <nav class="activity-bar" aria-label="Sections">
        {sections.map(({ id, label, icon, badge, command }) => (
          <Activity
            key={id}
            id={`nav${id[0]!.toUpperCase()}${id.slice(1)}Btn`}
            icon={icon}
            label={badge?.value ? `${label}, ${badge.value}` : label}
            tip={label}
            isPressed={id === chosen?.id}
            onClick={() => {
              // Showing comes before the command, so that the command already finds this section
              // chosen.
              showSection(id);
              if (command) runCommand(command);
            }}
          >
            {badge && badge.value > 0 && (
              <span class="activity-badge">{badge.value > 99 ? '99+' : badge.value}</span>
            )}
          </Activity>
        ))}
        <Activity
          id="navAiBtn"
          icon={Sparkles}
          label={assistantMark.value ? `AI Assistant: ${assistantMark.value}` : 'AI Assistant'}
          tip={assistantMark.value || 'AI Assistant'}
          isPressed={assistantOpen.value}
          onClick={pressAssistant}
        >
          {assistantMark.value && !assistantOpen.value && <span class="activity-mark" />}
        </Activity>
        {findCommand('open-settings') && (
          <Activity
            id="settingsBtn"
            icon={Settings}
            label="Settings"
            tip="Settings"
            onClick={() => runCommand('open-settings')}
          />
        )}
      </nav>
      <section class="sidebar-section" aria-label={chosen?.label}>
        <header class="side-title row">
          <h2 class="cut">{chosen?.label}</h2>
          {chosen?.actions && <chosen.actions />}
        </header>
        <Kept places={sections} shown={chosen?.id ?? ''} />
      </section>
      <ResizeHandle kind="column" grows={1} label="Width of the side bar" extent={sidebarWidth} />
    </div>
  );
}

interface ActivityProps {
  readonly id: string;
  readonly icon: LucideIcon;
  /** As it is read aloud. */
  readonly label: string;
  /**
   * Text for the `data-tip` attribute. Sections leave the badge's number out of it, though their
   * label has it.
   */
  readonly tip: string;
  /** Undefined for one that shows nothing beside it. */
  readonly isPressed?: boolean;
  readonly onClick: () => void;
  /**
   * Drawn after the icon, such as a badge or a mark.
   */
  readonly children?: ComponentChildren;
}

/**
 * An undefined `isPressed` leaves `aria-pressed` out altogether, which makes a plain button; false
 * is written out and makes a toggle that is off.
 */
const Activity = ({ id, icon: Icon, label, tip, isPressed, onClick, children }: ActivityProps) => (
  <button
    type="button"
    class="activity"
    id={id}
    aria-pressed={isPressed}
    aria-label={label}
    data-tip={tip}
    data-tip-place="beside"
    onClick={onClick}
  >
    <Icon size={18} />
    {children}
  </button>
);

/**
 * With a folder open it stays mounted while hidden, so what its tabs run goes on. A tab's
 * `onChoose` replaces the call of `showPanel` instead of adding to it: a tab that brings its own
 * must show itself. The handle lies at the upper edge, so dragging up makes the panel larger,
 * hence -1.
 */
function BottomPanel() {
  const tabs = panelTabs.value;
  // Either empty or the id of a tab in the list, as `bottomPanel` falls back to the first tab when
  // the chosen one is absent.
  const shown = bottomPanel.value;
  // Capitalised because JSX takes a lower-case name for an HTML element. Undefined while the panel
  // is hidden or the tab has no controls.
  const Actions = tabs.find(({ id }) => id === shown)?.actions;
  // Spread onto the tab list ahead of the class, role and label, so those win over anything of the
  // same name in it.
  const strip = useTabStrip(shown);
  return (
    <section class="bottom-panel" id="terminalPanel" aria-label="Panel" hidden={!shown}>
      <ResizeHandle
        kind="row"
        grows={-1}
        label="Height of the panel"
        extent={panelHeight}
        onDoubleClick={togglePanelMaximized}
      />
      <header class="panel-bar">
        <div {...strip} class="panel-tabs strip" role="tablist" aria-label="Panel">
          {tabs.map(({ id, label, badge, onChoose }) => (
            <button
              key={id}
              type="button"
              role="tab"
              class="panel-tab"
              data-term-tab={id}
              aria-selected={id === shown}
              aria-label={badge?.value ? `${label}, ${badge.value}` : label}
              onClick={onChoose ?? (() => showPanel(id))}
            >
              {label}
              {badge && <span class="panel-badge">{badge.value || ''}</span>}
            </button>
          ))}
        </div>
        <div class="panel-actions row">
          {panelState.value && <Chip tone="ok">{panelState.value}</Chip>}
          {Actions && <Actions />}
        </div>
        <IconButton id="terminalCloseBtn" icon={X} label="Close terminal panel" onClick={hidePanel} />
      </header>
      <Kept places={tabs} shown={shown} role="tabpanel" />
    </section>
  );
}

/** Once open they are kept, like the places of the side bar: a page on show does not load again. */
function SidePanels() {
  // Lives as long as this component, which is drawn only with a folder; closing the folder forgets
  // it. A change to it draws nothing by itself, and need not, since it is made during the very
  // drawing that uses it.
  const seen = useRef(new Set<string>());
  return sidePanels.value.map(({ id, label, view, isOpen, width }) => {
    // Has to precede the check below, or a panel would be missing from the drawing in which it
    // opens.
    if (isOpen.value) seen.current.add(id);
    // A panel that was never open is not mounted, so its view does no work. Opened and closed
    // again, it passes this check and is merely hidden.
    if (!seen.current.has(id)) return null;
    return (
      <aside
        key={id}
        class="side-panel"
        aria-label={label}
        hidden={!isOpen.value}
        style={{ width: `${width.now.value}px` }}
      >
        <ResizeHandle kind="column" grows={-1} label={`Resize ${label}`} extent={width} />
        <Part view={view} label={label} />
      </aside>
    );
  });
}

function StatusBar() {
  // Filtering keeps the order in which `places` has sorted the items: with left 10, right 20 and
  // left 30, the left end gets 10 and 30, the right end 20.
  const side = (end: 'left' | 'right') => (
    <Places of={statusItems.value.filter((item) => item.side === end)} isSmall />
  );
  return (
    <footer class="status-bar row">
      <StatusLine />
      {side('left')}
      <span class="status-bar-gap" />
      {side('right')}
    </footer>
  );
}

/** Draws a place once it has been shown, and from then on keeps it, so that it stays as it was left. */
function Kept({ places, shown, role }: { places: readonly Place[]; shown: string; role?: 'tabpanel' }) {
  // Ids are added and not taken out, but a place that leaves the list is no longer drawn. If
  // `explorer` was shown and then `search`, both are mounted with `explorer` hidden, and `git` is
  // not drawn yet.
  const seen = useRef(new Set<string>());
  // Empty means that nothing is on show, as with a closed panel; places seen before then stay
  // mounted, all of them hidden.
  if (shown) seen.current.add(shown);
  return (
    <>
      {places
        .filter(({ id }) => seen.current.has(id))
        .map(({ id, label, view }) => (
          <div
            key={id}
            class="workbench-place"
            hidden={id !== shown}
            {...(role && { role, 'aria-label': label })}
          >
            <Part view={view} label={label} />
          </div>
        ))}
    </>
  );
}
