/**
 * The editor renames in the open files alone, and the explorer a file without those that load it. Where the old name still
 * stands in others, this says in which, until one goes on; a click searches for it, and F6 leads there. Nothing is replaced:
 * the same word may mean something else there.
 */
import './old-name.css';
import type * as Monaco from 'monaco-editor/editor.js';
import { render } from 'preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { onFreeEscape } from '../../../ui/escape.ts';
import { placeElement } from '../../../ui/place.ts';
import { FIELD, whenNobodyTypes } from '../../../ui/typing.ts';
import { documentAt, documents } from '../../editor/page/documents.ts';
import { onRewritten } from '../../editor/page/events.ts';
import { documentOf } from '../../editor/page/models.ts';
import { onNameChanged } from '../../editor-component/page/renaming.ts';
import { askAboutScript } from '../../editor-component/page/scripts.ts';
import type { FolderEntry } from '../../workspace/channels.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { basename, isWithin, relativePath } from '../../workspace/paths.ts';
import { linesWith, MOST_HITS } from '../matching.ts';
import { addressesOf, namesOldPath, withoutEnding, wordsFor } from '../old-path.ts';
import { goToSearch } from './search-section.tsx';

type CodeEditor = Monaco.editor.ICodeEditor;

export const followRenames = (): void =>
  // In a style sheet a name begins with the sign of its kind.
  void onNameChanged((old, editor) => void tellOf(old.replace(/^[.#]/, ''), editor));

/** Of a file, as scripts load it. */
const PATH = /(["'`])\.{1,2}\/[^"'`]*\1/g;

async function tellOf(old: string, editor: CodeEditor): Promise<void> {
  const model = editor.getModel()!;
  const version = model.getAlternativeVersionId();
  if (!folder.peek() || model.getLanguageId() === 'html') return;
  if (await askAboutScript('isWithinFunction', model, editor.getPosition()!)) return;
  // The path of a file that is called like what stands in it is as right as before.
  const isMeant = (_path: string, line: string) =>
    linesWith(line.replace(PATH, ''), old, { isName: true, most: 1 }).length > 0;
  const named = await filesWith(old, documentOf(model)?.path, { isMeant });
  // Who types on at once sees it as soon as they pause. Undo leads back to earlier numbers.
  whenNobodyTypes(() => {
    const isRenamed = editor.getModel() === model && model.getAlternativeVersionId() >= version;
    if (named.files.length && isRenamed) show(old, named, editor);
  });
}

interface Named {
  readonly files: readonly string[];
  /** Else there may be more. */
  readonly isAll: boolean;
}

/** Of an open file its text counts, not what is saved of it. */
async function filesWith(
  query: string,
  except: string | undefined,
  { isName = true, isMeant }: { isName?: boolean; isMeant: (path: string, line: string) => boolean },
): Promise<Named> {
  const request = { folderPath: folder.peek(), query, isName, search: 0 };
  const { results = [], isFull = false } = await desktopIDE.searchInFiles(request);
  const onDisk = results
    .filter(({ filePath, preview }) => !documentAt(filePath) && isMeant(filePath, preview))
    .map(({ filePath }) => filePath);
  const open = documents
    .peek()
    .filter((document) => isWithin(folder.peek(), document.path) && document.path !== except)
    .filter((document) =>
      linesWith(document.read(), query, { isName, most: MOST_HITS }).some(({ text }) =>
        isMeant(document.path, text),
      ),
    );
  return { files: [...open.map(({ path }) => path), ...new Set(onDisk)], isAll: !isFull };
}

/** The person has renamed or moved a file or folder; `rowOf` finds its row in the tree. */
export async function tellOfMoved(
  from: string,
  { fullPath, isDirectory }: FolderEntry,
  rowOf: () => Element | null,
): Promise<void> {
  await refreshTree();
  const inFolder = (path: string) => relativePath(folder.peek(), path);
  const stem = withoutEnding(basename(from));
  // The host may tell of the move later. A line with the old name leads to no file without it.
  const others = workspaceFiles
    .peek()
    .filter(({ fullPath: path }) => path.includes(stem) && !isWithin(from, path));
  // What leads to its new place is right again.
  const addresses = addressesOf([fullPath, ...others.map((file) => file.fullPath)].map(inFolder));
  const found = new Map<string, Named>();
  for (const word of wordsFor(basename(from), isDirectory)) {
    const isMeant = (path: string, line: string) =>
      path !== fullPath && namesOldPath(line, word, inFolder(path), addresses);
    const named = await filesWith(word, fullPath, { isName: false, isMeant });
    if (named.files.length || !named.isAll) found.set(word, named);
  }
  if (!found.size) return;
  const [word = ''] = found.size === 1 ? found.keys() : [stem];
  const all = [...found.values()];
  const files = [...new Set(all.flatMap((one) => one.files))];
  const named = { files, isAll: all.every((one) => one.isAll) };
  whenNobodyTypes(() => showBeside(rowOf(), word, named));
}

function showBeside(row: Element | null, old: string, named: Named): void {
  // Who is at the next question already has gone on.
  if (!row || document.querySelector(':modal')) return;
  const hasGoneOn = new AbortController();
  const element = document.createElement('div');
  element.className = 'old-name';
  element.role = 'alert';
  element.popover = 'manual';
  document.body.append(element);
  hasGoneOn.signal.addEventListener('abort', () => {
    render(null, element);
    element.remove();
  });
  const goOn = (event: Event) => {
    const key = event instanceof KeyboardEvent ? event.key : '';
    const target = event.target as Element;
    if (key !== 'Escape' && element.contains(target)) return;
    // It stands at the end of the page: no other key leads there. In a text it indents.
    if (key !== 'Tab' || target.matches(FIELD)) return hasGoneOn.abort();
    event.preventDefault();
    element.querySelector('button')!.focus();
  };
  for (const type of ['keydown', 'pointerdown'])
    addEventListener(type, goOn, { capture: true, signal: hasGoneOn.signal });
  render(<Notice old={old} {...named} onSearch={() => hasGoneOn.abort()} />, element);
  element.showPopover();
  placeElement(element, row.getBoundingClientRect(), 'beside', 4);
}

/** So many files are named. */
const MOST_NAMED = 3;

function show(old: string, named: Named, editor: CodeEditor): void {
  const element = document.createElement('div');
  element.className = 'old-name';
  element.role = 'alert';
  const position = editor.getPosition();
  const widget: Monaco.editor.IContentWidget = {
    getId: () => 'old-name',
    getDomNode: () => element,
    // Above the line, else below.
    getPosition: () => ({ position, preference: [1, 2] }),
  };
  const close = () => {
    for (const end of ends.splice(0)) end();
  };
  const ends = [
    () => editor.removeContentWidget(widget),
    () => render(null, element),
    onFreeEscape(() => element.checkVisibility() && close()),
    // A replacement may have taken the name out of the other files.
    onRewritten(close),
    ...[editor.onDidChangeModelContent(close), editor.onDidChangeModel(close)].map(
      (listener) => () => listener.dispose(),
    ),
  ];
  render(<Notice old={old} {...named} onSearch={close} />, element);
  editor.addContentWidget(widget);
}

interface NoticeProps extends Named {
  readonly old: string;
  readonly onSearch: () => void;
}

function Notice({ old, files, isAll, onSearch }: NoticeProps) {
  const named = files.slice(0, MOST_NAMED).map((path) => relativePath(folder.peek(), path));
  const more = files.length - named.length;
  const others = isAll ? (more > 0 ? ` and ${more} more` : '') : ' and others';
  const places = named.length
    ? `still stands in ${named.join(', ')}${others}`
    : 'may still stand in other files';
  const search = () => {
    onSearch();
    goToSearch(old);
  };
  return (
    <button type="button" class="old-name-button" onClick={search}>
      <strong>{old}</strong> {places}. <span>Search for it</span>
    </button>
  );
}
