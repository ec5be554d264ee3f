/**
 * The two code editors: the primary one and the split one beside it. They are made once, when the component
 * has loaded, and follow the documents by themselves.
 */
import { effect, type ReadonlySignal, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { oneByOne } from '../../../in-turn.ts';
import { caretIsStill } from '../../../ui/caret.ts';
import { onceDrawn } from '../../../ui/drawn.ts';
import { readStored, writeStored } from '../../../ui/storage.ts';
import { themeColors } from '../../../ui/theme.ts';
import { showStatus } from '../../status/page/status.ts';
import { documentViews, openOne } from '../../workbench/page/places.ts';
import { isUntitledPath } from '../drafts.ts';
import { answerKeys, bindKeys } from './component-keys.ts';
import type { OpenDocument } from './document.ts';
import {
  activeDocument,
  focusedPane,
  latestTurn,
  openFileByPath,
  openTabInPane,
  type Pane,
  shownIn,
  workIn,
} from './documents.ts';
import { type HeldForText, holdKeysForText, holdKeysOf, play, typeInto } from './early-moves.ts';
import { documentOf, indentAs, modelOf, renamedScripts } from './models.ts';
import { indentPasteOnce } from './paste-indent.ts';
import { preferenceOptions } from './preferences.ts';
import { indentByTags } from './script-tags.ts';
import { applyEditorTheme } from './theme.ts';
import { typeOverSelection } from './type-over.ts';

export type CodeEditor = Monaco.editor.IStandaloneCodeEditor;

export interface Editors {
  readonly monaco: typeof Monaco;
  readonly primary: CodeEditor;
  readonly secondary: CodeEditor;
}

const made = signal<Editors | undefined>(undefined);
/** Undefined until the component has loaded. */
export const editors: ReadonlySignal<Editors | undefined> = made;

/** What the editors stand in; the page puts them in place whenever it draws the editor area. */
export const containers: Readonly<Record<Pane, HTMLElement>> = {
  primary: container('editorArea'),
  secondary: container('editorAreaSecondary'),
};

function container(id: string): HTMLElement {
  const element = document.createElement('div');
  element.id = id;
  // the second class gives the component's menus, which stand beside the editor, its colours
  element.className = 'pane monaco-component';
  return element;
}

let loading: Promise<boolean> | undefined;

/** Loads the component and makes the editors, once; false when that fails, and the next call tries again. */
export function initMonacoEditor(): Promise<boolean> {
  loading ??= Promise.all([import('./component.ts'), loadFont()]).then(
    ([{ monaco, nameFiles }]) => {
      const both = makeEditors(monaco);
      effect(() => nameFiles(JSON.parse(renamedScripts.value)));
      made.value = both;
      announce(both);
      return true;
    },
    (error) => {
      console.error(error);
      loading = undefined;
      showStatus('The editor could not be loaded. Close this window and open it again.');
      return false;
    },
  );
  return loading;
}

/** The editors measure their letters once: the typeface has to be there by then. */
async function loadFont(): Promise<void> {
  const { mono } = themeColors('mono');
  await document.fonts.load(`13px ${mono}`).catch(() => {});
}

let announce: (editors: Editors) => void;
const exist = new Promise<Editors>((resolve) => {
  announce = resolve;
});
/** Runs once the editors exist: for features that add to them. */
export const whenEditorsExist = (run: (editors: Editors) => void): void => void exist.then(run);

const OPTIONS: Monaco.editor.IStandaloneEditorConstructionOptions = {
  model: null,
  automaticLayout: true,
  autoIndent: 'full',
  minimap: { enabled: false },
  glyphMargin: true,
  // a double click on half of a text's last letter would take all of it, and the next key replace that
  doubleClickSelectsBlock: false,
  // those of the component, and what stands around words in a sentence
  wordSeparators: '`~!@#$%^&*()-=+[{]}\\|;:\'",.<>/?„“”«»–—…',
  lineNumbersMinChars: 3,
  scrollBeyondLastColumn: 6,
  inlineSuggest: { enabled: true },
  suggestOnTriggerCharacters: true,
  tabCompletion: 'on',
  // 'on' would also take the Enter behind a word that stands there already
  acceptSuggestionOnEnter: 'smart',
  wordBasedSuggestions: 'off',
  fixedOverflowWidgets: true,
  // Signs of ordinary sentences, which no name in a program can hold, and a letter of Turkish names that one sees to be no "i":
  // they hide nothing.
  unicodeHighlight: {
    allowedCharacters: Object.fromEntries([...'–‘’‚‛‹›´×‐‑‒−′ı'].map((sign) => [sign, true])),
  },
  unusualLineTerminators: 'off',
  // a tab that is dropped here by mistake would leave its path in the text
  dropIntoEditor: { enabled: false },
  padding: { top: 10, bottom: 10 },
};

/** What the component's types leave out. */
interface Typed extends CodeEditor {
  onDidType(hear: (text: string) => void): void;
}
interface Readable extends Monaco.editor.ITextModel {
  readonly tokenization: Record<'tokenizeIfCheap' | 'forceTokenization', (line: number) => void>;
}

/**
 * Indents a line, and closes a bracket, only where all before it has been read. The component reads when the page is idle, and
 * who goes to the end of a file and types on does not wait for that. All of a very long one would hold up the keys.
 */
function readUpTo(model: Monaco.editor.ITextModel, position: Monaco.IPosition): void {
  const isNear = model.getOffsetAt(position) < 200_000;
  const last = Math.min(position.lineNumber + 1, model.getLineCount());
  for (let line = position.lineNumber; line <= last; line++)
    (model as Readable).tokenization[isNear ? 'forceTokenization' : 'tokenizeIfCheap'](line);
}

function makeEditors(monaco: typeof Monaco): Editors {
  effect(() => applyEditorTheme(monaco));
  const make = (pane: Pane) => {
    // Any size will do until it shows, and then it keeps its own: in one of no height the text would scroll away.
    const dimension = { width: innerWidth, height: innerHeight };
    const options = { ...OPTIONS, ...preferenceOptions.peek(), dimension, automaticLayout: false };
    const editor = monaco.editor.create(containers[pane], options);
    const observer = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect;
      if (!width || !height) return;
      const line = lineInView(editor);
      editor.layout({ width, height });
      if (line) editor.revealPositionInCenterIfOutsideViewport(line);
    });
    observer.observe(containers[pane]);
    editor.onDidChangeCursorPosition(({ position, secondaryPositions }) => {
      for (const place of [position, ...secondaryPositions]) readUpTo(editor.getModel()!, place);
    });
    answerKeys(monaco, editor);
    holdKeysOf(editor);
    typeOverSelection(editor);
    indentPasteOnce(editor);
    (editor as Typed).onDidType((typed) => indentByTags(editor, typed));
    return editor;
  };
  const both = { monaco, primary: make('primary'), secondary: make('secondary') };
  effect(() => {
    for (const editor of [both.primary, both.secondary]) editor.updateOptions(preferenceOptions.value);
  });
  effect(() => {
    const cursorBlinking = caretIsStill.value ? 'solid' : 'blink';
    for (const editor of [both.primary, both.secondary]) editor.updateOptions({ cursorBlinking });
  });
  bindKeys(monaco);
  for (const language of ['html', 'xml']) {
    monaco.languages.setLanguageConfiguration(language, { indentationRules: OF_TAGS });
  }
  follow(monaco, both.primary, shownIn.primary);
  follow(monaco, both.secondary, shownIn.secondary);
  monaco.editor.registerEditorOpener({
    openCodeEditor(editor, resource, place) {
      const model = monaco.editor.getModel(resource);
      // There the component goes by itself.
      if (model && model === editor.getModel()) return false;
      const path = model ? documentOf(model)?.path : resource.scheme === 'file' && resource.fsPath;
      return path ? revealPlace(path, place) : false;
    },
  });
  return both;
}

