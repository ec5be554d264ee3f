/** What the page may ask about the drafts of unsaved text. */
import { request, send } from '../../bridge/channel.ts';
import type { DraftSnapshot, DraftSync } from './drafts.ts';

export const editorChannels = {
  monacoDraftsSync: request<DraftSync>('ide:monaco-drafts-sync', 'or empty'),
  /**
   * The drafts of the open folder that no other open window holds, or that of one file in it. They belong to the
   * asking window from now on.
   */
  monacoDraftsLoad: request<
    { readonly window?: string; readonly path?: string } | undefined,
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
};
