/** What the agent says, drawn block by block: lines, tables, code, and the files that it changes. */
import { FileMinus2, FilePen, FilePlus2 } from 'lucide-preact';
import { type ComponentChildren, createContext, type VNode } from 'preact';
import { useContext, useRef } from 'preact/hooks';
import { Plain } from '../../../ui/whole-text.tsx';
import { showFailure, showStatus } from '../../status/page/status.ts';
import type { Block, CodeBlock, FileChange, Inline, Line, ReplyTree, Table } from '../markup.ts';
import { CopyButton } from './copy-button.tsx';
import { FileLink } from './file-link.tsx';
import type { Turn } from './turn.ts';

/** The turn that the text belongs to. */
const Shown = createContext<Turn | null>(null);

const children = (nodes: readonly Inline[]): ComponentChildren => nodes.map(inline);

function inline(node: Inline, at: number): ComponentChildren {
  if (typeof node === 'string') return node;
  switch (node.kind) {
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
    case 'line':
      return (
        <i key={at} class="reply-line">
          {node.text}
        </i>
      );
    case 'file':
      return (
        <span key={at} dir="ltr" data-length={node.length}>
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

type Drawn = Pick<ReplyTree, 'blocks' | 'text'>;

/** All of it. */
export function ReplyText({ turn, blocks, text }: Drawn & { turn: Turn }) {
  return <Shown.Provider value={turn}>{useViews({ blocks, text })}</Shown.Provider>;
}

/** A view of each block. One that reads as before keeps its view: only the end of a growing reply is drawn anew. */
function useViews(now: Drawn): readonly VNode[] {
  const last = useRef<Drawn & { readonly views: readonly VNode[] }>(undefined);
  const before = last.current;
  const isKept = (at: number) => {
    const [block, old] = [now.blocks[at]!, before?.blocks[at]];
    return (
      block.kind === old?.kind &&
      block.at === old.at &&
      block.depth === old.depth &&
      block.isClose === old.isClose &&
      sourceOf(now, at) === sourceOf(before!, at)
    );
  };
  const views = now.blocks.map((block, at) =>
    isKept(at) ? before!.views[at]! : <BlockView key={at} block={block} />,
  );
  last.current = { ...now, views };
  return views;
}

const sourceOf = ({ text, blocks }: Drawn, at: number): string =>
  text.slice(blocks[at]!.at, blocks[at + 1]?.at);

function BlockView({ block }: { block: Block }) {
  const { at, depth } = block;
  const place = {
    'data-at': at,
    'data-close': block.isClose || undefined,
    style: depth ? `--depth: ${depth}` : undefined,
  };
  switch (block.kind) {
    case 'table':
      return <TableView table={block} place={place} />;
    case 'code-block':
      return <CodeView block={block} place={place} />;
    case 'change':
      return <FileChangeView change={block} place={place} />;
    default:
      return <LineView line={block} place={place} />;
  }
}

/** Where a block stands, on the page and in the reply's text. */
interface Placed {
  readonly place: { readonly 'data-at': number };
}

function LineView({ line, place }: Placed & { line: Line }) {
  const { kind, quote, sign } = line;
  const Tag = kind === 'heading' ? 'h4' : 'p';
  return (
    <Tag
      {...place}
      dir="auto"
      data-kind={kind === 'paragraph' ? undefined : kind}
      data-quote={quote ? '' : undefined}
    >
      {quote && <i class="reply-line">{quote}</i>}
      {sign && <i class="reply-sign">{sign}</i>}
      {children(line.children)}
    </Tag>
  );
}

function TableView({ table: { rows, aligns }, place }: Placed & { table: Table }) {
  return (
    <div {...place} class="reply-table" dir="auto">
      <table>
        <tbody>
          {rows.map(({ at, isRule, cells }) => (
            <tr key={at} data-at={at} data-rule={isRule || undefined}>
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

function CodeView({ block, place }: Placed & { block: CodeBlock }) {
  const { language, code, indent, from, length } = block;
  return (
    <figure {...place} class="code-block" data-length={length}>
      <figcaption>
        {language || 'text'}
        <CopyButton text={() => code.replace(new RegExp(`^\\s{${indent}}`, 'gm'), '')} />
      </figcaption>
      <pre>
        <code data-at={place['data-at'] + from} style={indent ? `--indent: ${indent}` : undefined}>
          <Plain text={code} />
        </code>
      </pre>
    </figure>
  );
}

const CHANGE_ICONS = { CREATE: FilePlus2, MODIFY: FilePen, DELETE: FileMinus2 };

/** A file that the reply changes. Its review is that of all the turn's changes. */
function FileChangeView({ change, place }: Placed & { change: FileChange }) {
  const { action, path, added, removed } = change;
  const turn = useContext(Shown);
  // The turn's own cards tell it, and what became of it.
  if (turn && (turn.batches.value.length || turn.proposal.value)) return null;
  const Icon = CHANGE_ICONS[action];
  return (
    <div {...place} class="file-change" data-action={action} data-length={change.length}>
      <Icon size={15} strokeWidth={1.75} aria-hidden="true" />
      <FileLink path={path} />
      <span class="line-counts">
        {added > 0 && <ins>+{added}</ins>}
        {removed > 0 && <del>-{removed}</del>}
      </span>
      <button type="button" class="quiet" onClick={() => reviewOf(turn)}>
        Review
      </button>
    </div>
  );
}

function reviewOf(turn: Turn | null): unknown {
  const review = turn?.isLive.peek() ? null : turn?.review.peek();
  return review ? review().catch(showFailure) : showStatus('Nothing is left to review here');
}
