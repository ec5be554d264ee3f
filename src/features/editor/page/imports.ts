/**
 * The language service knows the open scripts alone. It is given the texts of the files that they import, so that "Go to
 * Definition", hovers and completions reach those, too, and for "Go to References" those that hold the name. None of them
 * opens by itself.
 */
import { computed, effect, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { partOf } from '../../editor-component/page/parts.ts';
import { sayMeanwhile } from '../../editor-component/page/say.ts';
import {
  askAboutScript,
  checkScripts,
  type Place,
  scriptWorkerOf,
} from '../../editor-component/page/scripts.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { dirname, relativePath } from '../../workspace/paths.ts';
import { documentAt, documents, shownDocuments, textOf } from './documents.ts';
import { editors, whenEditorsExist } from './editors.ts';
import { documentOf, hasModel, modelOf } from './models.ts';

type Model = Monaco.editor.ITextModel;

const AFTER_MS = 400;
/** Nobody writes longer ones, and a bundle would keep the service busy. */
const LONG_TEXT = 400_000;
const MOST_PACKAGES = 300;

/** Folders in which files have changed since the service of a language has heard of them. */
const changed: Readonly<Record<string, Set<string>>> = { javascript: new Set(), typescript: new Set() };
const changes = signal(0);

export function installImports(): void {
  desktopIDE.onFilesChanged(({ folders }) => {
    for (const each of Object.values(changed)) for (const folder of folders) each.add(folder);
    changes.value++;
  });
  whenEditorsExist(({ monaco, primary }) => {
    const { textModelResolverService: texts } = partOf(primary, 'gotodefinitionatposition')!;
    /** By the name that the file has now. */
    const placeOf = ({ address, range }: Place) => {
      const uri = monaco.Uri.parse(address);
      const document = documentOf(monaco.editor.getModel(uri));
      return { uri: document && !document.isUntitled ? monaco.Uri.file(document.path) : uri, range };
    };
    const find = texts.createModelReference.bind(texts);
    texts.createModelReference = async (address) =>
      monaco.editor.getModel(address)
        ? find(address)
        : texts.createSyntheticDocument((await textOf(address.fsPath)) ?? '');
    // What one types into such a copy would go nowhere.
    monaco.editor.onDidCreateEditor((editor) => {
      editor.onDidChangeModel(({ newModelUrl }) => {
        if (!editor.getContainerDomNode().closest('.reference-zone-widget')) return;
        const readOnly = newModelUrl?.path.startsWith('/synthetic/') ?? false;
        editor.updateOptions({ readOnly, readOnlyMessage: { value: 'Open the file to edit it' } });
      });
    });
    /** Undefined where the pointer only rests on a name. */
    const askedIn = (model: Model, position: Monaco.Position) =>
      monaco.editor
        .getEditors()
        .find((editor) => editor.getModel() === model && editor.getPosition()?.equals(position));
    monaco.languages.registerDefinitionProvider(Object.keys(changed), {
      provideDefinition(model, position) {
        let found: readonly Place[] = [];
        const isFound = async () => {
          found = (await askAboutScript('definitions', model, position)) ?? [];
          return found.length > 0 && !found.some(({ isImport }) => isImport);
        };
        // Of a folder that comes with all that is in it nothing else tells.
        const reading = readImports(model, { isAnew: true, isEnough: isFound });
        return sayMeanwhile(askedIn(model, position), 'Looking for the definition…', reading).then(() =>
          found.length ? found.map(placeOf) : fileNamedAt(monaco, model, position),
        );
      },
    });
    monaco.languages.registerReferenceProvider(Object.keys(changed), {
      provideReferences(model, position) {
        const uses = lookForUses(model, position).then(() => askAboutScript('references', model, position));
        return sayMeanwhile(askedIn(model, position), 'Looking for references…', uses).then((found) =>
          found?.map(placeOf),
        );
      },
    });
    effect(() => {
      void changes.value;
      void documents.value;
      const shown = shownDocuments.value;
      for (const { edits } of shown) void edits.value;
      const read = () => {
        for (const document of shown) void readImports(modelOf(monaco, document));
      };
      const timer = setTimeout(read, AFTER_MS);
      return () => clearTimeout(timer);
    });
  });
}

/** Gives the service all files that hold the name: most of those that use it are not open. */
async function lookForUses(model: Model, position: Monaco.IPosition): Promise<void> {
  const query = model.getWordAtPosition(position)?.word;
  const worker = await scriptWorkerOf(model);
  if (!query || !worker || (await askAboutScript('isWithinFunction', model, position))) return;
  const request = { folderPath: folder.peek(), query, isName: true, inScripts: true, search: 0 };
  const { results = [], isFull } = await desktopIDE.searchInFiles(request);
  const { Uri } = editors.peek()!.monaco;
  await worker.lookThrough(results.map(({ filePath }) => Uri.file(filePath).toString()));
  await readImports(model);
  if (isFull) showStatus(`"${query}" stands in so many files that only the first were looked through`, 8_000);
}

const filesByName = computed(
  () => new Map(workspaceFiles.value.map(({ fullPath }) => [relativePath(folder.value, fullPath), fullPath])),
);

/** The service knows scripts alone, but they load style sheets and pictures, too. */
function fileNamedAt({ Uri }: typeof Monaco, model: Model, { lineNumber, column }: Monaco.IPosition) {
  const paths = model.getLineContent(lineNumber).matchAll(/(?<=(["'`]))\.{1,2}\/[^"'`]+(?=\1)/g);
  const here = [...paths].find(({ 0: path, index }) => index < column && column <= index + path.length + 1);
  const address = here && Uri.joinPath(model.uri, '..', here[0]);
  const file = address && filesByName.peek().get(relativePath(folder.peek(), address.fsPath));
  const range = { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn: 1 };
  return file ? [{ uri: Uri.file(file), range }] : [];
}

/** One alone has no others to import it. */
const packageFiles = computed(() => {
  const all = workspaceFiles.value.filter(({ name }) => name === 'package.json');
  return all.length > 1 ? all.slice(0, MOST_PACKAGES).map(({ fullPath }) => fullPath) : [];
});

/** Each round finds what the files of the one before import, until that is enough. */
async function readImports(
  model: Model,
  { isAnew = false, isEnough = async () => false } = {},
): Promise<void> {
  const worker = await scriptWorkerOf(model);
  const { monaco } = editors.peek()!;
  const pathOf = (address: string) => monaco.Uri.parse(address).fsPath;
  for (let round = 0; worker && !model.isDisposed() && !(await isEnough()); round++) {
    const packages = packageFiles.peek().map((path) => monaco.Uri.file(path).toString());
    const { unknown, known } = await worker.imports({ isAnew: isAnew && round === 0, packages });
    const old = changed[model.getLanguageId()]!;
    const isOld = (address: string) => old.size > 0 && old.has(dirname(pathOf(address)));
    // One whose tab nobody has come to yet is as open as the others.
    const open = [...unknown, ...known].flatMap((address) => documentAt(pathOf(address)) ?? []);
    const unseen = open.filter((document) => !hasModel(document));
    for (const document of unseen) modelOf(monaco, document);
    if (unseen.length) void checkScripts();
    const wanted = [...unknown, ...known.filter(isOld)];
    old.clear();
    if (!wanted.length) return;
    await refreshTree();
    const texts = wanted.map(async (address) => {
      const name = relativePath(folder.peek(), pathOf(address));
      return [address, await read(filesByName.peek().get(name))] as const;
    });
    await worker.takeTexts(await Promise.all(texts));
  }
}

/** What cannot be read, or is too long, has nothing to offer. */
async function read(path: string | undefined): Promise<string | undefined> {
  if (!path) return undefined;
  const text = (await textOf(path, LONG_TEXT)) ?? '';
  return text.length < LONG_TEXT ? text : '';
}
