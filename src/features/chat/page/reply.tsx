/** The reply of the agent: what it did, what it says, what it changed and what it offers. Text stays text on its way here. */
import './reply.css';
import { useComputed, useSignal } from '@preact/signals';
import { ChevronRight, FileMinus2, FilePen, FilePlus2 } from 'lucide-preact';
import { type ComponentChildren, createContext, type VNode } from 'preact';
import { useContext, useLayoutEffect, useRef } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { Plain } from '../../../ui/whole-text.tsx';
import { running } from '../../composer/page/composer.ts';
import { ImageThumb } from '../../composer/page/image-preview.tsx';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { runCommand } from '../../workbench/page/commands.ts';
import type { Facts } from '../facts.ts';
import {
  type Block,
  type CodeBlock,
  type FileChange,
  type Inline,
  type Line,
  parseReply,
  type ReplyTree,
  type Table,
} from '../markup.ts';
import { narrativeParts } from '../narrative.ts';
import { latestLiveNarrationText, printedInRun } from '../progress.ts';
import { ChangesCards } from './changes-card.tsx';
import { latestTurn } from './chats.ts';
import { showsReply } from './copied.ts';
import { CopyButton } from './copy-button.tsx';
import { FileLink } from './file-link.tsx';
import { isAsking } from './question.tsx';
import { followTurn, type Turn } from './turn.ts';

/** A reply of more blocks than this is laid out only where it can be seen. */
const LONG = 60;

export function Reply({ turn }: { turn: Turn }) {
  const reading = useReading(turn);
  // Later the lines are folded away.
  const tree = useComputed(() =>
    parseReply(reading.value.reply, turn.isLive.value ? reading.value.lines : []),
  );
  const { blocks, text, statuses, fixes } = tree.value;
  const { lines, printed } = reading.value;
  const views = useViews({ blocks, text });
  const isLive = turn.isLive.value;
  const hasText = blocks.length + statuses.length + fixes.length > 0;
  const isWaiting = isLive && !hasText;
  return (
    <div class="reply" data-live={isLive || undefined}>
      {lines.length > 0 && (
        <RunLines
          lines={lines}
          printed={printed}
          isLive={isLive}
          isWaiting={isWaiting || reading.value.isOpen}
        />
      )}
      {isWaiting && !lines.length && !isAsking.value && (
        <p class="reply-waiting" aria-live="polite">
          {reading.value.waiting}
        </p>
      )}
      {hasText && (
        <div class="reply-text">
          <Narrative statuses={statuses} fixes={fixes} isLive={isLive} />
          <div class="reply-blocks" data-long={blocks.length > LONG || undefined} ref={showsReply(text)}>
            <Shown.Provider value={turn}>{views}</Shown.Provider>
          </div>
        </div>
      )}
      {turn.pictures.value.length > 0 && (
        <div class="reply-pictures">
          {turn.pictures.value.map(({ address, name }, at) => (
            <ImageThumb key={at} address={address} name={name || `Image ${at + 1}`} />
          ))}
        </div>
      )}
      {turn.failure.value && <p class="reply-failure">{turn.failure.value}</p>}
      <ChangesCards turn={turn} />
      <FactsLine facts={turn.facts.value} />
      {turn.offers.value.length > 0 && (
        <div class="reply-offers">
          {turn.offers.value.map(({ label, isAside, run }, at) => (
            <button
              key={label}
              type="button"
              class={
                !isAside && at === turn.offers.value.length - 1 && latestTurn.value === turn ? 'primary' : ''
              }
              onClick={run}
            >
              {label}
            </button>
          ))}
          {turn.offers.value.map(({ hint }) => hint && <p key={hint}>{hint}</p>)}
        </div>
      )}
      {!isLive && (
        <footer class="reply-foot">
          {hasText && <CopyButton text={() => wholeText(tree.peek())} tip="Copy response" />}
          <Regenerate turn={turn} />
        </footer>
      )}
    </div>
  );
}

/** As it shows, from its first line to its last. */
const wholeText = ({ statuses, fixes, text }: ReplyTree): string =>
  [
    ...statuses.flatMap(({ summary, details }) => [summary, ...details.map(asPoint)]),
    ...fixes.flatMap(({ title, bullets }) => [title || FIXED, ...bullets.map(asPoint)]),
    text.trim(),
  ].join('\n');

const asPoint = (line: string): string => `- ${line}`;
const FIXED = 'What I changed';

/** Below the newest reply, whether it failed or does not please. */
function Regenerate({ turn }: { turn: Turn }) {
  if (!turn.prompt || latestTurn.value !== turn || running.value) return null;
  return (
    <button
      id="aiRegenerateBtn"
      type="button"
      class="reply-button regenerate-button"
      data-tip="Send the prompt again"
      onClick={() => runCommand('regenerate')}
    >
      Regenerate
    </button>
  );
}

