/** What the agent says, drawn block by block: lines, tables, code, and the files that it changes. */
import { FileMinus2, FilePen, FilePlus2 } from 'lucide-preact';
import type { ComponentChildren, VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { LineCounts } from '../../../ui/line-counts.tsx';
import { Plain } from '../../../ui/whole-text.tsx';
import { useColouredLines } from '../../editor/page/colours.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { languageNamed } from '../../workspace/language.ts';
import type { Block, CodeBlock, FileChange, Inline, Line, ReplyTree, Table } from '../markup.ts';
import { CopyButton } from './copy-button.tsx';
import { FileLink } from './file-link.tsx';
import type { Turn } from './turn.ts';

/**
 * Calls inline for each node, which calls this again for nested ones; map hands over the index
 * that serves as key.
 */
const children = (nodes: readonly Inline[]): ComponentChildren => nodes.map(inline);

function inline(node: Inline, at: number): ComponentChildren {
  // Strings end the recursion. They become text nodes, so any tags in them show as typed.
  if (typeof node === 'string') return node;
  switch (node.kind) {
    // Strings directly inside code may break after a slash once they have 30 characters:
    // src/features/chat/page/reply-text.tsx has 37 and gets four break points, one after each
    // slash. A wbr adds no character to what is copied. Left-to-right keeps paths in order within
    // right-to-left text.
    case 'code':
      return (
        <code key={at} dir="ltr">
          {node.children.map((child, part) =>
            typeof child === 'string' ? pathWise(child) : inline(child, part),
          )}
        </code>
      );
    case 'bold':
      return <strong key={at}>{children(node.children)}</strong>;
    case 'italic':
      return <em key={at}>{children(node.children)}</em>;
    case 'sign':
      return <i key={at}>{node.text}</i>;
    case 'file':
      return (
        <span key={at} dir="ltr">
          <FileLink path={node.path} />
        </span>
      );
  }
}

/** A long path goes on in the next line behind one of its slashes. */
const pathWise = (code: string): ComponentChildren =>
  code.length < 30
    ? code
    : code.split(/(?<=[\\/])/).flatMap((part, at) => (at ? [<wbr key={at} />, part] : part));

/** A view of each block. One that reads as before keeps its view: only the end of a growing reply is drawn anew. */
export function ReplyText({ turn, blocks }: Pick<ReplyTree, 'blocks'> & { turn: Turn }) {
  // A ref and not state, since it is written while drawing and must not cause another draw.
  const drawn = useRef<readonly { readonly source: string; readonly view: VNode }[]>([]);
  drawn.current = blocks.map((block, at) => {
    // Blocks are compared by content, because each parse makes new objects even for text that has
    // not changed.
    const source = JSON.stringify(block);
    // The ref still holds the former list here; it is replaced only when map is through.
    const before = drawn.current[at];
    // Given the very same element, Preact passes over its subtree: when the last of ten blocks
    // grows, nine are left alone. The turn is not compared, so kept views follow it only through
    // the signals they read themselves, as CodeView and FileChangeView do.
    return before?.source === source
      ? before
      : { source, view: <BlockView key={at} block={block} turn={turn} /> };
  });
  return <>{drawn.current.map(({ view }) => view)}</>;
}

function BlockView({ block, turn }: { block: Block; turn: Turn }) {
  const { depth } = block;
  // Undefined leaves an attribute out, whereas false would be written as "false" on a data
  // attribute. Depth 2 gives "--depth: 2"; depth 0 sets no style.
  const place = { 'data-close': block.isClose || undefined, style: depth ? `--depth: ${depth}` : undefined };
  switch (block.kind) {
    case 'table':
      return <TableView table={block} place={place} />;
    case 'code-block':
      return <CodeView block={block} place={place} turn={turn} />;
    case 'change':
      return <FileChangeView change={block} place={place} turn={turn} />;
    case 'rule':
      return <hr {...place} />;
    // Headings, points and other lines all end up here.
    default:
      return <LineView line={block} place={place} />;
  }
}

interface Placed {
  /**
   * Attributes from BlockView, which each view must spread on its outermost element to keep
   * spacing and depth.
   */
  readonly place: object;
}

function LineView({ line, place }: Placed & { line: Line }) {
  // The heading is tested first, so a quoted heading is still an h4, while a quoted paragraph
  // becomes a div.
  const { kind, isQuote, sign } = line;
  // A blank line follows what is copied of a paragraph, and of nothing else.
  const Tag = kind === 'heading' ? 'h4' : kind === 'point' || isQuote ? 'div' : 'p';
  return (
    <Tag
      {...place}
      class="reply-line"
      dir="auto"
      data-point={kind === 'point' || undefined}
      data-quote={isQuote || undefined}
    >
      {sign && <i class="reply-sign">{sign}</i>}
      {children(line.children)}
    </Tag>
  );
}

/**
 * The head row is drawn in the body like the others and told apart only by data-head on the table.
 * Alignment goes by column index; a column without an entry gets no attribute.
 */
function TableView({ table: { rows, hasHead, aligns }, place }: Placed & { table: Table }) {
  return (
    <div {...place} class="reply-table" dir="auto">
      <table data-head={hasHead || undefined}>
        <tbody>
          {rows.map((cells, at) => (
            <tr key={at}>
              {cells.map((cell, column) => (
                <td key={column} data-align={aligns[column]}>
                  {children(cell)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function CodeView({ block: { language, code }, place, turn }: Placed & { block: CodeBlock; turn: Turn }) {
  // The hook has to run on every draw, so a live turn passes it empty text instead of skipping it.
  // Reading isLive.value draws this again when the turn ends, and only then does the real code go
  // in for colouring.
  const lines = useColouredLines(turn.isLive.value ? '' : code, languageNamed(language));
  // Until coloured lines are there, the code shows plain. The two keys make Preact swap the whole
  // element, so inserted HTML and drawn children never mix in one node. Copying takes the raw code
  // either way.
  return (
    <figure {...place} class="code-block">
      <figcaption>
        {language || 'text'}
        <CopyButton text={() => code} />
      </figcaption>
      <pre>
        {lines ? (
          <code key="coloured" dangerouslySetInnerHTML={{ __html: lines.join('\n') }} />
        ) : (
          <code key="plain">
            <Plain text={code} />
          </code>
        )}
      </pre>
    </figure>
  );
}

const CHANGE_ICONS = { CREATE: FilePlus2, MODIFY: FilePen, DELETE: FileMinus2 };

/** A file that the reply changes. Its review is that of all the turn's changes. */
function FileChangeView({ change, place, turn }: Placed & { change: FileChange; turn: Turn }) {
  // Reading these signals subscribes the row, so it disappears as soon as a batch or proposal
  // arrives, even though ReplyText keeps its element.
  const { action, path, added, removed } = change;
  // The turn's own cards tell it, and what became of it.
  if (turn.batches.value.length || turn.proposals.value.length) return null;
  const Icon = CHANGE_ICONS[action];
  return (
    <div {...place} class="file-change row" data-action={action}>
      <Icon size={16} />
      <FileLink path={path} />
      <LineCounts plus={added} minus={removed} />
      <button type="button" class="quiet" onClick={() => reviewOf(turn)}>
        Review
      </button>
    </div>
  );
}

function reviewOf(turn: Turn): unknown {
  // Runs on a click and not while drawing, hence peek. A live turn counts as having no review, so
  // the person gets the status message until it has ended; a review that rejects is reported by
  // showFailure.
  const review = turn.isLive.peek() ? null : turn.review.peek();
  return review ? review().catch(showFailure) : showStatus('Nothing is left to review here');
}
