/** What the page may ask about the open folder and the files in it. */
import { push, question, request, send } from '../../bridge/channel.ts';

/** One entry of a folder; a link counts as what it leads to. */
export interface FolderEntry {
  readonly name: string;
  readonly isDirectory: boolean;
  readonly fullPath: string;
}

export interface WorkspaceTreeNode extends FolderEntry {
  /** On directories only. */
  readonly children?: readonly WorkspaceTreeNode[];
  /** Only where it is one. */
  readonly isLink?: boolean;
}

export interface FileTree {
  /** Folders first, then by name as people count: file2 before file10. What links lead to is not in it. */
  readonly tree: readonly WorkspaceTreeNode[];
  /** There are more names than the list takes. */
  readonly isCut: boolean;
  /** False while the host still reads folders: ask again later. */
  readonly isComplete: boolean;
  /** No program lies here, but a person's own files. */
  readonly isPersonal: boolean;
}

export interface FilesChange {
  /** The open folder. */
  readonly root: string;
  /** Folders in which something was written, came or went. */
  readonly folders: readonly string[];
  /** Those of them that hold other names than before, or have gone themselves. */
  readonly listings: readonly string[];
  /** Commits, branches or staged files of the folder's repository have changed, or it has another repository. */
  readonly git: boolean;
}

export interface ReadFileResult {
  readonly content: string;
  /** The path with its links resolved: the stable name of an editor tab. */
  readonly resolvedPath: string;
  /** Milliseconds since the epoch; 0 when unknown. */
  readonly mtimeMs: number;
  /** Tells this content from every other. */
  readonly hash: string;
  /** On a refusal: nothing stands at the path. An unreadable file is there all the same. */
  readonly missing?: boolean;
  /** On a refusal: what stands at the path is no text, but a folder or a picture, say. */
  readonly notText?: boolean;
}

export interface SaveFileRequest {
  readonly filePath: string;
  /** Where the text was read from, links followed: it goes to no other place outside the folder. */
  readonly realPath?: string;
  readonly content?: string;
  /** The path was just picked in the save dialog, so it may lie anywhere. */
  readonly allowOutsideWorkspace?: boolean;
  /** The hash of what the page knows to be there: any other content is not replaced. Without it, all is. */
  readonly base?: string;
}

export interface SaveFileResult {
  readonly mtimeMs: number;
  readonly hash: string;
  /** On a refusal: someone else has changed the file. */
  readonly changed?: boolean;
}

export interface CreateEntryRequest {
  /** Default: the open folder. */
  readonly parentPath?: string;
  /** May name folders on the way, as in `docs/notes.md`. */
  readonly name: string;
  readonly type: 'file' | 'folder';
}

export interface FolderOpenedEvent {
  readonly folderPath: string;
  /** Somebody has opened it in another window. */
  readonly isElsewhere: boolean;
}

export const fileChannels = {
  /** `missing`, on a refusal: the folder has gone. */
  listFolder: request<string, { entries: FolderEntry[]; missing?: boolean }>('ide:list-folder', 'as is'),
  listFolderTree: request<string, FileTree>('ide:list-folder-tree', 'as is'),
  /** Whether all texts of the open folder go along with prompts, or programs alone; `isOn` changes it. */
  sendAllTexts: request<{ isOn?: boolean }, { isOn: boolean }>('ide:send-all-texts', 'or empty'),
  /** A moment after something in the open folder has changed, whoever changed it. */
  onFilesChanged: push<FilesChange>('ide:files-changed', 'as is'),
  /** Reads folders again; by default only those whose changes the system does not tell. */
  lookForChanges: send<{ everywhere?: boolean }>('ide:look-for-changes', 'or empty'),
  readFile: request<string, ReadFileResult>('ide:read-file', 'as is'),
  saveFile: request<SaveFileRequest, SaveFileResult>('ide:save-file', 'as is', { lane: 'typed text' }),
  /** When a file was last changed; 0 where there is none. */
  getFileTime: request<string, { mtimeMs: number }>('ide:get-file-time', 'as is'),
  createEntry: request<CreateEntryRequest, { fullPath: string }>('ide:create-entry', 'as is'),
  /** With a `parentPath` it moves there. */
  renameEntry: request<{ targetPath: string; newName: string; parentPath?: string }, { fullPath: string }>(
    'ide:rename-entry',
    'as is',
  ),
  /** The host remembers it, also while another folder is open. */
  copyEntry: request<{ targetPath: string }>('ide:copy-entry', 'as is'),
  /** Where the name of what was copied last is taken, it gets another one. */
  pasteEntry: request<{ parentPath: string }, { fullPath: string }>('ide:paste-entry', 'as is'),
  deleteEntry: request<{ targetPath: string }>('ide:delete-entry', 'as is'),
  /** Where a file or folder lies to which a link has led out of the open folder; else empty. */
  findOriginal: request<string, { original: string }>('ide:find-original', 'as is'),
};

export interface GoingOn {
  /** One for each thing that another folder would touch. */
  readonly sentences: readonly string[];
  /** Some of it in other windows. */
  readonly isElsewhere: boolean;
}

/** May the folder of all windows change? */
export const MAY_LEAVE = question<GoingOn, boolean>('workspace:may-leave');
/** Which of these new files would what runs or is on show in this window start at once? */
export const TAKEN_UP = question<readonly string[], readonly boolean[]>('workspace:taken-up');

export const workspaceChannels = {
  getActiveWorkspace: request<void, { workspace: string }>('ide:get-active-workspace'),
  openWorkspace: request<{ folderPath: string }>('ide:open-workspace', 'as is'),
  /** For a page that adopts the folder itself: every other window is told. */
  setWorkspace: request<{ folderPath: string }, { folderPath: string }>('ide:set-workspace', 'as is'),
  createNewProjectWorkspace: request<
    { name: string; parentPath?: string },
    { folderPath: string; folderName: string; parentPath: string }
  >('ide:create-new-project-workspace', 'or empty'),
  getRecentWorkspaces: request<void, { items: string[] }>('ide:get-recent-workspaces'),
  clearRecentWorkspaces: request('ide:clear-recent-workspaces'),
  pickWorkspace: request<void, { folderPath: string }>('ide:pick-workspace'),
  pickFolderPath: request<void, { folderPath: string }>('ide:pick-folder-path'),
  /** `anywhere`: no folder is open in this window, whatever the host has open for others. */
  pickSaveFile: request<{ defaultName?: string; anywhere?: boolean } | undefined, { filePath: string }>(
    'ide:pick-save-file',
    'as is',
  ),
  pickFile: request<void, { filePath: string }>('ide:pick-file'),
  /** Copies the open folder to a place of the user's choice and opens the copy. */
  saveWorkspaceAs: request<void, { folderPath: string }>('ide:save-workspace-as'),
  /** Copies the open folder to its own neighbourhood and opens the copy. */
  duplicateWorkspace: request<void, { folderPath: string }>('ide:duplicate-workspace'),
  /** With the folder that is open now. */
  newWindow: request('ide:new-window'),
  newEmptyWindow: request('ide:new-empty-window'),
  onFolderOpened: push<FolderOpenedEvent>('ide:folder-opened', 'as is'),
  onRecentWorkspacesUpdated: push('ide:recent-workspaces-updated'),
  /** The application was started with it. */
  onPathGiven: push<{ path: string; isFolder: boolean }>('ide:path-given', 'as is'),
};
