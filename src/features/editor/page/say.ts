import type * as Monaco from 'monaco-editor/editor.js';

/** The component's own part for messages. */
interface Messages extends Monaco.editor.IEditorContribution {
  showMessage(text: string, place: Monaco.IPosition): void;
  closeMessage(): void;
}

const messagesOf = (editor: Monaco.editor.ICodeEditor) =>
  editor.getContribution<Messages>('editor.contrib.messageController');

/** Says something beside the cursor, until one goes on. */
export function sayAtCursor(editor: Monaco.editor.ICodeEditor, text: string): void {
  messagesOf(editor)?.showMessage(text, editor.getPosition()!);
}

/** In ms. What is there sooner needs no word. */
const LONG = 500;

/** The same while something takes long that was asked for at the cursor. */
export async function sayMeanwhile<T>(
  editor: Monaco.editor.ICodeEditor | undefined,
  text: string,
  work: Promise<T>,
): Promise<T> {
  let isSaid = false;
  const timer = setTimeout(() => {
    isSaid = editor?.hasTextFocus() ?? false;
    if (isSaid) sayAtCursor(editor!, text);
  }, LONG);
  try {
    return await work;
  } finally {
    clearTimeout(timer);
    if (isSaid) messagesOf(editor!)?.closeMessage();
  }
}
