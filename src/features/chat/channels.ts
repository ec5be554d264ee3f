/** What the page may ask about the chats that are kept for a folder. */
import { push, request } from '../../bridge/channel.ts';
import type { AiHistoryEntry, ChatTabsChange, ChatTabsPayload } from './kept-chats.ts';

export const chatChannels = {
  /**
   * Null where nothing was ever kept for the folder, by default the open one. Only one chat comes with its transcript:
   * the one with the id, by default the one that was on show.
   */
  readWorkspaceChatTabs: request<
    { readonly folderPath?: string; readonly id?: string },
    /** `isShared`: another window shows them, too. `since`: when the folder was made, in ms since the epoch, or 0. */
    { payload: ChatTabsPayload | null; isShared: boolean; since: number }
  >('ide:read-workspace-chat-tabs', 'or empty'),
  /** `refused` are the chats that another window has changed meanwhile. */
  writeWorkspaceChatTabs: request<
    { readonly folderPath?: string; readonly data: ChatTabsChange },
    { refused: readonly string[] }
  >('ide:write-workspace-chat-tabs', 'or empty'),
  /** The exchanges that the folder's history holds, newest first. */
  readAiHistory: request<{ readonly folderPath: string }, { entries: readonly AiHistoryEntry[] }>(
    'ide:read-ai-history',
    'as is',
  ),
  keepAiHistory: request<{ readonly folderPath: string; readonly entries: readonly AiHistoryEntry[] }>(
    'ide:keep-ai-history',
    'as is',
  ),
  /** Another window has changed it. */
  onAiHistoryChanged: push<{ readonly folderPath: string }>('ide:ai-history-changed', 'as is'),
  /** Another window has changed what is kept for the folder. */
  onChatTabsChanged: push<{ readonly folderPath: string }>('ide:chat-tabs-changed', 'as is'),
};