/** Where the cursor is, if one sees it. */
function lineInView(editor: CodeEditor): Monaco.Position | null {
  const position = editor.getPosition();
  const { top = -1 } = (position && editor.getScrolledVisiblePosition(position)) ?? {};
  return top >= 0 && top < editor.getLayoutInfo().height ? position : null;
}

/** A closing tag that begins a line goes back to where its element began. The component only knows what follows an opening one. */
const OF_TAGS: Monaco.languages.IndentationRule = {
  increaseIndentPattern:
    /<(?!(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)\b)([\w:-]+)\b[^<>]*(?<!\/)>(?!.*<\/\1\s*>)/i,
  decreaseIndentPattern: /^\s*<\/[\w:-]+\s*>/,
};

/** A further editor, for a text that can be read and copied alone. */
export const showBeside = (
  { monaco }: Editors,
  place: HTMLElement,
  model: Monaco.editor.ITextModel,
): CodeEditor =>
  monaco.editor.create(place, {
    ...OPTIONS,
    ...preferenceOptions.peek(),
    model,
    readOnly: true,
    domReadOnly: true,
    renderLineHighlight: 'none',
  });

/** Those whose own services know the names in a file, and where one may stand. */
export const WITH_SERVICES: ReadonlySet<string> = new Set([
  'javascript',
  'typescript',
  'json',
  'html',
  'css',
  'scss',
  'less',
]);

