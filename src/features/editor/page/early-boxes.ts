/** Keeps the keys for what the component opens only later: the box for a new name, and the list of corrections. */
import type * as Monaco from 'monaco-editor/editor.js';
import { everySoon } from '../../../ui/early-keys.ts';
import { isShortcutPressed } from '../../preferences/chords.ts';
import { showStatus } from '../../status/page/status.ts';
import {
  type HeldForText,
  holdKeysForText,
  movesOf,
  play,
  playIn,
  typeInto,
  withoutKeys,
} from './early-moves.ts';
import { sayAtCursor } from './say.ts';
import { searchOf } from './search-box.ts';

type CodeEditor = Monaco.editor.ICodeEditor;

export function holdKeysOf(editor: CodeEditor): void {
  playIn(editor);
  openNearest(editor);
  holdKeysWhileRenaming(editor);
  holdKeysForOffers(editor);
}

interface RenameProviders {
  ordered(model: Monaco.editor.ITextModel): readonly Monaco.languages.RenameProvider[];
}

/** The component's own part that renames: F2 and the menu both go through `run`. */
interface Renames extends Monaco.editor.IEditorContribution {
  run(): Promise<void>;
  readonly _renameWidget: {
    /** The new name; else whether the text gets the keyboard back. */
    getInput(...given: unknown[]): Promise<{ readonly newName: string } | boolean>;
    cancelInput(takesKeyboard: boolean): void;
  };
  readonly _languageFeaturesService: { readonly renameProvider: RenameProviders };
  readonly _bulkEditService: { readonly _modelService: Models };
}

interface Models {
  getModel(file: Monaco.Uri): GroupingModel | null;
}

/** What is done with the same `group` is undone together, in whichever file one undoes it. */
type GroupingModel = Monaco.editor.ITextModel & {
  pushEditOperations(
    before: null,
    edits: Monaco.editor.IIdentifiedSingleEditOperation[],
    cursorAfter: () => null,
    group: { readonly id: string; nextOrder(): number },
  ): null;
};

const renamesOf = (editor: CodeEditor): Renames =>
  editor.getContribution<Renames>('editor.contrib.renameController')!;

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
    const word = editor.getModel()!.getWordAtPosition(place);
    // What is selected is what gets replaced.
    if (word)
      editor.setSelection({ startLineNumber: place.lineNumber, endLineNumber: place.lineNumber, ...word });
    showStatus(asking.says, 8_000);
    if (asking.chord === 'F2' && word) findNamesAlone(editor);
    void editor.getAction(asking.instead)!.run();
  });
}

/** Until the search is closed it finds no part of a longer name, and no other one in capitals. */
function findNamesAlone(editor: CodeEditor): void {
  const search = searchOf(editor).getState();
  if (search.isRevealed) return;
  const { matchCase, wholeWord } = search;
  search.change({ matchCase: true, wholeWord: true }, false);
  const heard = search.onFindReplaceStateChange(({ isRevealed }) => {
    if (!isRevealed || search.isRevealed) return;
    heard.dispose();
    search.change({ matchCase, wholeWord }, false);
  });
}

/**
 * The box for a new name comes only once the language has answered, and so does what becomes of that name. What one types
 * meanwhile is the name, and what follows waits: it would stand in the middle of the text. Whoever goes elsewhere after it
 * finds the name changed.
 */
function holdKeysWhileRenaming(editor: CodeEditor): void {
  const renames = renamesOf(editor);
  const box = renames._renameWidget;
  const [rename, getInput] = [renames.run.bind(renames), box.getInput.bind(box)];
  const { renameProvider } = renames._languageFeaturesService;
  renames.run = async () => {
    const [model, position] = [editor.getModel()!, editor.getPosition()!];
    let name: string | undefined;
    let behind: (() => HeldForText) | undefined;
    const early = holdName((held) => {
      name = nameIn(held);
      if (held.isInUse) behind = holdKeysForText();
    });
    box.getInput = async (...given) => {
      const answer = name === undefined && (await getInput(...given));
      if (typeof answer === 'object') name = answer.newName;
      return answer !== false;
    };
    // After one turn the component knows that the keyboard has left: the box would close again.
    for (let turn = 0; turn === 0 || (turn < 100 && !renameProvider.ordered(model).length); turn++) {
      await new Promise((resolve) => setTimeout(resolve, turn && 50));
    }
    if (name === undefined) {
      const done = rename();
      const hasOpened = await Promise.race([done, focusIn(editor, '.rename-box'), early.isOver]);
      const held = early.release();
      if (!held) box.cancelInput(false);
      else if (hasOpened) await play(held);
      else if (held.isInUse) editor.focus();
      await done;
      if (held && name) behind = holdKeysForText();
    }
    if (name) await changeName(editor, renames, { model, position, name });
    // Whoever follows the renaming looks at the text before it changes again.
    void everySoon().then(() => behind && goOn(editor, behind()));
  };
}

