/** What menus, keys and the palette can do with documents and editors. */
import { readClipboard } from '../../../ui/clipboard.ts';
import { typeAhead } from '../../../ui/early-keys.ts';
import { hasScreenReader } from '../../../ui/screen-reader.ts';
import { sayAtCursor } from '../../editor-component/page/say.ts';
import { saveSettings, settings } from '../../preferences/page/settings.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands, runCommand } from '../../workbench/page/commands.ts';
import { goThere } from '../../workbench/page/focus.ts';
import { bringFolderOf, pickFile } from '../../workspace/page/opening.ts';
import { autoSaveEnabled } from './auto-save.ts';
import { closeDocument, takeClosed } from './closing.ts';
import {
  activeDocument,
  createUntitledFileTab,
  currentDocument,
  documents,
  focusedPane,
  isSplit,
  openTabInPane,
  setSplitMode,
  shownIn,
} from './documents.ts';
import { editors, resolveFocusedMonacoEditor } from './editors.ts';
import {
  focusEditor,
  goThroughPlaces,
  openPicked,
  openToType,
  showTab,
  showText,
  viewInPlace,
} from './go-to.ts';
import { isInEditors } from './hands.ts';
import { followUse, passThroughUsed } from './last-used.ts';
import {
  revertCurrentFileToSaved,
  saveAllOpenFiles,
  saveAndTell,
  saveCurrentFileAs,
  saveUnderWay,
} from './saving.ts';
import { documentOnShow } from './tabs.tsx';
import { showTexts } from './texts-page.tsx';

export function installEditorCommands(): void {
  addCommands(
    { id: 'new-text-file', label: 'New Text File', run: newTextFile },
    { id: 'open-file', label: 'Open File...', needsDesktop: true, run: openFile },
    { id: 'save', label: 'Save', needsDesktop: true, run: save },
    { id: 'save-as', label: 'Save As...', needsDesktop: true, run: saveAs },
    { id: 'save-all', label: 'Save All', needsDesktop: true, run: saveAllOpenFiles },
    {
      id: 'toggle-auto-save',
      needsDesktop: true,
      label: () => `Auto Save: ${autoSaveEnabled.value ? 'On' : 'Off'}`,
      run: toggleAutoSave,
    },
    {
      id: 'toggle-word-wrap',
      label: () => `Word Wrap: ${settings.value.editorPreferences.wordWrap === 'on' ? 'On' : 'Off'}`,
      run: toggleWordWrap,
    },
    {
      id: 'toggle-screen-reader',
      label: () => `Screen Reader: ${hasScreenReader.value ? 'On' : 'Off'}`,
      run() {
        hasScreenReader.value = !hasScreenReader.peek();
        showStatus(
          hasScreenReader.peek()
            ? 'Editors and terminals are read aloud'
            : 'Editors and terminals are silent',
        );
      },
    },
    { id: 'revert-file', label: 'Revert File', needsDesktop: true, run: revert },
    { id: 'close-editor', label: 'Close Editor', run: closeEditor },
    { id: 'reopen-editor', label: 'Reopen Closed Editor', run: reopen },
    { id: 'next-editor', label: 'Next Editor', run: () => showNext(documents.peek(), 1) },
    { id: 'previous-editor', label: 'Previous Editor', run: () => showNext(documents.peek(), -1) },
    { id: 'editor-used-before', label: 'Last Used Editor', run: () => showNext(passThroughUsed(), 1) },
    { id: 'editor-used-after', label: 'Next Used Editor', run: () => showNext(passThroughUsed(), -1) },
    { id: 'toggle-split', label: 'Toggle Split Editor', run: toggleSplit },
    { id: 'focus-left-editor', label: 'Focus Editor', run: () => goThere(() => focusEditor('primary')) },
    {
      id: 'focus-right-editor',
      label: 'Focus Right Editor',
      enabled: () => isSplit.value,
      run: () => goThere(() => focusEditor('secondary')),
    },
    { id: 'undo', label: 'Undo', run: () => goThrough('undo') },
    { id: 'redo', label: 'Redo', run: () => goThrough('redo') },
    { id: 'cut', label: 'Cut', run: () => pressInTree('x') || editInPlace('cut') },
    { id: 'copy', label: 'Copy', run: () => pressInTree('c') || editInPlace('copy') },
    { id: 'paste', label: 'Paste', run: paste },
    { id: 'select-all', label: 'Select All', run: () => editInPlace('selectAll') },
    { id: 'edit-text', label: 'Edit Text', run: (action) => act(String(action)) },
    { id: 'editor-find', label: 'Find', run: () => act('actions.find') },
    { id: 'find-next', label: 'Find Next', run: () => act('editor.action.nextMatchFindAction') },
    { id: 'find-previous', label: 'Find Previous', run: () => act('editor.action.previousMatchFindAction') },
    { id: 'go-to-line', label: 'Go to Line', run: () => act('editor.action.gotoLine') },
    { id: 'go-to-definition', label: 'Go to Definition', run: goToDefinition },
    { id: 'go-back', label: 'Go Back', run: () => goThroughPlaces(false) },
    { id: 'go-forward', label: 'Go Forward', run: () => goThroughPlaces(true) },
    { id: 'editor-replace', label: 'Replace', run: () => act('editor.action.startFindReplaceAction', true) },
  );
  followUse();
}