type Place = Monaco.editor.ICodeEditorViewState | null;
const PLACES = 'kuv_ide_places';
/** Where one was in each file that shows no more, also the day before; the last ones come last. */
const left = new Map(Object.entries((readStored(PLACES) ?? {}) as Record<string, Place>));

function leave({ path }: OpenDocument, place: Place): Place {
  left.delete(path);
  left.set(path, place);
  return place;
}

/** The first key of the next day would replace what somebody had selected to copy it. */
const withoutSelection = (place: Place): Place =>
  place && {
    ...place,
    cursorState: place.cursorState
      .slice(0, 1)
      .map(({ position }) => ({ inSelectionMode: false, selectionStart: position, position })),
  };

/** The window closes: whoever opens its files again goes on where they were. */
export function keepPlaces(): void {
  for (const pane of ['secondary', 'primary'] as const) {
    const document = shownIn[pane].peek();
    const place = made.peek()?.[pane].saveViewState();
    if (document && place) leave(document, place);
  }
  const files = [...left].filter(([path]) => !isUntitledPath(path)).slice(-50);
  writeStored(PLACES, Object.fromEntries(files.map(([path, place]) => [path, withoutSelection(place)])));
}

/** Keeps an editor on the document of its pane; each file keeps its cursor and scroll position there, also while closed. */
function follow(
  monaco: typeof Monaco,
  editor: CodeEditor,
  shown: ReadonlySignal<OpenDocument | undefined>,
): void {
  const places = new WeakMap<OpenDocument, Place>();
  let before: OpenDocument | undefined;
  effect(() => {
    const document = shown.value;
    if (document === before) return;
    if (before) places.set(before, leave(before, editor.saveViewState()));
    before = document;
    editor.setModel(document ? modelOf(monaco, document) : null);
    if (!document) return;
    spareLongLines(editor);
    const place = places.get(document) ?? left.get(document.path);
    if (place) editor.restoreViewState(place);
    editor.setScrollLeft(0);
    // The component looks anew whether a word ends at the cursor: else Tab would complete one of the file before.
    for (const tabCompletion of ['off', 'on'] as const) editor.updateOptions({ tabCompletion });
  });
  effect(() => {
    const { language = 'plaintext' } = shown.value ?? {};
    const model = shown.value && modelOf(monaco, shown.value);
    if (model && model.getLanguageId() !== language) monaco.editor.setModelLanguage(model, language);
    if (model) indentAs(language, model);
    // Elsewhere only common words are offered: Enter ends the line until one of them has been chosen.
    const hasServices = WITH_SERVICES.has(language);
    const isProse = /^(markdown|latex|plaintext)$/.test(language);
    editor.updateOptions({
      // In a program a press there sets a breakpoint.
      selectOnLineNumbers: isProse || /^(html|css|scss|less|json|xml|yaml)$/.test(language),
      suggest: { selectionMode: hasServices ? 'always' : 'never' },
      // Who writes sentences moves in them: a list that comes by itself would take the arrows.
      quickSuggestions: { other: !isProse, comments: false, strings: hasServices },
      // In a list the line above would stand over the text as if it belonged there.
      stickyScroll: { enabled: !isProse },
      // Of "(p<0.05)" the signs that close by themselves would stay behind.
      autoClosingBrackets: isProse ? 'never' : 'languageDefined',
    });
  });
  editor.onDidChangeModelContent(({ changes }) => {
    const mayBeLong = ({ range, text }: Monaco.editor.IModelContentChange) =>
      text.length >= LONG_LINE || (editor.getModel()?.getLineLength(range.startLineNumber) ?? 0) >= LONG_LINE;
    if (editor.getOption(monaco.editor.EditorOption.editContext) && changes.some(mayBeLong)) {
      spareLongLines(editor);
    }
  });
  effect(() => editor.updateOptions({ ariaLabel: shown.value?.name ?? 'Editor' }));
}

