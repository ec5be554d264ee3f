/** What the page may ask about the folder's memories. */
import { request } from '../../bridge/channel.ts';
import type { KeptBack } from '../context/redact.ts';
import type { Memory } from './memory.ts';

interface Memories {
  /** Newest first. */
  readonly memories: readonly Memory[];
}

export interface AddedMemory {
  readonly memory: Memory;
  readonly duplicate?: boolean;
  /** The memory has a mark in the place of one: its file may be shared. */
  readonly hadSecret?: boolean;
}

/** One after the other, so that the answers come in the order of what they tell. */
const lane = { lane: 'memories' };

export const memoriesChannels = {
  /** `path` is the file's, relative to the folder. `keptBack`, on a refusal: why it is not read. */
  memoriesList: request<void, Memories & { path: string; keptBack?: KeptBack }>(
    'ide:memories-list',
    'nothing',
    lane,
  ),
  memoriesAdd: request<{ text: string; source?: string }, Memories & AddedMemory>(
    'ide:memories-add',
    'or empty',
    lane,
  ),
  memoriesDelete: request<{ id: string }, Memories>('ide:memories-delete', 'or empty', lane),
  memoriesClear: request<void, Memories>('ide:memories-clear', 'nothing', lane),
};
