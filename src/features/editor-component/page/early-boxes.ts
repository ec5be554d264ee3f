/** What one types for a new name, or for the list of corrections, goes there, though the component opens both only later. */
import type * as Monaco from 'monaco-editor/editor.js';
import { openNews } from '../../../news.ts';
import { everySoon } from '../../../ui/early-keys.ts';
import { isShortcutPressed } from '../../preferences/chords.ts';
import { showReason, showStatus } from '../../status/page/status.ts';
import { type HeldForText, holdKeysForText, play, playIn, typeInto, withoutKeys } from './early-moves.ts';
import { type Models, partOf, type Renames, searchOf } from './parts.ts';
import { sayAtCursor } from './say.ts';

type CodeEditor = Monaco.editor.ICodeEditor;

export function holdKeysOf(editor: CodeEditor): void {
  playIn(editor);
  openNearest(editor);
  renameAtOnce(editor);
  holdKeysForOffers(editor);
}

const renamesOf = (editor: CodeEditor): Renames => partOf(editor, 'renameController')!;

/**
 * Whoever knows these keys types a name after them, at once or when they have thought of one. Where the language has no answer
 * the component opens nothing for it, and the name would stand in the middle of the text: what comes nearest opens instead.
 */
const ASKING = [
  {
    chord: 'F2',
    action: 'editor.action.rename',
    instead: 'editor.action.startFindReplaceAction',
    says: 'No renaming in this language: Enter replaces the word here, then in the next place',
  },
  {
    chord: 'Ctrl+Shift+O',
    action: 'editor.action.quickOutline',
    instead: 'actions.find',
    says: 'No list of names in this language: this searches the file',
  },
];

const WITH_RENAMING = /^(javascript|typescript|html|css|scss|less)$/;

function openNearest(editor: CodeEditor): void {
  editor.onKeyDown((event) => {
    const asking = ASKING.find(({ chord }) => isShortcutPressed(event.browserEvent, chord));
    if (!asking || editor.getAction(asking.action)!.isSupported()) return;
    event.preventDefault();
    event.stopPropagation();
    // With the first file of a language its services are on their way.
    const isOnItsWay = WITH_RENAMING.test(editor.getModel()?.getLanguageId() ?? '');
    if (asking.chord === 'F2' && isOnItsWay) return void renamesOf(editor).run();
    const place = editor.getPosition()!;
    const word = asking.chord === 'F2' && editor.getModel()!.getWordAtPosition(place);
    showStatus(asking.says, 8_000);
    if (word) findNameAlone(editor, place, word);
    void editor.getAction(asking.instead)!.run();
  });
}

/** What stands before a name that other files may have, too: where it is declared, imported, or belongs to a class of Python. */
const SHARED = [
  '(?:\\s*(?:(?:async|pub|export) )?(?:class|def|fn|fun|func|function|type|module) )?',
  '(?:from|import|use)\\b.*[ :.{]',
  'class .*(?:\\r?\\n(?:[ \\t].*)?)*?\\r?\\n(?: {4}|\\t)',
].join('|');

/**
 * The name stands where another one is typed, as in any box for that: Enter alone changes nothing. Until the search is closed it
 * finds no part of a longer name, and no other one in capitals.
 */
function findNameAlone(
  editor: CodeEditor,
  place: Monaco.Position,
  { word: name, startColumn, endColumn }: Monaco.editor.IWordAtPosition,
): void {
  // What is selected is what gets replaced.
  const { lineNumber: line } = place;
  editor.setSelection({ startLineNumber: line, endLineNumber: line, startColumn, endColumn });
  const selected = editor.getSelection();
  const shared = new RegExp(`^(?:${SHARED})${name}(?![\\p{L}\\p{N}_])`, 'mu');
  const isShared = () => shared.test(editor.getModel()?.getValue() ?? '');
  const wasShared = isShared();
  const search = searchOf(editor).getState();
  search.change({ replaceString: name }, false);
  if (search.isRevealed) return;
  const { matchCase, wholeWord } = search;
  search.change({ matchCase: true, wholeWord: true }, false);
  const heard = search.onFindReplaceStateChange(({ isRevealed }) => {
    if (!isRevealed || search.isRevealed) return;
    heard.dispose();
    search.change({ matchCase, wholeWord }, false);
    // Also by what one types next, once that is given up.
    if (editor.getSelection()?.equalsSelection(selected!)) editor.setPosition(place);
    if (wasShared && !isShared()) nameChanged.tell(name, editor);
  });
}

const nameChanged = openNews<[old: string, editor: CodeEditor]>();
/** The person has given something in the text another name, and still looks there. */
export const onNameChanged = nameChanged.on;

/**
 * The component itself opens the box for a new name only once the language has answered: what one types at once would stand in
 * the middle of the text. So would what follows the name, and waits until that is changed, also where the person looks at another
 * file by then.
 */
function renameAtOnce(editor: CodeEditor): void {
  const renames = renamesOf(editor);
  renames.run = async () => {
    const [model, position] = [editor.getModel()!, editor.getPosition()!];
    const { word: old = '' } = model.getWordAtPosition(position) ?? {};
    const answer = await askForName(editor, renames);
    if (typeof answer === 'boolean') return answer ? editor.focus() : undefined;
    editor.focus();
    const behind = holdKeysForText();
    showStatus('Renaming…', 0);
    const renaming = changeName(editor, renames, { model, position, name: answer.newName });
    const isDone = await renaming.catch(() => false);
    if (isDone) showStatus('Renamed');
    else showReason(`Not renamed to "${answer.newName}"`);
    if (isDone && editor.getModel() === model) nameChanged.tell(old, editor);
    // Whoever follows the renaming looks at the text before it changes again.
    void everySoon().then(() => goOn(editor, behind()));
  };
}

function askForName(editor: CodeEditor, { _renameWidget: box }: Renames) {
  const { lineNumber: line, column } = editor.getPosition()!;
  const nothing = { word: '', startColumn: column, endColumn: column };
  const { word, ...columns } = editor.getModel()!.getWordAtPosition({ lineNumber: line, column }) ?? nothing;
  const where = { startLineNumber: line, endLineNumber: line, ...columns };
  const answer = box.getInput(where, word, false, undefined, { token: NEVER, dispose() {} });
  const changes = editor.onDidChangeModelContent(() => box.cancelInput(true));
  const field = box.getDomNode().querySelector('input')!;
  // It shows with the next picture, and gets the keyboard later still. What it marks then is what its attributes say.
  editor.render(true);
  field.focus();
  field.select();
  field.oninput = () => {
    for (const side of ['selectionStart', 'selectionEnd'] as const)
      field.setAttribute(side, `${field[side]}`);
  };
  return answer.finally(() => changes.dispose());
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

function goOn(editor: CodeEditor, held: HeldForText): Promise<void> {
  if (held.isInUse) editor.focus();
  return typeInto(editor, held);
}

/** Who knows the correction takes it with Enter before the list is there. Where there is none, the keys for it go nowhere. */
function holdKeysForOffers(editor: CodeEditor): void {
  const offers = partOf(editor, 'codeActionController')!;
  const update = offers.update.bind(offers);
  offers.update = async (state) => {
    // Both are 1 where the person has asked.
    if (state.type !== 1 || state.trigger?.type !== 1) return update(state);
    const release = holdKeysForText();
    await update(state);
    const held = release();
    if (document.activeElement?.closest('.action-widget')) await play(held);
    else await goOn(editor, withoutKeys(held));
  };
}
