/**
 * The two code editors: the primary one and the split one beside it. They are made once, when the component
 * has loaded, and follow the documents by themselves.
 */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { caretIsStill } from '../../../ui/caret.ts';
import { hasScreenReader } from '../../../ui/screen-reader.ts';
import { themeColors } from '../../../ui/theme.ts';
import { showStatus } from '../../status/page/status.ts';
import { chordOf } from '../../workbench/page/keymap.ts';
import { detectLanguage } from '../../workspace/language.ts';
import { basename } from '../../workspace/paths.ts';
import { answerKeys, bindKeys } from './component-keys.ts';
import { activeDocument, focusedPane, type OpenDocument, type Pane, shownIn, workIn } from './documents.ts';
import { holdKeysOf } from './early-boxes.ts';
import { onAwaited } from './events.ts';
import { leadToFarText } from './far-text.ts';
import { indentPages, indentWhileTyping } from './indentation.ts';
import { lastPlace, leavePlace, type Place, storePlaces } from './last-places.ts';
import { keepLongTexts, spareLongLines, watchForLongLines } from './long-lines.ts';
import { indentAs, modelOf, movedScripts } from './models.ts';
import { optionsFor, preferenceOptions, usualOptions } from './options.ts';
import { colourTags, commentAsTags, commentByActions } from './script-tags.ts';
import { drawBeforePress, markFromEdge } from './text-edge.ts';
import { applyEditorTheme } from './theme.ts';
import { typeOverSelection } from './type-over.ts';
import { offerWords } from './word-completion.ts';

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
  primary: container('editorArea', 'primary'),
  secondary: container('editorAreaSecondary', 'secondary'),
};

function container(id: string, pane: Pane): HTMLElement {
  const element = document.createElement('div');
  element.id = id;
  // the second class gives the component's menus, which stand beside the editor, its colours
  element.className = 'pane monaco-component';
  element.addEventListener('focusin', () => workIn(pane));
  element.addEventListener('paste', leavePictures, { capture: true });
  return element;
}

/** Of a picture, which was meant for the prompt, the component would write the name: of a file that is nowhere. */
function leavePictures(event: ClipboardEvent): void {
  const pasted = [...(event.clipboardData?.items ?? [])];
  if (!pasted.length || !pasted.every(({ type }) => type.startsWith('image/'))) return;
  event.preventDefault();
  event.stopPropagation();
  showStatus('There is no text to paste');
}

let loading: Promise<boolean> | undefined;

