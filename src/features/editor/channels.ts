/** What the page may ask about the drafts of unsaved text. */
import { push, request, send } from '../../bridge/channel.ts';
import type { DraftChange, DraftSnapshot, DraftSync } from './drafts.ts';

/** The host hears of a text's saves and drafts in their order, however long they are. */
const lane = 'typed text';

/** The files that a window has open in a folder. */
export interface OpenTabs {
  readonly paths: readonly string[];
  readonly shown?: string | undefined;
  readonly beside?: string | undefined;
}

export const editorChannels = {
  monacoDraftsSync: request<DraftSync>('ide:monaco-drafts-sync', 'or empty', { lane }),
  /** Goes on with a long text; not `isKnown` when the host has none that the changes could belong to. */
  changeDraft: request<DraftChange, { isKnown: boolean }>('ide:change-draft', 'as is', { lane }),
  /**
   * The drafts of the open folder that no other open window holds, or that of one file in it. They belong to the
   * asking window from now on. What others have typed into the files that it has `open` become untitled texts.
   */
  monacoDraftsLoad: request<
    { readonly window?: string; readonly path?: string; readonly open?: readonly string[] } | undefined,
    { snapshot: DraftSnapshot; savedAt?: number }
  >('ide:monaco-drafts-load', 'as is'),
  /** Untitled texts that no open window holds; they belong to the asking window from now on. */
  takeUntitledDrafts: request<{ readonly window: string }, { drafts: DraftSnapshot }>(
    'ide:take-untitled-drafts',
    'as is',
  ),
  /** The page has left its folder: what it held there is free for others. */
  leaveDrafts: send<{ readonly window: string }>('ide:leave-drafts', 'as is'),
  /** The draft of a file, or with `below` all drafts in a folder, whichever window holds them. */
  getUnsavedTexts: request<{ readonly path: string; readonly below?: boolean }, { drafts: DraftSnapshot }>(
    'ide:get-unsaved-texts',
    'as is',
  ),
  /** Lets the other windows save what is typed there into a file: they go on from what it holds then. */
  saveElsewhere: request<{ readonly path: string }>('ide:save-elsewhere', 'as is'),
  /** To be sent whenever it changes: no page hears of a computer that goes off. */
  keepOpenTabs: send<{ readonly folderPath: string; readonly tabs: OpenTabs }>('ide:keep-open-tabs', 'as is'),
  /** What the asking window had open there before, else what windows had that have gone; it is the asking one's from now on. */
  takeOpenTabs: request<{ readonly folderPath: string }, { tabs: OpenTabs }>('ide:take-open-tabs', 'as is'),
  onSaveAsked: push<{ readonly path: string }>('ide:save-asked', 'as is'),
};
