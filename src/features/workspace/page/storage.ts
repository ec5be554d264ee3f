/**
 * Small records that the page keeps for each folder, as JSON in the browser's storage. Storage that is full
 * or switched off holds nothing, and a failed write changes nothing: the record in memory stays in force.
 */
import { readStored, writeStored } from '../../../ui/storage.ts';
import { openShared, type Shared } from '../../../ui/stored-list.ts';
import { folder } from './folder.ts';

/** The part of a storage key that stands for a folder. */
export type WorkspaceStorageKey = string;

/** The readable part alone is the same for "clients/maier" and "clients_maier", and for all that lies deep enough in one folder. */
export const workspaceStorageKey = (path: string = folder.peek()): WorkspaceStorageKey =>
  path ? `${earlierKey(path)}_${fnv1a(path)}` : earlierKey(path);

/** The key under which earlier versions kept what belongs to a folder. */
const earlierKey = (path: string): WorkspaceStorageKey =>
  (path || 'global').replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 180);

/** 32-bit FNV-1a of the text's UTF-8 bytes, as 8 hex digits. */
function fnv1a(text: string): string {
  let hash = 0x811c9dc5;
  for (const byte of new TextEncoder().encode(text)) hash = Math.imul(hash ^ byte, 0x01000193);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

/** What a feature keeps for a folder, by default the open one; `prefix` names the feature's record. */
export const readForFolder = (prefix: string, path = folder.peek()): unknown =>
  readStored(prefix + workspaceStorageKey(path)) ?? readStored(prefix + earlierKey(path));

export const writeForFolder = (prefix: string, value: unknown, path?: string): void =>
  writeStored(prefix + workspaceStorageKey(path), value);

/** What several windows may keep for the open folder at once. */
export const openForFolder = <T>(prefix: string, read: (stored: unknown) => T): Shared<T> =>
  openShared(
    () => prefix + workspaceStorageKey(folder.value),
    () => read(readForFolder(prefix, folder.value)),
  );
