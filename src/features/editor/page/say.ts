import type * as Monaco from 'monaco-editor/editor.js';

/** The component's own part for messages. */
interface Messages extends Monaco.editor.IEditorContribution {
  showMessage(text: string, place: Monaco.IPosition): void;
}

/** Says something beside the cursor, until one goes on. */
export function sayAtCursor(editor: Monaco.editor.ICodeEditor, text: string): void {
  const messages = editor.getContribution<Messages>('editor.contrib.messageController');
  messages?.showMessage(text, editor.getPosition()!);
}
