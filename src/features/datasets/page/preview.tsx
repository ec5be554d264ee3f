/** The first rows of a chosen file or a dataset, as JSON. */
import { signal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { showNews } from '../../workbench/page/focus.ts';
import { keysOf } from '../analysis.ts';

export const RESTING = 'Select Preview on a dataset to inspect imported rows.';

/** Rows to look at, or a sentence in their place. */
export const preview = signal<readonly string[] | string>(RESTING);

/** `isImporting`: a chosen file waits for the person to import it. */
export function Preview({ isImporting }: { isImporting: boolean }) {
  const rows = preview.value;
  const card = useRef<HTMLElement>(null);
  // With many datasets it lies below what is on show. In one column the button to import would go out of sight.
  useEffect(() => {
    const isBeside = matchMedia('(width > 1100px)').matches;
    if (rows !== RESTING && (isBeside || !isImporting)) showNews(card.current);
  }, [rows]);
  return (
    <section ref={card} class="business-card" aria-labelledby="data-bridge-preview">
      <h2 id="data-bridge-preview">Dataset preview</h2>
      <p>Inspect the first rows after import or select Preview on a dataset.</p>
      {typeof rows === 'string' ? (
        <p id="dataBridgePreviewOutput" class="data-bridge-resting">
          {rows}
        </p>
      ) : (
        <div id="dataBridgePreviewOutput" class="data-bridge-rows">
          {rows.map((row, at) => (
            <pre key={at} class="aside">
              {at === 0 && '['}
              <JsonText text={row} />
              {at === rows.length - 1 ? ']' : ','}
            </pre>
          ))}
        </div>
      )}
    </section>
  );
}

/** Rows as JSON, their cells in the order of the file: left alone, headings like "2026" would come first. */
export const textsOf = (
  { format, columns }: { readonly format: string; readonly columns: readonly string[] },
  rows: readonly unknown[],
): string[] =>
  rows.map((row) => {
    return JSON.stringify(
      row,
      format !== 'json' ? [...keysOf(columns), ...Object.keys(row as object)] : null,
      2,
    );
  });

/** The plain text, with the values standing out. */
function JsonText({ text }: { text: string }) {
  const parts = text.split(/(: (?:"(?:[^"\\]|\\.)*"|[\w.+-]+))/);
  return parts.map((part, at) => (at % 2 ? [': ', <b key={at}>{part.slice(2)}</b>] : part));
}
