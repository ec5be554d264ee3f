/** The lines that were found, file by file; for a replacement, what each would become. */
import { useLayoutEffect, useRef } from 'preact/hooks';
import { patternFor } from '../../../text.ts';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { PathName } from '../../../ui/file-name.tsx';
import { Matched } from '../../../ui/matched.tsx';
import { folder } from '../../workspace/page/folder.ts';
import { basename, relativePath } from '../../workspace/paths.ts';
import { countOf, type FoundLine } from '../matching.ts';
import {
  type FoundFile,
  openResult,
  resultRows,
  results,
  type Results as Shown,
  searchEvenLong,
  showMoreLines,
} from './search.ts';

/**
 * Draws whatever the results signal holds, for a search as for a replacement; replaceWith decides
 * in each line which of the two it is.
 */
export function Results() {
  const shown = results.value;
  const place = useRef<HTMLDivElement>(null);
  const at = resultRows.at.value;
  // Runs once the new row is marked in the page, and only when the place has changed. With
  // nearest, a row that is in view already does not make the list jump.
  useLayoutEffect(() => {
    place.current?.querySelector('[data-current]')?.scrollIntoView({ block: 'nearest' });
  }, [at]);
  // Stands after the hooks, which have to run in the same order at every drawing, with or without
  // results.
  if (!shown) return null;
  const { files, summary, unlisted = 0, left = [], canSearchLeft, note } = shown;
  // Counts lines across the files. Files with 3, 2 and 4 lines start at 0, 3 and 5, so that every
  // line has one place in the whole list, the number that resultRows.at is compared with.
  let first = 0;
  return (
    <div class="search-results" ref={place}>
      {summary && <h3 aria-live="polite">{summary}</h3>}
      {left.length > 0 && (
        <details class="fold-line search-left">
          <summary>
            {countOfFiles(left.length)} {summary ? 'left unchanged' : 'not searched'}
          </summary>
          <ul>
            {left.map(({ path, message }) => (
              <li key={path} data-tip={relativePath(folder.value, path)}>
                {message}
              </li>
            ))}
          </ul>
        </details>
      )}
      {canSearchLeft && left.length > 0 && (
        <button type="button" class="search-more" onClick={searchEvenLong}>
          Search {left.length === 1 ? 'it' : 'them'} too
        </button>
      )}
      {note && (summary || files.length === 0) && (
        <p class="search-note" role="status">
          {note}
        </p>
      )}
      <div role="listbox" id={resultRows.id} aria-label="Search results">
        {files.map((file) => {
          const start = first;
          first += file.lines.length;
          return <File key={file.path} file={file} start={start} shown={shown} />;
        })}
      </div>
      {unlisted > 0 && <p class="search-note">{unlisted} more files are not listed here.</p>}
    </div>
  );
}

const countOfFiles = (count: number) => (count === 1 ? '1 file' : `${count} files`);

interface FileProps {
  readonly file: FoundFile;
  /** Place of its first line among all lines. */
  readonly start: number;
  readonly shown: Shown;
}

/**
 * The header counts all matches of the file, while the lines below may show only some of them.
 */
function File({ file: { path, matches, lines, isWhole }, start, shown }: FileProps) {
  const within = relativePath(folder.value, path);
  // A line can hold the query more than once, so matches are counted and not lines. With 7 in the
  // file and three lines that hold 2, 1 and 1, 4 are shown and the button for more appears. A file
  // without a count gets neither number nor button.
  const shownMatches = lines.reduce((sum, { text }) => sum + countOf(text, shown.query), 0);
  const hasMore = matches !== undefined && matches > shownMatches && !isWhole;
  // Width for the column of numbers, taken from the last line: 120 gives 3. Without lines it is 0.
  const digits = `${lines.at(-1)?.lineNumber ?? ''}`.length;
  return (
    <div role="group" aria-label={within} class="search-file" style={{ '--digits': digits }}>
      <header data-tip={within}>
        <FileIcon name={basename(path)} />
        <PathName path={within} />
        {matches !== undefined && <small>{matches} replacement(s)</small>}
      </header>
      {lines.map((line, index) => (
        <Line key={line.lineNumber} path={path} line={line} place={start + index} shown={shown} />
      ))}
      {hasMore && (
        <button type="button" class="search-more" onClick={() => showMoreLines(path)}>
          Show more lines
        </button>
      )}
    </div>
  );
}

