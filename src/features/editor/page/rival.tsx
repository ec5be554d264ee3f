/**
 * What stands in a file by now, beside what the person has typed into it: they choose which text stays. Typing goes
 * on meanwhile; nothing here takes the keyboard.
 */
import './rival.css';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { type LineChange, lineChanges } from '../line-changes.ts';
import type { OpenDocument } from './document.ts';
import { activeDocument, shownDocuments } from './documents.ts';
import { type Editors, showBeside, whenEditorsExist } from './editors.ts';
import { focusEditor } from './go-to.ts';
import { chooseText, saveAndTell } from './saving.ts';

/** The document on show that waits for a choice. */
export const rivalled = (): OpenDocument | undefined =>
  shownDocuments.value.find((document) => document.isDirty && document.rival);

export function RivalBar({ document }: { document: OpenDocument }) {
  const choose = async (choice: 'mine' | 'theirs') => {
    chooseText(document, choice);
    focusEditor();
    // The save that had to ask goes on.
    if (choice === 'mine' && document.problem) await saveAndTell(document);
  };
  return (
    <section class="rival-bar row" aria-label="Two texts of one file">
      <p role="status">
        <strong>{document.name}</strong> has changed meanwhile. Left: your text. Right: the file.
      </p>
      <button type="button" onClick={() => choose('theirs')}>
        Take the file's text
      </button>
      <button type="button" class="primary" onClick={() => choose('mine')}>
        Keep my text
      </button>
    </section>
  );
}

export function RivalText({ document }: { document: OpenDocument }) {
  const place = useRef<HTMLDivElement>(null);
  const text = document.rival?.text ?? '';
  useLayoutEffect(() => {
    let end = () => {};
    let isGone = false;
    whenEditorsExist((editors) => {
      if (!isGone) end = show(editors, place.current!, document, text);
    });
    return () => {
      isGone = true;
      end();
    };
  }, [document, text]);
  return <div ref={place} class="pane-place rival-text monaco-component" />;
}

/** Draws the file's text, and marks in both editors the lines that only one of them has. */
function show(editors: Editors, place: HTMLElement, document: OpenDocument, text: string): () => void {
  const { monaco, primary, secondary } = editors;
  const model = monaco.editor.createModel(text, document.language);
  const theirs = showBeside(editors, place, model, document.language);
  const mine = activeDocument.peek() === document ? primary : secondary;
  const [left, right] = [document.read(), text].map((one) => one.split(/\r?\n/)) as [string[], string[]];
  const mark = (editor: typeof mine, lines: readonly LineChange[]) =>
    editor.createDecorationsCollection(
      lines.flatMap(({ from, to }) =>
        to > from
          ? {
              range: new monaco.Range(from + 1, 1, to, 1),
              options: { isWholeLine: true, className: 'rival-line' },
            }
          : [],
      ),
    );
  const onlyTheirs = lineChanges(right, left);
  const marks = [mark(mine, lineChanges(left, right)), mark(theirs, onlyTheirs)];
  const [first] = onlyTheirs;
  if (first) theirs.revealLineInCenter(first.from + 1);
  return () => {
    for (const each of marks) each.clear();
    theirs.dispose();
    model.dispose();
  };
}