/** What was really done, beside what the agent says of it. */
function FactsLine({ facts }: { facts: Facts | null }) {
  if (!facts) return null;
  return (
    <p class="reply-facts" data-sign={facts.sign}>
      {facts.text.split('`').map((part, at) => {
        const text = <Plain key={at} text={part} />;
        return at % 2 ? <code key={at}>{text}</code> : text;
      })}
    </p>
  );
}

interface Reading {
  readonly reply: string;
  readonly lines: readonly string[];
  /** What its commands have printed, by line. */
  readonly printed: Readonly<Record<string, string>>;
  /** The last thing that it did is still being done. */
  readonly isOpen: boolean;
  /** What the run has to say before anything else has come. */
  readonly waiting: string;
}

/** How the turn reads, drawn no more often than a person can follow. */
function useReading(turn: Turn) {
  const reading = useSignal(read(turn));
  useLayoutEffect(
    () =>
      followTurn(turn, () => {
        const next = read(turn);
        if (JSON.stringify(next) !== JSON.stringify(reading.peek())) reading.value = next;
      }),
    [turn],
  );
  return reading;
}

const read = (turn: Turn): Reading => ({
  reply: turn.reply.peek(),
  lines: turn.lines.peek(),
  printed: printedInRun(turn.log.peek()),
  isOpen: turn.log.peek().at(-1)?.status === 'loading',
  waiting: latestLiveNarrationText(turn.log.peek(), { running: true, hasReply: false }),
});

/** What the agent did, one plain line for each thing; folded once it is done and all went well. */
function RunLines({ lines, printed, isLive, isWaiting }: RunLinesProps) {
  const list = (
    <div class="run-lines" aria-live={isLive ? 'polite' : undefined}>
      <ul>
        {lines.map((line, at) => (
          <RunLine
            key={line}
            text={line}
            printed={printed[line]}
            isAtWork={isWaiting && at === lines.length - 1}
          />
        ))}
      </ul>
    </div>
  );
  if (isLive) return list;
  return (
    <details class="fold-line run-steps" open={lines.some((line) => /^[✗–]/.test(line))}>
      <summary>
        <ChevronRight size={14} aria-hidden="true" />
        {counted(lines.length, 'step')}
      </summary>
      {list}
    </details>
  );
}

interface RunLinesProps extends Pick<Reading, 'lines' | 'printed'> {
  readonly isLive: boolean;
  readonly isWaiting: boolean;
}

const OUTCOMES: Partial<Record<string, string>> = { '✗': 'failed', '–': 'skipped', '“': 'said' };

interface RunLineProps {
  readonly text: string;
  readonly printed: string | undefined;
  readonly isAtWork: boolean;
}

function RunLine({ text, printed, isAtWork }: RunLineProps) {
  const known = OUTCOMES[text[0]!] ?? 'done';
  const outcome = isAtWork && /done|said/.test(known) ? 'open' : known;
  const told = text.replace(/^[✓✗–“]\s*/, '');
  if (!printed)
    return (
      <li data-outcome={outcome}>
        <Plain text={told} />
      </li>
    );
  return (
    <li data-outcome={outcome}>
      <details class="run-printed">
        <summary>
          <Plain text={told} />
          <ChevronRight size={14} aria-hidden="true" />
        </summary>
        <pre>{printed}</pre>
      </details>
    </li>
  );
}

const Spinner = () => <span class="spinner" aria-hidden="true" />;

// ---- status and fix markers

function Narrative({ statuses, fixes, isLive }: Omit<ReplyTree, keyof Drawn> & { isLive: boolean }) {
  return (
    <>
      {statuses.map(({ summary, details }, at) => {
        const isAtWork = isLive && at === statuses.length - 1;
        const mark = isAtWork ? <Spinner /> : null;
        return details.length ? (
          <details key={at} class="status-line" open={isAtWork}>
            <summary>
              <ChevronRight size={14} aria-hidden="true" />
              <NarrativeText text={summary} />
              {mark}
            </summary>
            <ul>
              {details.map((detail, line) => (
                <li key={line}>
                  <NarrativeText text={detail} />
                </li>
              ))}
            </ul>
          </details>
        ) : (
          <div key={at} class="status-line">
            <NarrativeText text={summary} />
            {mark}
          </div>
        );
      })}
      {fixes.map(({ title, bullets }, at) => (
        <section key={at} class="fix">
          <h4>{title ? <NarrativeText text={title} /> : FIXED}</h4>
          {bullets.length > 0 && (
            <ul>
              {bullets.map((bullet, line) => (
                <li key={line}>
                  <NarrativeText text={bullet} />
                </li>
              ))}
            </ul>
          )}
        </section>
      ))}
    </>
  );
}

const NarrativeText = ({ text }: { text: string }) => (
  <span>
    {narrativeParts(text).map((part, at) =>
      typeof part === 'string' ? part : <code key={at}>{part.code}</code>,
    )}
  </span>
);

// ---- the text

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
      {sign && <i>{sign}</i>}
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
