/**
 * The editor renames in the open files alone. Where the old name still stands in others, this says in which, until one
 * types on; a click searches for it. Nothing is replaced: the same word may mean something else there.
 */
import './old-name.css';
import type * as Monaco from 'monaco-editor/editor.js';
import { render } from 'preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { onFreeEscape } from '../../../ui/escape.ts';
import { documentAt, documents } from '../../editor/page/documents.ts';
import { type CodeEditor, whenEditorsExist } from '../../editor/page/editors.ts';
import { documentOf } from '../../editor/page/models.ts';
import { askAboutScript } from '../../editor/page/scripts.ts';
import { showSection } from '../../workbench/page/layout.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';
import { linesWith } from '../matching.ts';
import { searchFor } from './search.ts';

/** The component's own part that renames: F2 and the menu both go through `run`. */
interface Renames extends Monaco.editor.IEditorContribution {
  run(): Promise<void>;
}

export function followRenames(): void {
  whenEditorsExist(({ primary, secondary }) => {
    for (const editor of [primary, secondary]) {
      const renames = editor.getContribution<Renames>('editor.contrib.renameController')!;
      const rename = renames.run.bind(renames);
      renames.run = async () => {
        const old = nameAtCursor(editor);
        const model = editor.getModel();
        const version = model?.getVersionId();
        await rename();
        if (editor.getModel() !== model) return;
        const isRenamed = model?.getVersionId() !== version && nameAtCursor(editor) !== old;
        if (old && isRenamed) await tellOf(old, editor);
      };
    }
  });
}

/** In a style sheet the word begins with the sign of its kind. */
const nameAtCursor = (editor: CodeEditor): string =>
  editor.getModel()?.getWordAtPosition(editor.getPosition()!)?.word.replace(/^[.#]/, '') ?? '';

async function tellOf(old: string, editor: CodeEditor): Promise<void> {
  const model = editor.getModel()!;
  const version = model.getVersionId();
  if (!folder.peek() || model.getLanguageId() === 'html') return;
  if (await askAboutScript('isWithinFunction', model, editor.getPosition()!)) return;
  const files = await filesWith(old, documentOf(model)?.path);
  if (files.length && editor.getModel() === model && model.getVersionId() === version)
    show(old, files, editor);
}

/** Of an open file its text counts, not what is saved of it. */
async function filesWith(name: string, except = ''): Promise<string[]> {
  const request = { folderPath: folder.peek(), query: name, isName: true, search: 0 };
  const { results = [] } = await desktopIDE.searchInFiles(request);
  const onDisk = results.map(({ filePath }) => filePath).filter((path) => !documentAt(path));
  const open = documents
    .peek()
    .filter((document) => isWithin(folder.peek(), document.path) && document.path !== except)
    .filter((document) => linesWith(document.read(), name, { isName: true, most: 1 }).length);
  return [...open.map(({ path }) => path), ...new Set(onDisk)];
}

/** So many files are named. */
const MOST_NAMED = 3;

function show(old: string, files: readonly string[], editor: CodeEditor): void {
  const element = document.createElement('div');
  element.className = 'old-name';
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
    ...[editor.onDidChangeModelContent(close), editor.onDidChangeModel(close)].map(
      (listener) => () => listener.dispose(),
    ),
  ];
  const search = () => {
    close();
    showSection('search');
    void searchFor(old);
  };
  const named = files.slice(0, MOST_NAMED).map((path) => relativePath(folder.peek(), path));
  const more = files.length - named.length;
  render(
    <button type="button" class="old-name-button" onClick={search}>
      <strong>{old}</strong> still stands in {named.join(', ')}
      {more > 0 && ` and ${more} more`}. <span>Search for it</span>
    </button>,
    element,
  );
  editor.addContentWidget(widget);
}
