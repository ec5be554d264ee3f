/** Puts the Markdown preview into the editors' place, with its switch beside the tabs. */
import './switch.css';
import { BookOpen, Hash, type LucideIcon } from 'lucide-preact';
import { lazy } from '../../../ui/lazy.tsx';
import { openFileByPath } from '../../editor/page/documents.ts';
import { focusEditor } from '../../editor/page/go-to.ts';
import { addCommands, chordText } from '../../workbench/page/commands.ts';
import { addDocumentView, addEditorAction } from '../../workbench/page/places.ts';
import { isMarkdownPath } from '../markdown.ts';
import { leadFromText } from './links.ts';
import { activeMarkdown, activeMode, isPreviewOpen, type Mode, setMode, toggle } from './mode.ts';

export function installMarkdown(): void {
  leadFromText();
  addCommands(
    { id: 'toggle-markdown-preview', label: 'Toggle Markdown Preview', run: toggle },
    { id: 'open-markdown-preview', label: 'Open Markdown Preview', run: openPreview },
  );
  // Before the others, which keep their places where it does not show.
  addEditorAction({ id: 'markdown-mode', label: 'Markdown view mode', order: 1, view: ModeSwitch });
  // The view is open while isPreviewOpen holds, which turns false when the document has a rival
  // even though its mode is still 'preview'. showText sets the mode of the active Markdown
  // document back, so its path leaves the set of previewed files.
  addDocumentView({
    id: 'markdown',
    label: 'Markdown preview',
    order: 10,
    view: lazy(async () => (await import('./preview.tsx')).MarkdownPreview),
    isOpen: isPreviewOpen,
    showText: () => setMode('markdown'),
  });
}

/**
 * A command's argument can be anything, hence String. The file opens first and the ending is
 * tested on the path of the opened document, so a file of another kind stays open as text.
 */
async function openPreview(path: unknown): Promise<void> {
  const document = await openFileByPath(String(path));
  if (!document || !isMarkdownPath(document.path)) return;
  // The document is passed along because setMode would otherwise take whichever is active, and
  // that may have changed during the wait.
  setMode('preview', document);
  focusEditor('primary');
}

const MODES: readonly (readonly [Mode, string, LucideIcon])[] = [
  ['preview', 'Preview', BookOpen],
  ['markdown', 'Markdown', Hash],
];

/**
 * Reading the signals' values here draws the switch anew when the active document or its mode
 * changes. The selected tab follows activeMode, so "Preview" stays selected while a rival text
 * keeps the preview closed.
 */
function ModeSwitch() {
  if (!activeMarkdown.value) return null;
  return (
    <div class="markdown-switch" role="tablist" aria-label="Markdown view mode">
      {MODES.map(([mode, label, Icon]) => (
        <button
          key={mode}
          type="button"
          role="tab"
          class="markdown-mode"
          aria-selected={activeMode.value === mode}
          aria-label={label}
          data-tip={`${label} (${chordText('toggle-markdown-preview')})`}
          onClick={() => {
            setMode(mode);
            focusEditor('primary');
          }}
        >
          <Icon size={14} />
          <span>{label}</span>
        </button>
      ))}
    </div>
  );
}