/**
 * In a line of some megabytes the quicker way of taking input, `editContext`, takes up to a minute at each key: it hands over the
 * whole line. The colours of its brackets would keep the page for a second.
 */
function spareLongLines(editor: CodeEditor): void {
  const enabled = !hasLongLine(editor.getModel());
  editor.updateOptions({ editContext: enabled });
  const bracketColorizationOptions = { enabled, independentColorPoolPerBracketType: false };
  editor.getModel()?.updateOptions({ bracketColorizationOptions });
}
const LONG_LINE = 100_000;

function hasLongLine(model: Monaco.editor.ITextModel | null): boolean {
  if (!model || model.getValueLength() < LONG_LINE) return false;
  for (let line = model.getLineCount(); line > 0; line--)
    if (model.getLineLength(line) >= LONG_LINE) return true;
  return false;
}

containers.primary.addEventListener('focusin', () => workIn('primary'));
containers.secondary.addEventListener('focusin', () => workIn('secondary'));
/**
 * Shows a file that the user has picked where they work, and takes the keyboard there unless told otherwise. One that is
 * only just made has its path later, or an empty one when there is nothing to show.
 */
export async function openPicked(
  picked: string | Promise<string>,
  { andFocus = true } = {},
): Promise<boolean> {
  const pane = focusedPane();
  const open = async () => {
    const path = await picked;
    return path ? openFileByPath(path, pane) : undefined;
  };
  return andFocus ? openToType(pane, open) : openToLook(pane, open);
}

/** Takes the keyboard to a file. What is typed before it is there goes into it, not into the one that still shows. */
export async function openToType(
  pane: Pane,
  open: () => Promise<OpenDocument | undefined>,
): Promise<boolean> {
  const release = holdKeysForText();
  const mayBeCovered = !document.querySelector(':modal');
  let held: HeldForText | undefined;
  const opened = await open()
    .then(readyForKeys)
    .finally(async () => {
      // Who has opened a dialog meanwhile comes back to the file, not to where they were before.
      if (mayBeCovered) await uncovered();
      held = release();
    });
  if (!opened || !held) return false;
  await inTurn(() => typeHeld(opened, pane, held!));
  return true;
}

async function uncovered(): Promise<void> {
  for (let dialog = topDialog(); dialog; dialog = topDialog()) {
    await new Promise((resolve) => dialog!.addEventListener('close', resolve, { once: true }));
  }
}
const topDialog = () => [...document.querySelectorAll(':modal')].at(-1);

/** Before the component knows the language of a file, Enter does not indent there, and "{" brings no "}". */
async function readyForKeys(document: OpenDocument | undefined): Promise<OpenDocument | undefined> {
  if (document && !viewInPlace()) {
    void initMonacoEditor();
    await (await exist).monaco.editor.colorize('', document.language, {});
  }
  return document;
}

