/**
 * The window's frame: title bar, activity bar and sidebar, editor over bottom panel, AI column, status bar.
 * Without an open folder one page takes the place of all that lies between title and status bar.
 */
import './workbench.css';
import { PanelBottom, PanelLeft, PanelRight, Search, Settings, Sparkles, X } from 'lucide-preact';
import { useRef } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { StatusLine } from '../../status/page/status-line.tsx';
import { folder } from '../../workspace/page/folder.ts';
import {
  ASSISTANT_PANEL_MIN_PX,
  getAssistantPanelMaxPx,
  getPrimarySidebarMaxPx,
  getTerminalPanelMaxHeightPx,
  PRIMARY_SIDEBAR_MIN_PX,
  TERMINAL_PANEL_MIN_HEIGHT,
} from '../sizes.ts';
import { BrandLogo } from './brand.tsx';
import { chordText, findCommand, runCommand } from './commands.ts';
import { EmptyState } from './empty-state.tsx';
import {
  assistantCovers,
  assistantFloats,
  assistantOpen,
  assistantWidth,
  showSection,
  sidebarSection,
  sidebarShown,
  sidebarWidth,
  toggleAssistantPanel,
  togglePrimarySidebar,
  windowSize,
} from './layout.ts';
import { MenuBar } from './menu-bar.tsx';
import {
  bottomPanel,
  hidePanel,
  keepPanelHeight,
  panelHeight,
  panelOnWelcome,
  panelRatio,
  resizePanel,
  showPanel,
  togglePanelMaximized,
} from './panel.ts';
import { Part } from './part.tsx';
import {
  assistantColumn,
  editorArea,
  fullPage,
  type Place,
  panelTabs,
  sidebarSections,
  statusItems,
  titleItems,
  welcomeScreen,
} from './places.ts';
import { ResizeHandle } from './resize-handle.tsx';

export function Workbench() {
  const hasFolder = folder.value.trim() !== '';
  const Page = fullPage.value ?? welcomeScreen.value;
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
        '--primary-sidebar-width': `${sidebarWidth.width.value}px`,
        '--assistant-panel-width': `${assistantWidth.width.value}px`,
        '--terminal-panel-height': `${panelHeight.value}px`,
      }}
    >
      <TitleBar hasFolder={hasFolder} />
      {hasFolder ? (
        <div class="columns">
          <Sidebar />
          <div class="middle">
            <main class="editor-area">
              <Part view={editorArea.value ?? EmptyState} label="The editor" />
            </main>
            <BottomPanel />
          </div>
          <AssistantColumn />
        </div>
      ) : (
        <main class="full-page">
          {Page && <Part key={fullPage.value ? 'full' : 'welcome'} view={Page} label="This page" />}
        </main>
      )}
      {!hasFolder && panelOnWelcome.value && <BottomPanel />}
      <StatusBar />
    </div>
  );
}

function TitleBar({ hasFolder }: { hasFolder: boolean }) {
  const isWelcome = !hasFolder && !fullPage.value;
  const name = folder.value.split(/[\\/]/).findLast(Boolean) ?? '';
  return (
    <header class="title-bar">
      <div class="title-start">
        <BrandLogo size={19} />
        <MenuBar isWelcome={isWelcome} />
      </div>
      {hasFolder && !findCommand('quick-open') && <span class="folder-name">{name}</span>}
      {hasFolder && findCommand('quick-open') && (
        <button type="button" class="command-centre" onClick={() => runCommand('quick-open')}>
          <Search size={13} aria-hidden="true" />
          <span>{name}</span>
          <kbd>{chordText('quick-open')}</kbd>
        </button>
      )}
      <div class="title-end">
        {hasFolder && <LayoutButtons />}
        {titleItems.value.map(({ id, label, view }) => (
          <Part key={id} view={view} label={label} />
        ))}
      </div>
    </header>
  );
}

function LayoutButtons() {
  return (
    <div class="layout-buttons" role="group" aria-label="Layout">
      <IconButton
        icon={PanelLeft}
        label="Toggle Primary Side Bar"
        chord={chordText('toggle-primary-sidebar')}
        aria-pressed={sidebarShown.value}
        onClick={togglePrimarySidebar}
      />
      {panelTabs.value.length > 0 && (
        <IconButton
          icon={PanelBottom}
          label="Toggle Terminal Panel"
          chord={chordText('toggle-terminal')}
          aria-pressed={bottomPanel.value !== ''}
          onClick={() =>
            findCommand('toggle-terminal')
              ? runCommand('toggle-terminal')
              : bottomPanel.peek()
                ? hidePanel()
                : showPanel()
          }
        />
      )}
      <IconButton
        icon={PanelRight}
        label="Toggle AI panel"
        aria-pressed={assistantOpen.value}
        onClick={toggleAssistantPanel}
      />
    </div>
  );
}