async function toggleWordWrap(): Promise<void> {
  const { editorPreferences } = settings.peek();
  const wordWrap = editorPreferences.wordWrap === 'on' ? 'off' : 'on';
  await saveSettings({ editorPreferences: { ...editorPreferences, wordWrap } });
}

function newTextFile(): void {
  createUntitledFileTab();
  showTexts();
  focusEditor();
}

/** Behind the last comes the first. */
function showNext(all: ReturnType<typeof passThroughUsed>, step: number): void {
  const at = all.indexOf(documentOnShow.peek()!);
  const document = all.at((at + step) % all.length);
  if (!document) return showStatus('No open editor');
  showTab(document, focusedPane());
}

/** One goes on at the same place of the same file: in the new half, or in the one that stays. */
function toggleSplit(): void {
  const wasSplit = isSplit.peek();
  const document = currentDocument.peek();
  const place = resolveFocusedMonacoEditor()?.saveViewState() ?? null;
  setSplitMode(!wasSplit);
  if (isSplit.peek() === wasSplit || !document) return;
  const pane = wasSplit ? 'primary' : 'secondary';
  openTabInPane(document, pane);
  editors.peek()?.[pane].restoreViewState(place);
  focusEditor(pane);
}

/** Without a path the person chooses one. */
async function openFile(given?: unknown): Promise<void> {
  const path = typeof given === 'string' ? given : await pickFile();
  if (path && (await bringFolderOf(path))) await openPicked(path);
}

/** The file in view, or the one behind where that is not open. */
const toSave = () => documentOnShow.peek() ?? currentDocument.peek();

async function save(): Promise<void> {
  const document = toSave();
  if (!document) return showStatus('No active file');
  if (!document.isUntitled || saveUnderWay(document)) return saveAndTell(document);
  // What one types is its name, and behind that goes on in it.
  const name = () => typeAhead(saveAndTell(document)).then(() => document);
  await (isInEditors() ? openToType(focusedPane(), name) : name());
}

/** Whoever writes goes on in the copy, at the same place. */
async function saveAs(): Promise<void> {
  const pane = focusedPane();
  const save = async () => {
    const place = editors.peek()?.[pane].saveViewState() ?? null;
    if (!(await typeAhead(saveCurrentFileAs(toSave())))) return undefined;
    editors.peek()?.[pane].restoreViewState(place);
    return shownIn[pane].peek();
  };
  await (isInEditors() ? openToType(pane, save) : save());
}

