import type * as Monaco from 'monaco-editor/editor.js';
import { partOf } from './parts.ts';

/** Says something beside the cursor, until one goes on. */
export function sayAtCursor(editor: Monaco.editor.ICodeEditor, text: string): void {
  partOf(editor, 'messageController')?.showMessage(text, editor.getPosition()!);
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
    if (isSaid) partOf(editor!, 'messageController')?.closeMessage();
  }
}