/** Loads the component and makes the editors, once; false when that fails, and the next call tries again. */
export function initMonacoEditor(): Promise<boolean> {
  loading ??= Promise.all([import('./component.ts'), loadFont()]).then(
    async ([{ monaco, placeFiles }]) => {
      // They add to languages as these load.
      indentPages(monaco);
      offerWords(monaco);
      onAwaited((path) => void loadLanguage(monaco, detectLanguage(basename(path), '')));
      await loadLanguage(monaco, activeDocument.peek()?.language);
      const both = makeEditors(monaco);
      const moved = computed(() => movedScripts(monaco));
      effect(() => placeFiles(JSON.parse(moved.value)));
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

/**
 * The component loads a language with its first text, which shows without colours until then and is gone through for its brackets
 * again: this has it load while that text is on its way.
 */
async function loadLanguage({ editor }: typeof Monaco, language = 'plaintext'): Promise<void> {
  editor.createModel('', language).dispose();
  await editor.colorize('', language, {}).catch(() => {});
}

/** The editors measure their letters once: the typeface has to be there by then. */
async function loadFont(): Promise<void> {
  const { mono } = themeColors('mono');
  await document.fonts.load(`13px ${mono}`).catch(() => {});
}

let announce: (editors: Editors) => void;
export const editorsExist = new Promise<Editors>((resolve) => {
  announce = resolve;
});
/** Runs once the editors exist: for features that add to them. */
export const whenEditorsExist = (run: (editors: Editors) => void): void => void editorsExist.then(run);

function makeEditors(monaco: typeof Monaco): Editors {
  effect(() => applyEditorTheme(monaco));
  // The component has colours of its own for high contrast, and keeps to them after it.
  matchMedia('(forced-colors: active)').addEventListener(
    'change',
    ({ matches }) => matches || applyEditorTheme(monaco),
  );
  const make = (pane: Pane) => {
    // Any size will do until it shows, and then it keeps its own: in one of no height the text would scroll away.
    const dimension = { width: innerWidth, height: innerHeight };
    const options = { ...usualOptions(), dimension, automaticLayout: false };
    const editor = monaco.editor.create(containers[pane], options);
    const observer = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect;
      if (!width || !height) return;
      const line = lineInView(editor);
      editor.layout({ width, height });
      // Its column may go out of view: all lines would lose their beginnings for that.
      if (line) editor.revealLineInCenterIfOutsideViewport(line.lineNumber);
    });
    observer.observe(containers[pane]);
    answerKeys(monaco, editor);
    commentAsTags(monaco, editor);
    markFromEdge(editor);
    drawBeforePress(editor);
    holdKeysOf(editor);
    typeOverSelection(editor);
    indentWhileTyping(editor);
    leadToFarText(monaco, editor);
    return editor;
  };
  const both = { monaco, primary: make('primary'), secondary: make('secondary') };
  effect(() => {
    for (const editor of [both.primary, both.secondary]) editor.updateOptions(preferenceOptions.value);
  });
  effect(() => {
    const accessibilitySupport = hasScreenReader.value ? 'on' : 'auto';
    for (const editor of [both.primary, both.secondary]) {
      editor.updateOptions({ accessibilitySupport });
      tellCursor(editor);
    }
  });
  effect(() => {
    const cursorBlinking = caretIsStill.value ? 'solid' : 'blink';
    for (const editor of [both.primary, both.secondary]) editor.updateOptions({ cursorBlinking });
  });
  bindKeys(monaco);
  commentByActions(monaco);
  keepLongTexts(monaco, both.primary);
  colourTags(monaco);
  markNoKeywords(monaco);
  follow(monaco, both.primary, shownIn.primary);
  follow(monaco, both.secondary, shownIn.secondary);
  return both;
}

/** The cursor marks its word wherever that stands. A file opens with it at a keyword: all of its "import" would be marked. */
function markNoKeywords({ editor, languages }: typeof Monaco): void {
  languages.registerDocumentHighlightProvider('*', {
    provideDocumentHighlights(model, position) {
      const { word = '' } = model.getWordAtPosition(position) ?? {};
      const isKeyword = editor.tokenize(word, model.getLanguageId())[0]?.[0]?.type.startsWith('keyword');
      return isKeyword ? [] : undefined;
    },
  });
}

/** What takes the keys is made anew for a screen reader: until the cursor moves it believes that to be in the first line. */
function tellCursor(editor: CodeEditor): void {
  const selections = editor.getSelections();
  if (!selections) return;
  editor.setPosition(editor.getModel()!.getFullModelRange().getEndPosition());
  editor.setPosition({ lineNumber: 1, column: 1 });
  editor.setSelections(selections);
}

/** Where the cursor is, if one sees it. */
function lineInView(editor: CodeEditor): Monaco.Position | null {
  const position = editor.getPosition();
  const { top = -1 } = (position && editor.getScrolledVisiblePosition(position)) ?? {};
  return top >= 0 && top < editor.getLayoutInfo().height ? position : null;
}

/** A further editor, for a text that can be read and copied alone. */
export const showBeside = (
  { monaco }: Editors,
  place: HTMLElement,
  model: Monaco.editor.ITextModel,
  language: string,
): CodeEditor =>
  monaco.editor.create(place, {
    ...usualOptions(),
    ...optionsFor(language),
    model,
    readOnly: true,
    domReadOnly: true,
    renderLineHighlight: 'none',
  });

/** The window closes: whoever opens its files again goes on where they were. */
export function keepPlaces(): void {
  for (const pane of ['secondary', 'primary'] as const) {
    const document = shownIn[pane].peek();
    const place = made.peek()?.[pane].saveViewState();
    if (document && place) leavePlace(document.path, place);
  }
  storePlaces();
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
    if (before) {
      const place = editor.saveViewState();
      places.set(before, place);
      leavePlace(before.path, place);
    }
    before = document;
    // Where lines wrap they do so before the file's place is looked for. Once completion is on again the component looks anew
    // whether a word ends at the cursor: else Tab would complete one of the file before.
    editor.updateOptions({ ...optionsFor(document?.language ?? 'plaintext'), tabCompletion: 'off' });
    editor.setModel(document ? modelOf(monaco, document) : null);
    if (!document) return;
    spareLongLines(editor);
    const place = places.get(document) ?? lastPlace(document.path);
    if (place) {
      // With the rest of the state the cursor would scroll to its end of a long line, and all others lose their beginnings.
      const { Selection } = monaco;
      editor.setSelections(
        place.cursorState.map((at) => Selection.fromPositions(at.selectionStart, at.position)),
      );
      editor.restoreViewState({ ...place, cursorState: [] });
    }
    editor.setScrollLeft(0);
  });
  effect(() => {
    const { language = 'plaintext' } = shown.value ?? {};
    const model = shown.value && modelOf(monaco, shown.value);
    if (model && model.getLanguageId() !== language) monaco.editor.setModelLanguage(model, language);
    if (model) indentAs(language, model, monaco.editor.getModels());
    editor.updateOptions(optionsFor(language));
  });
  watchForLongLines(monaco, editor);
  effect(() => {
    const name = shown.value?.name ?? 'Editor';
    const ariaLabel = hasScreenReader.value
      ? name
      : `${name}, ${chordOf('toggle-screen-reader')} reads its text`;
    editor.updateOptions({ ariaLabel });
  });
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

/** Whether one sees a line there. */
export const isLineInView = (line: number): boolean =>
  resolveFocusedMonacoEditor()
    ?.getVisibleRanges()
    .some((part) => part.startLineNumber <= line && line <= part.endLineNumber) ?? false;