/**
 * Takes what is typed for a name before its box is there. `end` gets it when Enter or Escape ends it, or when the person
 * goes elsewhere; `release` gives it back when neither has happened.
 */
function holdName(end: (held: HeldForText) => void) {
  const hold = holdKeysForText();
  const field = document.activeElement as HTMLElement;
  let isHeld = true;
  const release = () => {
    if (!isHeld) return undefined;
    isHeld = false;
    return hold();
  };
  const isOver = new Promise<void>((resolve) => {
    const finish = () => {
      const held = release();
      if (held) end(held);
      resolve();
    };
    field.addEventListener('keydown', ({ key }) => /^(Enter|Escape)$/.test(key) && finish());
    field.addEventListener('blur', ({ relatedTarget }) => {
      const isInWindow = document.activeElement !== field;
      if (isInWindow && !(relatedTarget as Element | null)?.closest('.rename-box')) finish();
    });
  });
  return { release, isOver };
}

/** Empty where no Enter has ended it. */
function nameIn(held: HeldForText): string {
  let name = '';
  for (const { key } of movesOf(held)) {
    if (typeof key === 'string') name += key;
    else if (key.key === 'Enter') return name.trim();
    else if (key.key === 'Backspace') name = name.slice(0, -1);
  }
  return '';
}

interface NewName {
  readonly model: Monaco.editor.ITextModel;
  readonly position: Monaco.Position;
  readonly name: string;
}

/** The component itself gives up once the person looks at another file. */
async function changeName(editor: CodeEditor, renames: Renames, { model, position, name }: NewName) {
  const version = model.getVersionId();
  const [provider] = renames._languageFeaturesService.renameProvider.ordered(model);
  const result = await provider?.provideRenameEdits(model, position, name, NEVER);
  if (!result || model.isDisposed() || model.getVersionId() !== version) return;
  if (editor.getModel() === model) {
    if (result.rejectReason) sayAtCursor(editor, result.rejectReason);
    // What one types next would take the place of a name that is selected.
    editor.setPosition(editor.getPosition()!);
  }
  replaceEverywhere(renames._bulkEditService._modelService, result);
}

let renamed = 0;

/** The component itself would take the name back in one file alone. */
function replaceEverywhere(models: Models, { edits }: Monaco.languages.WorkspaceEdit): void {
  const changes = edits.flatMap((edit) => ('textEdit' in edit ? edit : []));
  const files = new Map(changes.map(({ resource }) => [String(resource), models.getModel(resource)]));
  const isStale = ({ resource, versionId }: Monaco.languages.IWorkspaceTextEdit) =>
    versionId !== undefined && files.get(String(resource))?.getVersionId() !== versionId;
  if (changes.some(isStale)) return;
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
}

const NEVER: Monaco.CancellationToken = {
  isCancellationRequested: false,
  onCancellationRequested: () => ({ dispose() {} }),
};

const focusIn = (editor: CodeEditor, place: string): Promise<true> =>
  new Promise((resolve) => {
    const container = editor.getDomNode()!;
    container.addEventListener('focusin', function hear({ target }) {
      if (!(target as Element).closest(place)) return;
      container.removeEventListener('focusin', hear);
      resolve(true);
    });
  });

function goOn(editor: CodeEditor, held: HeldForText): Promise<void> {
  if (held.isInUse) editor.focus();
  return typeInto(editor, held);
}

/** The component's own part that offers corrections: Ctrl+. and the lamp both go through `update`. */
interface Offers extends Monaco.editor.IEditorContribution {
  update(state: { readonly type: number; readonly trigger?: { readonly type: number } }): Promise<void>;
}

/** Who knows the correction takes it with Enter before the list is there. Where there is none, the keys for it go nowhere. */
function holdKeysForOffers(editor: CodeEditor): void {
  const offers = editor.getContribution<Offers>('editor.contrib.codeActionController')!;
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
