/** What somebody presses for a text that is still on its way: it acts there once that has come, key by key. */
import type * as Monaco from 'monaco-editor/editor.js';
import { dropKeys, everySoon, type HeldKeys, holdKeys } from '../../../ui/early-keys.ts';
import { isShortcutPressed } from '../../preferences/chords.ts';
import { canRun } from '../../workbench/page/commands.ts';
import { rowsFor } from '../../workbench/page/keymap.ts';
import { sayAtCursor } from './say.ts';

type CodeEditor = Monaco.editor.ICodeEditor;

export interface HeldForText extends HeldKeys {
  /** And what was pasted. */
  readonly keys: readonly (KeyboardEvent | string)[];
}

/** No text has it: among what was written it stands for the next of the keys. */
const KEY = '\ufdd0';

/** The component leaves these to the browser. */
const CLIPBOARD: Readonly<Record<string, string>> = {
  c: 'editor.action.clipboardCopyAction',
  x: 'editor.action.clipboardCutAction',
};

export function holdKeysForText(): () => HeldForText {
  const keys: (KeyboardEvent | string)[] = [];
  const release = holdKeys('Editor', (event) => {
    const isKey = event instanceof KeyboardEvent;
    if (isKey && (isWriting(event) || leadsElsewhere(event))) return '';
    keys.push(isKey ? event : event.clipboardData!.getData('text'));
    return KEY;
  });
  return () => {
    const held = release();
    // Ctrl alone was pressed for a chord that has led elsewhere: the keyboard stays there.
    const hasKeys = keys.some((key) => typeof key === 'string' || key.key !== 'Control');
    return hasKeys ? { ...held, keys } : { ...held, text: held.text.replaceAll(KEY, ''), keys: [] };
  };
}

/** The field takes it as it is, also what is pasted. */
const isWriting = (event: KeyboardEvent): boolean => {
  const { key, ctrlKey, metaKey, altKey, shiftKey, isComposing } = event;
  // Who holds Ctrl down goes through the files; who presses it anew begins again.
  if (key === 'Control') return event.repeat;
  if (isComposing || /^(Meta|Alt|AltGraph|Shift|CapsLock|Dead|Process|Unidentified)$/.test(key)) return true;
  if ((ctrlKey || metaKey) && !altKey && !shiftKey && key.toLowerCase() === 'v') return true;
  return key.length === 1 && (event.getModifierState('AltGraph') || !(ctrlKey || metaKey || altKey));
};

/** Such a chord acts at once. */
const leadsElsewhere = (event: KeyboardEvent): boolean =>
  rowsFor(event, false).some(({ command }) => canRun(command));

/** Once the text is there, also where the person has gone elsewhere since. */
export async function typeInto(editor: CodeEditor, held: HeldForText): Promise<void> {
  if (!held.keys.length) {
    for (const text of held.text) editor.trigger('keyboard', 'type', { text });
    return;
  }
  const before = document.activeElement as HTMLElement;
  editor.focus();
  await play(held);
  if (!held.isInUse) before.focus();
}

/** The halves of a split: a chord among the keys may lead from one to the other. */
const editors: CodeEditor[] = [];

/** One after the other, as from the keyboard: each line is indented by those before it, and a box that opens gets what follows. */
export async function play({ text, keys }: HeldForText): Promise<void> {
  const write = (text: string, how: 'type' | 'paste' = 'type') => {
    const editor = editors.find((editor) => editor.hasTextFocus());
    if (editor) editor.trigger('keyboard', how, { text });
    else document.execCommand('insertText', false, text);
  };
  const next = keys.values();
  // What was copied meanwhile was in no clipboard yet when its paste was pressed.
  let copied: string | undefined;
  const hear = ({ clipboardData }: ClipboardEvent) => void (copied = clipboardData!.getData('text'));
  for (const type of ['copy', 'cut'] as const) addEventListener(type, hear);
  await everySoon();
  for (const sign of text) {
    const key = sign === KEY ? next.next().value! : sign;
    if (key instanceof KeyboardEvent) press(key) && write('\n');
    else if (key === sign) write(key);
    else write(copied ?? key, 'paste');
    await everySoon();
  }
  for (const type of ['copy', 'cut'] as const) removeEventListener(type, hear);
}

/** Tells whether it ends a line. What the component leaves to the browser, that does for real keys alone. */
function press(event: KeyboardEvent): boolean {
  const isLeft = document.activeElement!.dispatchEvent(new KeyboardEvent(event.type, event));
  const clipboard = (event.ctrlKey || event.metaKey) && CLIPBOARD[event.key.toLowerCase()];
  if (isLeft && clipboard)
    editors.find((editor) => editor.hasTextFocus())?.trigger('keyboard', clipboard, null);
  if (isLeft && event.key === 'Backspace') document.execCommand('delete');
  return isLeft && event.key === 'Enter';
}

/** Keeps the keys for what the component opens only later. */
export function holdKeysOf(editor: CodeEditor): void {
  editors.push(editor);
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
  readonly _bulkEditService: { apply(edit: Monaco.languages.WorkspaceEdit): Promise<unknown> };
}

/**
 * Whoever knows these keys types a name right after them. Where the language has no answer the component leaves them to
 * nobody, and the name would stand in the middle of the text.
 */
const ASKING = [
  {
    chord: 'F2',
    action: 'editor.action.rename',
    refusal: 'No renaming in this language. Ctrl+F2 changes the word wherever it stands in this file',
  },
  {
    chord: 'Ctrl+Shift+O',
    action: 'editor.action.quickOutline',
    refusal: 'No list of names in this language. Ctrl+F searches the file',
  },
];

const WITH_RENAMING = /^(javascript|typescript|html|css|scss|less)$/;

/**
 * The box for a new name comes only once the language has answered, and so does what becomes of that name. What one types
 * meanwhile is the name, and what follows waits: it would stand in the middle of the text. Whoever goes elsewhere after it
 * finds the name changed.
 */
function holdKeysWhileRenaming(editor: CodeEditor): void {
  const renames = editor.getContribution<Renames>('editor.contrib.renameController')!;
  const box = renames._renameWidget;
  const [rename, getInput] = [renames.run.bind(renames), box.getInput.bind(box)];
  const { renameProvider } = renames._languageFeaturesService;
  editor.onKeyDown((event) => {
    const asking = ASKING.find(({ chord }) => isShortcutPressed(event.browserEvent, chord));
    if (!asking || editor.getAction(asking.action)!.isSupported()) return;
    event.preventDefault();
    event.stopPropagation();
    // With the first file of a language its services are on their way.
    const isOnItsWay = WITH_RENAMING.test(editor.getModel()?.getLanguageId() ?? '');
    if (asking.chord === 'F2' && isOnItsWay) return void renames.run();
    dropKeys('Name', () => {
      editor.focus();
      sayAtCursor(editor, asking.refusal);
    });
  });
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
function nameIn({ text, keys }: HeldForText): string {
  const next = keys.values();
  let name = '';
  for (const sign of text) {
    const key = sign === KEY ? next.next().value! : sign;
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
  await renames._bulkEditService.apply(result);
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
    else await goOn(editor, { ...held, text: held.text.replaceAll(KEY, ''), keys: [] });
  };
}
