/** What the page asks of the host to search through the open folder, and to replace there. */
import { push, request } from '../../bridge/channel.ts';

export interface ProjectSearchHit {
  /** Absolute. */
  readonly filePath: string;
  /** Where the words begin, 1-based. */
  readonly lineNumber: number;
  readonly column: number;
  readonly preview: string;
}

interface SearchRequest {
  /** Absolute path of the open folder. */
  readonly folderPath: string;
  readonly query: string;
}

export interface SearchResult {
  readonly results: readonly ProjectSearchHit[];
  /** How many files there are to search. */
  readonly searchedFiles: number;
  readonly left: readonly FileLeft[];
  /** There are more files than the host's list takes. */
  readonly isCut: boolean;
  /** These are the first, there may be more. */
  readonly isFull: boolean;
}

/** One line that will change. */
export interface ReplacePreviewSnippet {
  readonly lineNumber: number;
  readonly column: number;
  readonly before: string;
}

export interface ReplacePreviewFile {
  readonly filePath: string;
  /** How often the words stand in the file. */
  readonly matches: number;
  /** The first lines that hold them. */
  readonly snippets: readonly ReplacePreviewSnippet[];
}

/** A file that is not searched, or holds the words and stays as it is, with the reason for the person. */
export interface FileLeft {
  readonly path: string;
  readonly message: string;
}

export interface ReplacePreview {
  /** The first of them. */
  readonly files: readonly ReplacePreviewFile[];
  readonly totalFiles: number;
  readonly totalMatches: number;
  readonly left: readonly FileLeft[];
  readonly isCut: boolean;
}

export interface ReplaceRequest extends SearchRequest {
  readonly replaceWith: string;
  /** Files with text that nobody has saved: they stay as they are. */
  readonly unsaved?: readonly string[];
}

export interface ReplaceProgress {
  /** Under this name the host keeps the earlier texts. */
  readonly batch: string;
  readonly changedFiles: number;
  readonly changedMatches: number;
}

export interface ReplaceResult extends ReplaceProgress {
  readonly left: readonly FileLeft[];
  /** Why it ended before all files were through; empty when it did not. */
  readonly problem: string;
}

/** Of what stands in files, by path. */
export type Hashes = Readonly<Record<string, string>>;

export interface RestoreRequest {
  readonly batch: string;
  /** What was replaced in it. */
  readonly query: string;
  readonly replaceWith: string;
  readonly unsaved: readonly string[];
  /** Also these files that somebody has changed since, as long as they read as the person was told. */
  readonly evenChanged: Hashes;
}

export interface RestoreResult {
  readonly restoredFiles: number;
  /** Changed since, or with unsaved text: these stay as they are now. */
  readonly kept: readonly string[];
  /** Those of them without unsaved text. */
  readonly changed: Hashes;
  readonly refused: readonly FileLeft[];
}

export const searchChannels = {
  /**
   * `search` comes back with the hits that are told before the answer. `isName` asks which files hold a name: it leaves out
   * longer ones, and all lines but the first. `inScripts` leaves out other files than those. `evenLong` looks through long texts, too.
   */
  searchInFiles: request<
    SearchRequest & {
      readonly search: number;
      readonly isName?: boolean;
      readonly inScripts?: boolean;
      readonly evenLong?: boolean;
    },
    SearchResult
  >('ide:search-in-files', 'or empty'),
  onSearchHits: push<{ readonly search: number; readonly results: readonly ProjectSearchHit[] }>(
    'ide:search-hits',
    'as is',
  ),
  previewReplaceInFiles: request<Omit<ReplaceRequest, 'replaceWith'>, ReplacePreview>(
    'ide:preview-replace-in-files',
    'or empty',
  ),
  replaceInFiles: request<ReplaceRequest, ReplaceResult>('ide:replace-in-files', 'or empty'),
  /** Told before the first file changes, and then as it goes on. */
  onReplaceProgress: push<ReplaceProgress>('ide:replace-progress', 'as is'),
  restoreFiles: request<RestoreRequest, RestoreResult>('ide:restore-files', 'or empty'),
  /** The restore points of a folder as the page has written them last; null where it never did. */
  readRestorePoints: request<{ readonly folderPath: string }, { points: readonly unknown[] | null }>(
    'ide:read-restore-points',
    'as is',
  ),
  keepRestorePoints: request<{ readonly folderPath: string; readonly points: readonly unknown[] }>(
    'ide:keep-restore-points',
    'as is',
  ),
};
