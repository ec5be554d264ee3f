/** Searches through the open folder. What is found shows as it comes, and a newer search ends the older one. */
import { computed, effect, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { createList } from '../../../ui/list.ts';
import { isText, openStoredList, pushUniqueHistory } from '../../../ui/stored-list.ts';
import {
  documentAt,
  documentsUnder,
  type OpenDocument,
  paneOf,
  textOf,
} from '../../editor/page/documents.ts';
import { editors } from '../../editor/page/editors.ts';
import { revealLine } from '../../editor/page/go-to.ts';
import type { LineMark } from '../../editor/page/marks.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isSamePath } from '../../workspace/paths.ts';
import type { FileLeft, ProjectSearchHit } from '../channels.ts';
import { type FoundLine, linesWith, MOST_HITS } from '../matching.ts';

/** What stands in the search field. */
export const searchText = signal('');

export interface FoundFile {
  readonly path: string;
  /** How often a replacement changes it. */
  readonly matches?: number;
  readonly lines: readonly FoundLine[];
  /** No further line of the file would change. */
  readonly isWhole?: boolean;
}

export interface Results {
  readonly query: string;
  /** The lines show what this would make of them. */
  readonly replaceWith?: string;
  /** In place of the files while there are none. */
  readonly note: string;
  /** Above the files. */
  readonly summary?: string;
  readonly files: readonly FoundFile[];
  /** How many further files would change. */
  readonly unlisted?: number;
  readonly left?: readonly FileLeft[];
  /** Those left are long texts, which are searched where the person asks for it. */
  readonly canSearchLeft?: boolean;
}

/** Undefined until something was looked for. */
export const results = signal<Results | undefined>(undefined);

/** Nobody has looked for what stands in the field. */
export const isStillToFind = computed(() => {
  const query = searchText.value.trim();
  return query !== '' && query !== results.value?.query.trim();
});

export interface ResultRow extends FoundLine {
  readonly path: string;
}

/** The lines of all files, for the arrow keys. */
export const resultRows = createList<ResultRow>({
  rows: () =>
    results.value?.files.flatMap(({ path, lines }) => lines.map((line) => ({ path, ...line }))) ?? [],
  keyOf: ({ path, lineNumber }) => `${path}:${lineNumber}`,
});

export function showResults(shown: Results | undefined): void {
  results.value = shown;
  // The arrow down leads to the first one.
  resultRows.go(-1);
}

const MOST_SEARCHES = 8;
const searches = openStoredList('kuv_ide_project_search_history', isText);
/** The newest first. */
export const searchHistory = computed(() => searches.now.value.slice(0, MOST_SEARCHES));

const ask = newest((signal, query: string, search: number, evenLong: boolean) =>
  desktopIDE.searchInFiles({ folderPath: folder.peek(), query, search, evenLong }, signal),
);
/** Number of the newest search: what an older one still finds is dropped. */
let newestSearch = 0;

export const SEARCHING = 'Searching...';

/** Searches for what stands in the field; nothing there ends a search that is under way. */
export const runProjectSearchInWorkspace = (): Promise<void> => search(false);

/** Once more, in long logs and exports, too. */
export const searchEvenLong = (): Promise<void> => search(true);

async function search(evenLong: boolean): Promise<void> {
  if (!folder.peek()) return showStatus('Open a folder first');
  const query = searchText.peek().trim();
  const number = ++newestSearch;
  const own = query ? linesInOpenTexts(query) : [];
  showResults({ query, note: query ? SEARCHING : 'No results', files: own });
  if (query) showStatus(SEARCHING, 0);
  const answer = await ask(query, number, evenLong).catch(() => ({ ok: false }) as const);
  if (!answer || number !== newestSearch || !query) return;
  if (!answer.ok) {
    showStatus('Search failed');
    return showResults({ query, note: 'Search failed', files: [] });
  }
  pushUniqueHistory(searches, query, MOST_SEARCHES);
  results.value = { query, note: 'No results', files: own, left: answer.left, canSearchLeft: !evenLong };
  addHits(answer.results);
  const { length } = resultRows.rows.peek();
  const notes = [
    `Found ${length} match(es) in ${answer.searchedFiles - answer.left.length} file(s) — node_modules & vendor skipped`,
    length === MOST_HITS && 'These are the first, there may be more',
    answer.isCut && 'The folder is too large to search all of it',
  ].filter(Boolean);
  showStatus(notes.join('. '), 5000);
}

/** Of a text that nobody has saved yet, what was typed counts, not its file. */
function linesInOpenTexts(query: string): FoundFile[] {
  return unsavedDocuments().flatMap((document) => {
    const lines = linesWith(document.read(), query, { most: MOST_HITS });
    return lines.length ? [{ path: document.path, lines }] : [];
  });
}

export const unsavedDocuments = (): OpenDocument[] =>
  documentsUnder(folder.peek()).filter((document) => document.isDirty);

function addHits(hits: readonly ProjectSearchHit[]): void {
  const unsaved = new Set(unsavedDocuments().map(({ path }) => path));
  const files = [...results.peek()!.files];
  let room = MOST_HITS - resultRows.rows.peek().length;
  for (const { filePath: path, preview: text, ...place } of hits) {
    if (unsaved.has(path) || room-- <= 0) continue;
    const last = files.at(-1);
    const line = { ...place, text };
    if (last?.path === path) files[files.length - 1] = { path, lines: [...last.lines, line] };
    else files.push({ path, lines: [line] });
  }
  results.value = { ...results.peek()!, files };
}

export function searchFor(query: string): Promise<void> {
  searchText.value = query;
  return runProjectSearchInWorkspace();
}

/** Ends the search, and forgets this one and those before. */
export function clearProjectSearchState(): void {
  searches.change(() => []);
  void searchFor('');
  showStatus('Searches cleared');
}

/** So many more lines of a file show at once: a table may have a million, and each is drawn. */
const MORE = 1_000;

/** A preview begins with a few lines of each file; this shows the next ones of one. */
export async function showMoreLines(path: string): Promise<void> {
  const before = results.peek();
  const text = await textOf(path);
  if (!before || results.peek() !== before || text === undefined) return;
  const most = MORE + before.files.find((file) => file.path === path)!.lines.length;
  const lines = linesWith(text, before.query, { isExact: true, most });
  const isWhole = lines.length < most;
  const files = before.files.map((file) => (file.path === path ? { ...file, lines, isWhole } : file));
  results.value = { ...before, files };
}

// ---- what was found, in the editor

/** The line that was opened from here last; an edit of its file takes the mark away. */
const shown = signal<{ readonly path: string; readonly line: number; readonly edits: number } | undefined>(
  undefined,
);

export async function openResult({ path, lineNumber, column, text: lineText }: ResultRow): Promise<void> {
  shown.value = undefined;
  await revealLine(path, lineNumber, column, { text: results.peek()!.query, lineText });
  const document = documentAt(path);
  const line = editors.peek()?.[paneOf(document) ?? 'primary'].getPosition()?.lineNumber;
  if (document && line) shown.value = { path, line, edits: document.edits.peek() };
}

export function marksIn(document: OpenDocument): readonly LineMark[] {
  if (!shown.value || !isSamePath(shown.value.path, document.path)) return [];
  const { line, edits } = shown.value;
  return document.edits.value === edits ? [{ line, behind: 'search-line-shown' }] : [];
}

export function followSearch(): void {
  desktopIDE.onSearchHits(({ search, results: hits }) => {
    if (search === newestSearch) addHits(hits);
  });
  effect(() => {
    folder.value;
    newestSearch++;
    shown.value = undefined;
    showResults(undefined);
  });
}
