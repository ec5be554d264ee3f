/** Ctrl+K in an editor: changes the selected text, or writes at the cursor, as one line of words says. */
import { holdKeys, wordIsWhole } from '../../../ui/early-keys.ts';
import { whyNotAbout } from '../../context/page/sendable.ts';
import { resolveFocusedMonacoEditor, whenEditorsExist } from '../../editor/page/editors.ts';
import { showText } from '../../editor/page/go-to.ts';
import { documentOf } from '../../editor/page/models.ts';
import type { CodeEditor } from '../../editor-component/page/parts.ts';
import { addCommands, runCommand } from '../../workbench/page/commands.ts';
import { isInlineEditOpen } from '../../workbench/page/keymap.ts';

export function installInlineEdit(): void {
  addCommands({
    id: 'inline-edit',
    label: 'Inline Edit',
    async run() {
      if (isInlineEditOpen()) return document.querySelector<HTMLElement>('.inline-edit input')!.focus();
      const editor = resolveFocusedMonacoEditor();
      showText();
      const release = holdKeys('Inline edit', (event) => {
        // What follows is for the text again.
        if ('key' in event && event.key === 'Escape') {
          event.preventDefault();
          editor?.focus();
        }
        return '';
      });
      const loading = import('./inline-edit.tsx');
      const file = documentOf(editor?.getModel() ?? null);
      const judged = file && whyNotAbout(file.path);
      await Promise.allSettled([loading, judged]);
      await wordIsWhole();
      const { text, isInUse } = release();
      if (isInUse) (await loading).openInlineEdit(editor, text, await judged);
    },
  });
  whenEditorsExist(({ monaco, primary, secondary }) => {
    for (const editor of [primary, secondary]) {
      editor.addAction({
        id: 'qav-inline-edit',
        label: 'QAV Inline Edit',
        // For its menu to show: the keymap takes the key.
        keybindings: [monaco.KeyMod.CtrlCmd | monaco.KeyCode.KeyK],
        contextMenuGroupId: 'navigation',
        contextMenuOrder: 1.4,
        run: () => editUnderPointer(editor),
      });
    }
  });
}

/** From the menu: who points at a line means that one. New code would stand in the middle of a word there. */
async function editUnderPointer(editor: CodeEditor): Promise<void> {
  const marked = editor.getSelection()!;
  const { lineNumber: line, column } = marked.getPosition();
  const text = editor.getModel()!.getLineContent(line);
  const isAtLine = marked.isEmpty() && text.slice(column - 1).trim() !== '';
  const endColumn = text.length + 1;
  if (isAtLine)
    editor.setSelection({ startLineNumber: line, startColumn: 1, endLineNumber: line, endColumn });
  await runCommand('inline-edit');
  // The next letter in the text would take the place of the line.
  if (isAtLine) editor.setSelection(marked);
}