/** Leaves the keyboard, unless the person presses into the editor before the file is there: they mean to type into it. */
async function openToLook(pane: Pane, open: () => Promise<OpenDocument | undefined>): Promise<boolean> {
  const other = containers[pane === 'primary' ? 'secondary' : 'primary'];
  const opening = open();
  let typing: Promise<unknown> | undefined;
  const press = (event: MouseEvent) => {
    const target = event.target as Element;
    // Where no file is open yet, commands stand in its place.
    if (!target.closest('.panes, .empty-state') || target.closest('button') || other.contains(target)) return;
    event.preventDefault();
    event.stopPropagation();
    typing ??= openToType(pane, () => opening).catch(() => {});
  };
  addEventListener('mousedown', press, { capture: true });
  const document = await opening.finally(() => removeEventListener('mousedown', press, { capture: true }));
  await typing;
  return document !== undefined;
}

/** Each looks at what is in front. */
const inTurn = oneByOne();

/** What was typed for a file goes into it, also where another one has come to the front since. */
async function typeHeld(document: OpenDocument, pane: Pane, held: HeldForText): Promise<void> {
  if (held.isInUse) focusEditor(pane);
  if (!held.text) return;
  const both = await exist;
  const isTextShown = pane === 'secondary' || !viewInPlace();
  if (!isTextShown) return held.isInUse ? play(held) : undefined;
  const front = shownIn[pane].peek();
  openTabInPane(document, pane, latestTurn[pane]);
  await typeInto(both[pane], held);
  if (front && front !== document) openTabInPane(front, pane, latestTurn[pane]);
}

/** The editor that the user works in; null until the editors exist. */
export function resolveFocusedMonacoEditor(): CodeEditor | null {
  return made.peek()?.[focusedPane()] ?? null;
}

/** What is selected where the user works; empty for nothing. */
export function selectedText(): string {
  const editor = resolveFocusedMonacoEditor();
  const selection = editor?.getSelection();
  return (selection && editor?.getModel()?.getValueInRange(selection)) ?? '';
}

/** The line with the cursor, 1-based, in the editor that the user works in. */
export const focusedLine = (): number | undefined => resolveFocusedMonacoEditor()?.getPosition()?.lineNumber;

/** What stands in the primary editor's place. */
export const viewInPlace = () => openOne(documentViews.peek());

/** Makes room for the text where something else stands in the primary editor's place. */
export const showText = (): void => viewInPlace()?.showText();

/**
 * Gives the keyboard to the editor, also to one that shows only now or has yet to load, or to what stands in its place.
 */
export function focusEditor(pane = focusedPane()): void {
  if (!made.peek() && !viewInPlace()) return void openToType(pane, async () => shownIn[pane].peek());
  const focus = () => {
    const view = pane === 'primary' && viewInPlace();
    if (view) document.querySelector<HTMLElement>('.document-view')?.focus();
    else made.peek()?.[pane].focus();
  };
  focus();
  // With the first document the panes show only once the page is drawn anew, and that is next.
  onceDrawn(focus);
}

/** Opens a file and shows a line of it in the middle of the primary editor, with the cursor there; 1-based. */
export const revealLine = (path: string, line: number, column = 1): Promise<boolean> =>
  revealPlace(path, { lineNumber: line, column });

const revealPlace = (path: string, place: TextPlace | undefined): Promise<boolean> =>
  openToType('primary', async () => {
    const document = await openFileByPath(path);
    if (document && document === activeDocument.peek()) await showPlace(place);
    return document;
  });

type TextPlace = Monaco.IRange | Monaco.IPosition;

/** In the file on show. */
async function showPlace(place: TextPlace | undefined): Promise<void> {
  showText();
  if (!place || !(await initMonacoEditor())) return;
  const { monaco, primary: editor } = made.peek()!;
  editor.setSelection('lineNumber' in place ? monaco.Range.fromPositions(place) : place);
  // With the first document the editor has only now got its size.
  editor.layout();
  if ('lineNumber' in place) editor.revealLineInCenter(place.lineNumber);
  else editor.revealRangeInCenterIfOutsideViewport(place);
}
