/** Puts the live preview beside the editors, and its button above them. */
import { computed } from '@preact/signals';
import { Eye } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { lazy } from '../../../ui/lazy.tsx';
import { type Editors, whenEditorsExist } from '../../editor/page/editors.ts';
import { onMoved, onPictured, onRewritten, onSaved, onUncovered } from '../../editor/page/events.ts';
import { documentOf } from '../../editor/page/models.ts';
import { addCommands, chordText, runCommand } from '../../workbench/page/commands.ts';
import { addDocumentView, addEditorAction, addSidePanel } from '../../workbench/page/places.ts';
import { folder, hasFolder } from '../../workspace/page/folder.ts';
import { addTaker } from '../../workspace/page/taken-up.ts';
import { hidePicture, picture, showPicture } from './pictures.ts';
import {
  followMoved,
  followWidth,
  forget,
  hearFiles,
  hearOfServer,
  isAddressed,
  isOpen,
  openDevServer,
  openDevServerInBrowser,
  openOutside,
  problem,
  refreshSoon,
  reloadCurrent,
  toggle,
  width,
} from './preview.ts';
import { linkedFrom } from './ways.ts';

/**
 * The page on show, or its server, may load such a file as soon as it is there. Other pages wait until somebody goes to them: only the
 * one on show may still be missing.
 */
const SCRIPT = /\.(?:[cm]?[jt]sx?|vue|svelte)$/i;

export function installPreview(): void {
  addTaker((path) => isOpen.peek() && !problem.peek() && (SCRIPT.test(path) || isAddressed(path)));
  addCommands(
    {
      id: 'toggle-live-preview',
      label: 'Toggle Live Preview',
      enabled: hasFolder,
      run: toggle,
    },
    {
      id: 'reload-live-preview',
      label: 'Reload Live Preview',
      enabled: () => isOpen.value,
      run: () => reloadCurrent(),
    },
    {
      id: 'open-dev-server-preview',
      label: 'Open dev server in Live Preview',
      enabled: hasFolder,
      run: () => openDevServer(),
    },
    {
      id: 'open-dev-server-browser',
      label: 'Open dev server in system browser',
      run: openDevServerInBrowser,
    },
  );
  addEditorAction({ id: 'live-preview', label: 'Live Preview', order: 20, view: ToggleButton });
  addSidePanel({
    id: 'live-preview',
    label: 'Live Preview',
    order: 10,
    view: lazy(async () => (await import('./panel.tsx')).PreviewPanel),
    isOpen,
    width,
  });
  addDocumentView({
    id: 'picture',
    label: 'Picture',
    order: 6,
    view: lazy(async () => (await import('./picture.tsx')).PictureView),
    isOpen: computed(() => picture.value !== ''),
    file: picture,
    showText: hidePicture,
  });
  onPictured(showPicture);
  onUncovered(hidePicture);
  folder.subscribe(hidePicture);
  followWidth();
  desktopIDE.onServedFilesChanged(hearFiles);
  onSaved(refreshSoon);
  onRewritten(refreshSoon);
  onMoved(followMoved);
  desktopIDE.onServerNamed(hearOfServer);
  desktopIDE.onServerNamed(refreshSoon);
  folder.subscribe(forget);
  openLinksOutside();
  whenEditorsExist(linkWhatIsPasted);
}

/** The engine's menu over the preview copies the addresses of pictures and links as they are served there. */
function linkWhatIsPasted({ primary, secondary }: Editors): void {
  for (const editor of [primary, secondary]) {
    editor.onDidPaste(({ range }) => {
      const model = editor.getModel()!;
      const pasted = model.getValueInRange(range);
      const text = linkedFrom(documentOf(model)?.path ?? '', pasted);
      if (text === pasted) return;
      editor.popUndoStop();
      editor.executeEdits('paste', [{ range, text, forceMoveMarkers: true }]);
      editor.pushUndoStop();
    });
  }
  // The agent would write it into a file.
  addEventListener('paste', (event) => {
    const pasted = event.clipboardData?.getData('text/plain') ?? '';
    const text = linkedFrom('', pasted);
    if (text === pasted || !(event.target instanceof HTMLTextAreaElement)) return;
    event.preventDefault();
    document.execCommand('insertText', false, text);
  });
}

/** The editor component leaves the links of a text to the engine, where nobody is signed in to anything. */
function openLinksOutside(): void {
  const { open } = window;
  window.open = (address, name, features) => {
    if (name !== '_blank') return open.call(window, address, name, features);
    void openOutside(String(address));
    return null;
  };
}

/** Without an open folder there is no place for it. */
const ToggleButton = () =>
  folder.value ? (
    <IconButton
      icon={Eye}
      label="Toggle Live Preview"
      chord={chordText('toggle-live-preview')}
      aria-pressed={isOpen.value}
      onClick={() => runCommand('toggle-live-preview')}
    />
  ) : null;
