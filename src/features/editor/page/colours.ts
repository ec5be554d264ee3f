import type * as Monaco from 'monaco-editor/editor.js';
import { withNumbers } from '../../../unseen.ts';

/** The lines of a text as HTML, in the editor's colours and with marks for what would hide. */
export async function colouredLines(
  { editor }: typeof Monaco,
  text: string,
  language: string,
  tabSize: number,
): Promise<string[]> {
  const html = await editor.colorize(withNumbers(text), language, { tabSize });
  // With the editor's fixed blanks a line could not wrap between words.
  return html
    .replace(/<br\/>$/, '')
    .replace(/&nbsp;|&#160;|\u00a0/g, ' ')
    .split('<br/>');
}