interface LineProps {
  readonly path: string;
  readonly line: FoundLine;
  readonly place: number;
  readonly shown: Shown;
}

function Line({ path, line, place, shown: { query, replaceWith } }: LineProps) {
  // Reading the signal here draws the line anew when the marker comes or goes.
  const isCurrent = resultRows.at.value === place;
  const { text } = line;
  // Moves the marker to the clicked line first, so that the arrow keys go on from there.
  const open = () => {
    resultRows.go(place);
    void openResult({ path, ...line });
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the search field has the keys
    // biome-ignore lint/a11y/useFocusableInteractive: likewise
    <div
      role="option"
      id={`${resultRows.id}-${place}`}
      class="search-line"
      aria-selected={isCurrent}
      data-current={isCurrent ? '' : undefined}
      onClick={open}
    >
      <span class="search-number">Line {line.lineNumber}</span>
      {replaceWith === undefined ? (
        <code>
          <Matched text={aroundMatch(text, text.search(patternFor(query)))} query={query} />
        </code>
      ) : (
        <Change text={aroundMatch(text, text.indexOf(query))} query={query} replaceWith={replaceWith} />
      )}
    </div>
  );
}

/**
 * Shows the line twice, as it is and as it would be, from the same pieces. Only the exact query is
 * cut out, with its capital and small letters.
 */
function Change({ text, query, replaceWith }: { text: string; query: string; replaceWith: string }) {
  const pieces = text.split(query).map((piece, at, { length }) => {
    // What else changes further on in the line has to show, too.
    const isBetween = at > 0 && at < length - 1 && piece.length > LEAD;
    // Keeps 3 characters at the front and 4 at the end: "abcdefghijkl" becomes "abc…ijkl". The
    // pieces before the first match and after the last stay whole.
    return isBetween ? `${piece.slice(0, 3)}…${piece.slice(-4)}` : piece;
  });
  // Splitting at n matches gives n + 1 pieces, so the word goes before every piece but the first.
  // An empty replacement leaves an empty mark, and the pieces close up.
  const joined = (word: string) =>
    pieces.map((piece, index) => (
      <span key={index}>
        {index > 0 && <mark>{word}</mark>}
        {piece}
      </span>
    ));
  return (
    <span class="search-change">
      <code data-sign="- ">{joined(query)}</code>
      <code data-sign="+ ">{joined(replaceWith)}</code>
    </span>
  );
}

/** How many characters stand before a word that is further in, so that it shows in a narrow list. */
const LEAD = 8;

/** The line from its first letter on, or from a word shortly before. */
function aroundMatch(line: string, at: number): string {
  const indent = line.length - line.trimStart().length;
  // With an indent of 4 and a match at 10 the line starts at 4. A query that itself begins with
  // blanks may match inside the indent, and then the line starts at the match. Without a match, at
  // is -1 and the whole line is returned.
  if (at - indent <= 2 * LEAD) return line.slice(Math.min(indent, Math.max(at, 0)));
  // Takes one character more than LEAD, to see whether the cut goes through a word. Of "lue, foo("
  // the rest of the cut word goes and ", foo(" stays; of " = value." only the blank goes. Nine
  // letters in a row stay as they are.
  const lead = line.slice(at - LEAD - 1, at).replace(/^(?:\w+(?=\W)|\W)/, '');
  return `…${lead}${line.slice(at)}`;
}
