/** What the page may ask about the chats that are kept for a folder. */
import { push, request } from '../../bridge/channel.ts';
import type { ChatTabsChange, ChatTabsPayload } from './kept-chats.ts';

export interface KeptHistory {
  /** In ms since the epoch. */
  readonly savedAt: number;
  readonly entries: readonly unknown[];
}

export const chatChannels = {
  /**
   * Null where nothing was ever kept for the folder, by default the open one. Only one chat comes with its transcript:
   * the one with the id, by default the one that was on show.
   */
  readWorkspaceChatTabs: request<
    { readonly folderPath?: string; readonly id?: string },
    /**
     * `isShared`: another window shows them, too. `atWork`: ids of those in which the agent works there. `since`: when the folder was
     * made, in ms since the epoch, or 0.
     */
    { payload: ChatTabsPayload | null; isShared: boolean; atWork: readonly string[]; since: number }
  >('ide:read-workspace-chat-tabs', 'or empty'),
  /** `refused` are the chats that another window has changed meanwhile. */
  writeWorkspaceChatTabs: request<
    {
      readonly folderPath?: string;
      readonly data: ChatTabsChange | ChatTabsPayload;
      /** Ids of the chats in which the agent works in this window. */
      readonly atWork?: readonly string[];
    },
    { refused: readonly string[] }
  >('ide:write-workspace-chat-tabs', 'or empty'),
  /** The history as it was last kept for a folder; null where none was. */
  readAiHistory: request<{ readonly folderPath: string }, { kept: KeptHistory | null }>(
    'ide:read-ai-history',
    'as is',
  ),
  keepAiHistory: request<{ readonly folderPath: string; readonly kept: KeptHistory }>(
    'ide:keep-ai-history',
    'as is',
  ),
  /** Another window has changed what is kept for the folder. */
  onChatTabsChanged: push<{ readonly folderPath: string }>('ide:chat-tabs-changed', 'as is'),
};
