/** Code in the editor's colours where no editor stands. */
import type * as Monaco from 'monaco-editor/editor.js';
import { useEffect, useState } from 'preact/hooks';
import { withNumbers } from '../../../unseen.ts';
import { editors } from './editors.ts';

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

/** Longer texts stay in one colour, in characters. */
const MOST_COLOURED = 100_000;
const TAB = 4;

/** The same for a text on show; undefined until its colours are there. */
export function useColouredLines(text: string, language: string): readonly string[] | undefined {
  const [lines, setLines] = useState<readonly string[]>();
  const monaco = editors.value?.monaco;
  useEffect(() => {
    setLines(undefined);
    if (!monaco || !text || text.length > MOST_COLOURED) return;
    let isWanted = true;
    colouredLines(monaco, text, language, TAB).then(
      (coloured) => isWanted && setLines(coloured),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [monaco, text, language]);
  return lines;
}
