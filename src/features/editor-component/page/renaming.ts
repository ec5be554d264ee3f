/** Gives a name in the text another one. */
import type * as Monaco from 'monaco-editor/editor.js';
import { openNews } from '../../../news.ts';
import { everySoon } from '../../../ui/early-keys.ts';
import { showReason, showStatus } from '../../status/page/status.ts';
import { holdKeysForText, typeInto } from './early-moves.ts';
import { type Models, partOf, type Renames } from './parts.ts';
import { sayAtCursor } from './say.ts';

type CodeEditor = Monaco.editor.ICodeEditor;

export const renamesOf = (editor: CodeEditor): Renames => partOf(editor, 'renameController')!;

export const nameChanged = openNews<[old: string, editor: CodeEditor]>();
/** The person has given something in the text another name, and still looks there. */
export const onNameChanged = nameChanged.on;

/**
 * The component itself opens the box for a new name only once the language has answered: what one types at once would stand in
 * the middle of the text. So would what follows the name, and waits until that is changed, also where the person looks at another
 * file by then.
 */
export function renameAtOnce(editor: CodeEditor): void {
  const renames = renamesOf(editor);
  renames.run = async () => {
    const model = editor.getModel()!;
    const { word: old = '' } = model.getWordAtPosition(editor.getPosition()!) ?? {};
    const answer = await askForName(editor, renames);
    if (typeof answer === 'boolean') return answer ? editor.focus() : undefined;
    editor.focus();
    const behind = holdKeysForText();
    showStatus('Renaming…', 0);
    const position = editor.getPosition()!;
    const renaming = changeName(editor, renames, { model, position, name: answer.newName });
    const isDone = await renaming.catch(() => false);
    if (isDone) showStatus('Renamed');
    else showReason(`Not renamed to "${answer.newName}"`);
    if (isDone && editor.getModel() === model) nameChanged.tell(old, editor);
    // Whoever follows the renaming looks at the text before it changes again.
    void everySoon().then(() => typeInto(editor, behind()));
  };
}

function askForName(editor: CodeEditor, { _renameWidget: box }: Renames) {
  const { lineNumber: line, column } = editor.getPosition()!;
  const nothing = { word: '', startColumn: column, endColumn: column };
  const { word, ...columns } = editor.getModel()!.getWordAtPosition({ lineNumber: line, column }) ?? nothing;
  const where = { startLineNumber: line, endLineNumber: line, ...columns };
  const answer = box.getInput(where, word, false, undefined, { token: NEVER, dispose() {} });
  // Others may write around the name meanwhile: the box goes along with it.
  const changes = editor.onDidChangeModelContent(() => {
    const at = editor.getPosition()!;
    const now = editor.getModel()!.getWordAtPosition(at);
    if (now?.word !== word) return box.cancelInput(true);
    box._position = { ...at, column: now.startColumn };
    editor.layoutContentWidget(box);
  });
  // A click in the text leaves the name as it is.
  const leaving = editor.onDidFocusEditorText(() => box.cancelInput(false));
  const field = box.getDomNode().querySelector('input')!;
  // It shows with the next picture, and gets the keyboard later still. What it marks then is what its attributes say.
  editor.render(true);
  field.focus();
  field.select();
  field.oninput = () => {
    for (const side of ['selectionStart', 'selectionEnd'] as const)
      field.setAttribute(side, `${field[side]}`);
  };
  return answer.finally(() => {
    changes.dispose();
    leaving.dispose();
  });
}

interface NewName {
  readonly model: Monaco.editor.ITextModel;
  readonly position: Monaco.Position;
  readonly name: string;
}

/** False where there was no answer, or one for a text that has changed since. */
async function changeName(
  editor: CodeEditor,
  renames: Renames,
  { model, position, name }: NewName,
): Promise<boolean> {
  const version = model.getVersionId();
  const { renameProvider } = renames._languageFeaturesService;
  // With the first file of a language its services are on their way.
  for (let turn = 0; turn < 100 && !renameProvider.ordered(model).length; turn++) {
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  const [provider] = renameProvider.ordered(model);
  const result = await provider?.provideRenameEdits(model, position, name, NEVER);
  if (!result || model.isDisposed() || model.getVersionId() !== version) return false;
  if (editor.getModel() === model) {
    if (result.rejectReason) sayAtCursor(editor, result.rejectReason);
    // What one types next would take the place of a name that is selected.
    editor.setPosition(editor.getPosition()!);
  }
  return replaceEverywhere(renames._bulkEditService._modelService, result);
}

let renamed = 0;

/** The component itself would take the name back in one file alone. */
function replaceEverywhere(models: Models, { edits }: Monaco.languages.WorkspaceEdit): boolean {
  const changes = edits.flatMap((edit) => ('textEdit' in edit ? edit : []));
  const files = new Map(changes.map(({ resource }) => [String(resource), models.getModel(resource)]));
  const isStale = ({ resource, versionId }: Monaco.languages.IWorkspaceTextEdit) =>
    versionId !== undefined && files.get(String(resource))?.getVersionId() !== versionId;
  if (!changes.length || changes.some(isStale)) return false;
  let order = 0;
  const group = { id: `rename-${++renamed}`, nextOrder: () => ++order };
  for (const [file, model] of files) {
    const inFile = changes.filter(({ resource }) => String(resource) === file);
    model?.pushStackElement();
    model?.pushEditOperations(
      null,
      inFile.map(({ textEdit }) => ({ ...textEdit, forceMoveMarkers: true })),
      () => null,
      group,
    );
    model?.pushStackElement();
  }
  return true;
}

const NEVER: Monaco.CancellationToken = {
  isCancellationRequested: false,
  onCancellationRequested: () => ({ dispose() {} }),
};
