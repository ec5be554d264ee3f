/** What the page may ask about the drafts of unsaved text. */
import { request } from '../../bridge/channel.ts';
import type { DraftSnapshot, DraftSync } from './drafts.ts';

export const editorChannels = {
  monacoDraftsSync: request<DraftSync>('ide:monaco-drafts-sync', 'or empty'),
  /** Untitled texts of windows that ended without closing; they belong to the asking window from now on. */
  takeUntitledDrafts: request<void, { drafts: DraftSync }>('ide:take-untitled-drafts'),
  monacoDraftsLoad: request<void, { snapshot: DraftSnapshot; savedAt?: number }>('ide:monaco-drafts-load'),
};
