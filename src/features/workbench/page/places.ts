/**
 * The places of the workbench that features fill. A feature adds its section, tab or item when the page
 * starts; the frame draws what is there, in order, and nothing for a feature that is not.
 */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import type { LucideIcon } from 'lucide-preact';
import type { ComponentType } from 'preact';
import type { PanelId } from '../../preferences/panels.ts';
import type { Extent } from './extent.ts';

export interface Place {
  readonly id: string;
  readonly label: string;
  /** Lower stands first. */
  readonly order: number;
  readonly view: ComponentType;
}

/**
 * A section of the sidebar, with its button in the activity bar. Order: explorer 10, search 20, git 30, run 40,
 * debug 50, tasks 60, release 70.
 */
export interface SidebarSection extends Place {
  readonly icon: LucideIcon;
  /** A command that its button runs after showing it. */
  readonly command?: string;
  /** A number on the button; 0 shows none. */
  readonly badge?: ReadonlySignal<number>;
  /** Small controls beside the section's title. */
  readonly actions?: ComponentType;
}

/** A tab of the bottom panel. */
export interface PanelTab extends Place {
  /** A number beside the label; 0 shows none. */
  readonly badge?: ReadonlySignal<number>;
  /** What it has to say at the right end of the tab row, whichever tab shows; empty says nothing. */
  readonly state?: ReadonlySignal<string>;
  /** Controls at the right end of the tab row while the tab shows. */
  readonly actions?: ComponentType;
  /** Where more happens than that it shows, once the person has chosen it. */
  readonly onChoose?: () => void;
}

/** A card in the settings dialog, under one of its panels; `Card` and `Row` of `features/settings` draw it. */
export interface SettingsPane extends Place {
  readonly panel: PanelId;
}

/** An item at the left or right end of the status bar. */
export interface StatusItem extends Place {
  readonly side: 'left' | 'right';
}

export function places<P extends Place>() {
  const all = signal<readonly P[]>([]);
  const add = (place: P) => {
    const others = all.peek().filter(({ id }) => id !== place.id);
    all.value = [...others, place].sort((a, b) => a.order - b.order);
  };
  return [all, add] as const;
}

export const [sidebarSections, addSidebarSection] = places<SidebarSection>();
export const [panelTabs, addPanelTab] = places<PanelTab>();
/** There is room for one: the first tab that has something to say. */
export const panelState = computed(
  () => panelTabs.value.find(({ state }) => state?.value)?.state?.value ?? '',
);
export const [settingsPanes, addSettingsPane] = places<SettingsPane>();
export const [statusItems, addStatusItem] = places<StatusItem>();
/** At the right end of the title bar: the account, for example. */
export const [titleItems, addTitleItem] = places<Place>();
/** Parts of the window that stand over or beside the workbench: dialogs of their own, overlays. */
export const [overlays, addOverlay] = places<Place>();

/** What stands above the prompt in the composer, for example the prompts that wait. */
export const [composerItems, addComposerItem] = places<Place>();

/** What stands in the line below the terminals; the last one that draws something lies over the others. */
export const [terminalItems, addTerminalItem] = places<Place>();

/** Buttons at the right end of the editor's tabs: what can be done with the file on show. */
export const [editorActions, addEditorAction] = places<Place>();

/** A line on the welcome screen about what waits for a folder; its view draws nothing while nothing does. */
export const [welcomeNotes, addWelcomeNote] = places<Place>();

/** It shows while the feature that it belongs to says so. */
export interface OpenPlace extends Place {
  readonly isOpen: ReadonlySignal<boolean>;
}

/** Where there is room for one: the first that wants to show. */
export const openOne = <P extends OpenPlace>(all: readonly P[]): P | undefined =>
  all.find(({ isOpen }) => isOpen.value);

/** A panel to the right of the editors; several may be open. */
export interface SidePanel extends OpenPlace {
  readonly width: Extent;
}
export const [sidePanels, addSidePanel] = places<SidePanel>();

/** What stands in the primary editor's place, below the tabs: a preview of the document on show, for example. */
export interface DocumentView extends OpenPlace {
  /** Gives the editor its place back: something in the text is to be seen. */
  readonly showText: () => void;
  /** Path of the file that it is about, where that need not be the one in front. */
  readonly file?: ReadonlySignal<string>;
}
export const [documentViews, addDocumentView] = places<DocumentView>();

/** Brings one to the front that the person has asked for: what stands over it makes room. */
export function uncoverDocumentView(id: string): void {
  for (const view of documentViews.peek()) {
    if (view.id === id) return;
    if (view.isOpen.peek()) view.showText();
  }
}

/** A page that takes the window while no folder is open, in the welcome screen's place. */
export interface FullPage extends OpenPlace {
  /** The title bar makes room for it. */
  readonly hasOwnHeader?: boolean;
}
export const [fullPages, addFullPage] = places<FullPage>();
