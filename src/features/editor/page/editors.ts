/**
 * The two code editors: the primary one and the split one beside it. They are made once, when the component
 * has loaded, and follow the documents by themselves.
 */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { hasScreenReader } from '../../../ui/screen-reader.ts';
import { themeColors } from '../../../ui/theme.ts';
import { indentAs, indentPages } from '../../editor-component/page/indentation.ts';
import { mendComponent, mendEditor } from '../../editor-component/page/mend.ts';
import { optionsFor, preferenceOptions, usualOptions } from '../../editor-component/page/options.ts';
import type { CodeEditor } from '../../editor-component/page/parts.ts';
import { applyEditorTheme } from '../../editor-component/page/theme.ts';
import { isInView } from '../../editor-component/page/view.ts';
import { showStatus } from '../../status/page/status.ts';
import { chordOf } from '../../workbench/page/keymap.ts';
import { detectLanguage } from '../../workspace/language.ts';
import { basename } from '../../workspace/paths.ts';
import { activeDocument, focusedPane, type OpenDocument, type Pane, shownIn, workIn } from './documents.ts';
import { onAwaited } from './events.ts';
import { keepPlace, lastPlace, type Place, storePlaces } from './last-places.ts';
import { modelOf, movedScripts } from './models.ts';
import { offerWords } from './word-completion.ts';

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
  loading ??= Promise.all([import('../../editor-component/page/component.ts'), loadFont()]).then(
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
  const both = { monaco, primary: makeEditor(monaco, 'primary'), secondary: makeEditor(monaco, 'secondary') };
  mendComponent(monaco, both.primary);
  follow(monaco, both.primary, shownIn.primary);
  follow(monaco, both.secondary, shownIn.secondary);
  return both;
}

function makeEditor(monaco: typeof Monaco, pane: Pane): CodeEditor {
  // Any size will do until it shows: in one of no height the text would scroll away.
  const dimension = { width: innerWidth, height: innerHeight };
  const options = { ...usualOptions(), dimension, automaticLayout: false };
  const editor = monaco.editor.create(containers[pane], options);
  mendEditor(monaco, editor);
  effect(() => editor.updateOptions(preferenceOptions.value));
  effect(() => {
    editor.updateOptions(
      hasScreenReader.value
        ? { accessibilitySupport: 'on', accessibilityPageSize: 500 }
        : // Those of a long text go to a field that holds so many lines, and is filled anew at each key.
          { accessibilitySupport: 'auto', accessibilityPageSize: 1 },
    );
    tellCursor(editor);
  });
  return editor;
}

/** What takes the keys is made anew for a screen reader: until the cursor moves it believes that to be in the first line. */
function tellCursor(editor: CodeEditor): void {
  const selections = editor.getSelections();
  if (!selections) return;
  editor.setPosition(editor.getModel()!.getFullModelRange().getEndPosition());
  editor.setPosition({ lineNumber: 1, column: 1 });
  editor.setSelections(selections);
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
    if (document && place) keepPlace(document.path, place);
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
      keepPlace(before.path, place);
    }
    before = document;
    // Where lines wrap they do so before the file's place is looked for. Once completion is on again the component looks anew
    // whether a word ends at the cursor: else Tab would complete one of the file before.
    editor.updateOptions({ ...optionsFor(document?.language ?? 'plaintext'), tabCompletion: 'off' });
    editor.setModel(document ? modelOf(monaco, document) : null);
    if (!document) return;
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
export function isLineInView(line: number): boolean {
  const editor = resolveFocusedMonacoEditor();
  return editor !== null && isInView(editor, line);
}