function Sidebar() {
  const sections = sidebarSections.value;
  const chosen = sections.find(({ id }) => id === sidebarSection.value) ?? sections[0];
  const window = windowSize.value.width;
  return (
    <div class="sidebar" hidden={!sidebarShown.value}>
      <nav class="activity-bar" aria-label="Sections">
        {sections.map(({ id, label, icon: Icon, badge }) => (
          <button
            key={id}
            type="button"
            class="activity"
            aria-pressed={id === chosen?.id}
            aria-label={badge?.value ? `${label}, ${badge.value}` : label}
            data-tip={label}
            data-tip-place="beside"
            onClick={() => showSection(id)}
          >
            <Icon size={19} strokeWidth={1.6} aria-hidden="true" />
            {badge && badge.value > 0 && <span class="badge">{badge.value > 99 ? '99+' : badge.value}</span>}
          </button>
        ))}
        <button
          type="button"
          class="activity activity-ai"
          aria-pressed={assistantOpen.value}
          aria-label="AI"
          data-tip="AI panel"
          data-tip-place="beside"
          onClick={toggleAssistantPanel}
        >
          <Sparkles size={19} strokeWidth={1.6} aria-hidden="true" />
        </button>
        {findCommand('open-settings') && (
          <button
            type="button"
            class="activity"
            id="settingsBtn"
            aria-label="Settings"
            data-tip="Settings"
            data-tip-place="beside"
            onClick={() => runCommand('open-settings')}
          >
            <Settings size={19} strokeWidth={1.6} aria-hidden="true" />
          </button>
        )}
      </nav>
      <section class="section" aria-label={chosen?.label}>
        <header class="section-title">
          <h2>{chosen?.label}</h2>
          {chosen?.actions && <chosen.actions />}
        </header>
        <Kept places={sections} shown={chosen?.id ?? ''} />
      </section>
      <ResizeHandle
        kind="column"
        grows={1}
        label="Width of the side bar"
        value={sidebarWidth.width.value}
        min={PRIMARY_SIDEBAR_MIN_PX}
        max={getPrimarySidebarMaxPx(window)}
        onResize={sidebarWidth.resize}
        onDone={sidebarWidth.keep}
      />
    </div>
  );
}

function BottomPanel() {
  const tabs = panelTabs.value;
  const shown = bottomPanel.value;
  const Actions = tabs.find(({ id }) => id === shown)?.actions;
  return (
    <section class="bottom-panel" id="terminalPanel" aria-label="Panel" hidden={!shown}>
      <ResizeHandle
        kind="row"
        grows={-1}
        label="Height of the panel"
        value={panelHeight.value}
        min={TERMINAL_PANEL_MIN_HEIGHT}
        max={getTerminalPanelMaxHeightPx(windowSize.value.height, panelRatio.value)}
        onResize={resizePanel}
        onDone={keepPanelHeight}
        onDoubleClick={togglePanelMaximized}
      />
      <header class="panel-bar">
        <div class="panel-tabs" role="tablist" aria-label="Panel">
          {tabs.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              role="tab"
              class="panel-tab"
              data-term-tab={id}
              aria-selected={id === shown}
              onClick={() => showPanel(id)}
            >
              {label}
            </button>
          ))}
        </div>
        <div class="panel-actions">{Actions && <Actions />}</div>
        <IconButton id="terminalCloseBtn" icon={X} label="Close terminal panel" onClick={hidePanel} />
      </header>
      <Kept places={tabs} shown={shown} role="tabpanel" />
    </section>
  );
}

function AssistantColumn() {
  const Column = assistantColumn.value;
  const window = windowSize.value.width;
  const sidebar = sidebarShown.value ? sidebarWidth.width.value : 0;
  return (
    <aside class="assistant" aria-label="AI" hidden={!assistantOpen.value}>
      <ResizeHandle
        kind="column"
        grows={-1}
        label="Width of the AI panel"
        value={assistantWidth.width.value}
        min={ASSISTANT_PANEL_MIN_PX}
        max={getAssistantPanelMaxPx(window, sidebar)}
        onResize={assistantWidth.resize}
        onDone={assistantWidth.keep}
      />
      {Column && <Part view={Column} label="The AI panel" />}
    </aside>
  );
}

function StatusBar() {
  const side = (end: 'left' | 'right') =>
    statusItems.value
      .filter((item) => item.side === end)
      .map(({ id, label, view }) => <Part key={id} view={view} label={label} />);
  return (
    <footer class="status-bar">
      <StatusLine />
      {side('left')}
      <span class="gap" />
      {side('right')}
    </footer>
  );
}

/** Draws a place once it has been shown, and from then on keeps it, so that it stays as it was left. */
function Kept({ places, shown, role }: { places: readonly Place[]; shown: string; role?: 'tabpanel' }) {
  const seen = useRef(new Set<string>());
  if (shown) seen.current.add(shown);
  return (
    <>
      {places
        .filter(({ id }) => seen.current.has(id))
        .map(({ id, label, view }) => (
          <div key={id} class="place" hidden={id !== shown} {...(role && { role, 'aria-label': label })}>
            <Part view={view} label={label} />
          </div>
        ))}
    </>
  );
}