/** What one does not see keeps its text. */
const revert = () => revertCurrentFileToSaved(documentOnShow.peek());

function toggleAutoSave(): void {
  autoSaveEnabled.value = !autoSaveEnabled.peek();
  showStatus(autoSaveEnabled.peek() ? 'Auto Save enabled' : 'Auto Save disabled');
}

/** In the right half of a split, that half goes with its file; a file that the left half shows too stays open there. */
async function closeEditor(): Promise<void> {
  const isInRightHalf = focusedPane() === 'secondary';
  // What one looks at may be about another file than the one in front: it goes alone.
  if (!isInRightHalf && viewInPlace()?.file) {
    showText();
    return focusEditor();
  }
  const document = currentDocument.peek();
  if (!document) return showStatus('No open editor');
  const isShownTwice = isInRightHalf && document === activeDocument.peek();
  if (!isShownTwice && !(await closeDocument(document))) return;
  // While it was saved somebody may have opened the next one there.
  if (isInRightHalf && (isShownTwice || !shownIn.secondary.peek())) setSplitMode(false);
}

async function reopen(): Promise<void> {
  const path = takeClosed();
  if (path) await openPicked(path);
  else showStatus('No closed editor');
}

/** Through what was typed where the keyboard is: a field has steps of its own. */
function goThrough(steps: 'undo' | 'redo'): void {
  const field = document.activeElement as HTMLElement;
  if (!field.matches('input, textarea')) return resolveFocusedMonacoEditor()?.trigger('menu', steps, null);
  document.execCommand(steps);
  if (document.activeElement === field) return;
  // It had none left, and the browser went on in another one.
  document.execCommand(steps === 'undo' ? 'redo' : 'undo');
  field.focus();
}

const IN_EDITORS = {
  cut: 'editor.action.clipboardCutAction',
  copy: 'editor.action.clipboardCopyAction',
  selectAll: 'editor.action.selectAll',
};

/** In the tree of files there is no text: files are cut, copied and pasted there, as by the same key. */
function pressInTree(key: string): boolean {
  const place = document.activeElement!;
  if (!place.matches('.file-tree')) return false;
  return !place.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, cancelable: true }));
}

/** Wherever the keyboard is. */
function editInPlace(step: keyof typeof IN_EDITORS): void {
  if (isInEditors()) resolveFocusedMonacoEditor()?.trigger('menu', IN_EDITORS[step], null);
  else document.execCommand(step);
}

/** Editors and terminals hear a paste as they do from the keyboard; a field leaves it to the browser, which heeds no page. */
async function paste(): Promise<void> {
  if (pressInTree('v')) return;
  const place = document.activeElement;
  const text = await readClipboard();
  // What is selected would go for nothing.
  if (!text) return showStatus('There is no text to paste');
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  if (place?.dispatchEvent(event)) document.execCommand('insertText', false, text);
}

/** Without a file, what one looks for may stand in any of them. */
async function act(action: string, isReplace = false): Promise<void> {
  if (!currentDocument.peek() && (await runCommand('focus-search', isReplace)))
    return showStatus(`No active file — switched to ${isReplace ? 'Search/Replace' : 'Find'} in Files`);
  if (focusedPane() === 'primary') showText();
  // What stood in the editor's place goes when the page is drawn anew, and that is next.
  await Promise.resolve();
  const editor = resolveFocusedMonacoEditor();
  if (!editor?.getModel()) return showStatus('No active editor');
  editor.layout();
  editor.focus();
  await editor.getAction(action)?.run();
}

/** Where the language knows of none the editor has no such action, and says nothing. */
async function goToDefinition(): Promise<void> {
  const editor = resolveFocusedMonacoEditor();
  const action = editor?.getAction('editor.action.revealDefinition');
  if (action?.isSupported()) return action.run();
  if (editor) sayAtCursor(editor, 'No definition found');
}
