/**
 * The markup of replies, read into a tree: code, bold, italics, headings, lists, quotes and tables, and tokens that name files.
 * A link stays the characters that it is, and leads nowhere.
 *
 * One construct after the other is taken out of the text and leaves a mark in its place, so that nothing inside
 * it is read again. Every search goes forward only: the time grows with the length of the text, whatever it is.
 */
import { fencedBlocks, indentBefore, unindented } from '../changes/fenced.ts';
import { FILE_ACTION_RE, type FileActionKind } from '../changes/reply-markup.ts';
import { isAmong } from './activity.ts';
import { type Narrative, parseNarrativeMarkers } from './narrative.ts';

export type Inline =
  | string
  | { readonly kind: 'code' | 'bold' | 'italic'; readonly children: readonly Inline[] }
  /** The brackets of a link, and where it leads. */
  | { readonly kind: 'sign'; readonly text: string }
  /** A file that can be opened. */
  | { readonly kind: 'file'; readonly path: string };

/** What a reply is made of, from top to bottom. */
export type Block = Placed & (Line | Table | CodeBlock | FileChange);

interface Placed {
  /** How many points of a list it stands in. */
  readonly depth: number;
  /** No blank line stands before it. */
  readonly isClose: boolean;
}

export interface Line {
  /** A paragraph may have several lines, and so may a point of a list. */
  readonly kind: 'paragraph' | 'heading' | 'point' | 'rule';
  readonly isQuote: boolean;
  /** What a point begins with: "12. "; empty for all others. */
  readonly sign: string;
  readonly children: readonly Inline[];
}

export interface Table {
  readonly kind: 'table';
  /** By cell. */
  readonly rows: readonly (readonly (readonly Inline[])[])[];
  /** The first row says what the columns hold. */
  readonly hasHead: boolean;
  /** By column. */
  readonly aligns: readonly Align[];
}

export type Align = 'start' | 'center' | 'end';

export interface CodeBlock {
  readonly kind: 'code-block';
  readonly language: string;
  readonly code: string;
}

/** A file that the reply changes. */
export interface FileChange {
  readonly kind: 'change';
  readonly action: FileActionKind;
  readonly path: string;
  readonly added: number;
  readonly removed: number;
}

export interface ReplyTree extends Pick<Narrative, 'statuses' | 'fixes'> {
  readonly blocks: readonly Block[];
  /** All that the blocks show, as it came. */
  readonly text: string;
}

/** Reads a reply; `told` are the lines that already stand above it. */
export function parseReply(text: string, told: readonly string[] = []): ReplyTree {
  const marks = createMarks();
  const { original } = marks;
  const isTold = isAmong(told);
  const prose = withoutTodos(withoutThinking(takeCodeBlocks(marks.escape(text), marks), marks));
  const { statuses, fixes, remainder } = parseNarrativeMarkers(isTold(prose) ? '' : prose, isTold);
  const shown = takeCode(takeTokens(remainder, marks), marks);
  return {
    statuses: statuses.map(({ summary, details }) => ({
      summary: original(summary),
      details: details.map(original),
    })),
    fixes: fixes.map(({ title, bullets }) => ({ title: original(title), bullets: bullets.map(original) })),
    blocks: toBlocks(shown, marks),
    text: original(shown),
  };
}

/** What a reply says, in one line: without its marks, its code and its tables. */
export const inOneLine = (reply: string): string =>
  parseReply(reply)
    .blocks.flatMap((block) => ('children' in block ? wordsOf(block.children) : []))
    .join(' ');

const wordsOf = (nodes: readonly Inline[]): string =>
  nodes
    .map((node) => {
      if (typeof node === 'string') return node;
      if ('children' in node) return wordsOf(node.children);
      return node.kind === 'file' ? node.path : '';
    })
    .join('');

// ---- marks

const MARK = '\uFFFC';
/** Splits a text at its marks; every second part is then the number of one. Its last sign says what it stands for. */
const MARKS = /\uFFFC(\d+)[;.]/;
const BLOCK_MARK = /^\uFFFC(\d+)\.$/;

type Marks = ReturnType<typeof createMarks>;
type Taken = Inline | CodeBlock | FileChange;

/** Keeps what is taken out of the text, each piece under the number in its mark. */
function createMarks() {
  const taken: { node: Taken; source: string }[] = [];

  /** Gives the mark to leave. */
  const take = (node: Taken, source: string, end = ';'): string =>
    `${MARK}${taken.push({ node, source }) - 1}${end}`;

  /** The text as it was before anything was taken out of it. */
  const original = (text: string): string =>
    text
      .split(MARKS)
      .map((part, at) => (at % 2 ? original(taken[Number(part)]!.source) : part))
      .join('');

  return {
    take,
    original,
    takeBlock: (node: CodeBlock | FileChange, source: string): string => take(node, source, '.'),
    nodeAt: (number: string): Taken => taken[Number(number)]!.node,
    /** Sees to it that every mark in the text is one of ours. */
    escape: (text: string): string => text.replaceAll(MARK, take(MARK, MARK)),
    /** The text of a line with everything in its place again. */
    resolve: (text: string): Inline[] =>
      text.split(MARKS).flatMap((part, at) => (at % 2 ? (taken[Number(part)]!.node as Inline) : part || [])),
  };
}

// ---- constructs, in the order in which they are taken

function takeCodeBlocks(text: string, marks: Marks): string {
  const word = /[\w+-]*/y;
  const blanks = /(?:[^\S\n]*\n)*/y;
  const parts: string[] = [];
  let done = 0;
  for (const { start, from, close, end, isOpen } of fencedBlocks(text)) {
    word.lastIndex = from;
    const language = word.exec(text)![0];
    blanks.lastIndex = from + language.length;
    const begin = blanks.lastIndex + blanks.exec(text)![0].length;
    const shown = marks.original(text.slice(begin, close));
    // Those that close it may come one by one.
    const isClosing = (ticks: string) => isOpen && ticks.length < from - start;
    const code = shown.replace(/\n[^\S\n]*(`+)$/, (line, ticks) => (isClosing(ticks) ? '' : line)).trimEnd();
    const own = unindented(code.split('\n'), indentBefore(text, start));
    const node: CodeBlock = { kind: 'code-block', language, code: own.join('\n') };
    parts.push(text.slice(done, start), marks.takeBlock(node, text.slice(start, end)));
    done = end;
  }
  return parts.join('') + text.slice(done);
}

/** The first section in which the model thinks aloud is not shown. */
function withoutThinking(text: string, marks: Marks): string {
  for (const tag of ['thought', 'thinking']) {
    const start = text.search(new RegExp(`<${tag}>`, 'i'));
    const length = start < 0 ? -1 : text.slice(start).search(new RegExp(`</${tag}>`, 'i'));
    const end = start + length + tag.length + 3;
    if (length >= 0) return text.slice(0, start) + text.slice(end);
  }
  const isThinking = (node: Taken) =>
    typeof node === 'object' && node.kind === 'code-block' && /^thinking$/i.test(node.language);
  const number = text.split(MARKS).find((part, at) => at % 2 === 1 && isThinking(marks.nodeAt(part)));
  const mark = `${MARK}${number}.`;
  return number ? text.replace(mark, '') : text;
}

/** A block that has no end stays, and so does what follows it. */
const withoutTodos = (text: string): string =>
  text.replace(/\[\[todo\]\][\s\S]*?(\[\[\/todo\]\]|$)/gi, (source, closing) => (closing ? '' : source));

function takeTokens(text: string, marks: Marks): string {
  const { original } = marks;
  const rest = text.replace(FILE_ACTION_RE, (source, action, path, added, removed) =>
    marks.takeBlock(
      {
        kind: 'change',
        action: action.toUpperCase(),
        path: original(path),
        added: Number(added),
        removed: Number(removed),
      },
      source,
    ),
  );

  // No name is longer, and no search for an end goes further.
  return rest
    .replace(/\[log:[^\]]{0,1000}\]/g, '')
    .replace(/\[\[file:([^\]\n]{0,1000})\]\]/g, (source, name) => {
      const path = original(name).trim();
      return path && marks.take({ kind: 'file', path }, source);
    });
}

/** What is in backticks is code and nothing else, so it goes first. */
const takeCode = (text: string, marks: Marks): string =>
  text.replace(/`([^`\n]+)`/g, (source, code) =>
    // Around a block of its own they say nothing.
    /\uFFFC\d+\./.test(code) ? code : marks.take({ kind: 'code', children: marks.resolve(code) }, source),
  );

/** Between words. Other stars are part of a sum, a pattern of files or a program: "2*3*4", "*.js, *.ts", "f(*a, *b)". */
const ITALIC =
  /(?<![^\s([{"'\u2018-\u201f«\u2013\u2014])\*(?=[\p{L}\d"'\u2018-\u201f\uFFFC])([^*\n]*[^\s*])\*(?=[.,;:!?]*(?:[\s)\]}"'\u2018-\u201f»\u2013\u2014]|$))/gu;

/** The rest of what a line may hold. A link shows where it leads, and leads nowhere. */
const readInline = (text: string, marks: Marks): Inline[] => {
  const sign = (text: string) => marks.take({ kind: 'sign', text: marks.original(text) }, text);
  return marks.resolve(
    text
      .replace(
        /\[([^\][\n]+)\](\([^()\s]+\))/g,
        (_, words, address) => sign('[') + words + sign(`]${address}`),
      )
      .replace(/\*\*([^*]+)\*\*/g, (source, bold) =>
        marks.take({ kind: 'bold', children: marks.resolve(bold) }, source),
      )
      .replace(ITALIC, (source, italic) =>
        marks.take({ kind: 'italic', children: marks.resolve(italic) }, source),
      ),
  );
};

// ---- blocks

const INDENT = /^[^\S\n]*/;
const QUOTE = /^(?:>[^\S\n]*)+/;
/** How those lines begin, after their indent. A sign that may still grow is none yet. */
const SIGNS: readonly (readonly [Line['kind'], RegExp])[] = [
  ['heading', /^(?:#{1,6}(?=\s|$)[^\S\n]*|#{2,6}(?=\p{L}))/u],
  ['rule', /^([-*_])(?:[^\S\n]*\1){2,}[^\S\n]*(?=\n|$)/],
  ['point', /^(?:(?:[-+*•]|\d{1,3}[.)])(?:[^\S\n]+|(?=\n))|(?:-|\d{1,3}[.)])$|\d{1,3}、)/],
];

/** Lines that belong together. */
interface Lines extends Pick<Line, 'isQuote' | 'sign'> {
  readonly kind: Line['kind'] | 'table';
  /** How far the first of them is indented. */
  readonly indent: number;
  text: string;
}

/** Puts a text into blocks that has only the marks of blocks and of what stands within lines left in it. */
function toBlocks(text: string, marks: Marks): Block[] {
  const blocks: Block[] = [];
  const depthAt = createOutline();
  let open: Lines | null = null;
  let isClose = false;
  let isLineStart = true;
  const close = () => {
    if (!open) return;
    const { kind, isQuote, indent } = open;
    const place = { depth: depthAt(indent, kind === 'point', isQuote), isClose };
    blocks.push({ ...place, ...(kind === 'table' ? tableOf(open, marks) : lineOf(open, kind, marks)) });
    open = null;
    isClose = true;
  };
  let indent = 0;
  for (const piece of text.split(/(?<=\n)|(?=\uFFFC\d+\.)|(?<=\uFFFC\d+\.)/)) {
    const block = BLOCK_MARK.exec(piece);
    const isBlank = !piece.trim();
    if (block) {
      close();
      const node = marks.nodeAt(block[1]!) as CodeBlock | FileChange;
      blocks.push({ ...node, depth: depthAt(indent), isClose });
      isClose = true;
    } else if (!isBlank) {
      const next = readLine(piece, isLineStart);
      if (open && goesOn(open, next)) open.text += piece;
      else {
        close();
        open = next;
      }
    } else if (isLineStart && piece.endsWith('\n')) {
      close();
      isClose = false;
    }
    indent = isBlank ? widthOf(piece) : 0;
    isLineStart = piece.endsWith('\n');
  }
  close();
  return blocks;
}

const widthOf = (indent: string): number => indent.replaceAll('\t', '    ').length;

/** Says in how many points of a list a line stands, by how far it is indented against those before it. */
function createOutline() {
  const points: number[] = [];
  let wasQuoted = false;
  return (indent: number, isPoint = false, isQuoted = false): number => {
    if (isQuoted !== wasQuoted) points.length = 0;
    wasQuoted = isQuoted;
    while (points.length && indent < points.at(-1)! + 2) points.pop();
    return isPoint ? points.push(indent) - 1 : points.length;
  };
}

/** What the line begins; behind a block in the same line it is text, whatever it looks like. */
function readLine(line: string, isLineStart: boolean): Lines {
  const blanks = INDENT.exec(line)![0];
  // Its indent may be all that a drawing in plain text has.
  const plain: Lines = { kind: 'paragraph', indent: widthOf(blanks), isQuote: false, sign: '', text: line };
  if (!isLineStart) return plain;
  const said = line.slice(blanks.length);
  const quote = QUOTE.exec(said)?.[0] ?? '';
  const text = said.slice(quote.length);
  const start = { indent: plain.indent + quote.length, isQuote: quote !== '' };
  if (!quote && text.startsWith('|')) return { ...start, kind: 'table', sign: '', text };
  for (const [kind, pattern] of SIGNS) {
    const sign = pattern.exec(text)?.[0];
    if (sign) return { ...start, kind, sign: kind === 'point' ? sign : '', text: text.slice(sign.length) };
  }
  return quote ? { ...start, kind: 'paragraph', sign: '', text } : plain;
}

/** Whether a line only goes on with what stands above it. */
function goesOn(open: Lines, next: Lines): boolean {
  if (open.isQuote || next.isQuote) return false;
  if (open.kind === 'point') return next.kind === 'paragraph' && next.indent >= open.indent + 2;
  return open.kind === next.kind && (next.kind === 'paragraph' || next.kind === 'table');
}

const lineOf = ({ isQuote, sign, text }: Lines, kind: Line['kind'], marks: Marks): Line => ({
  kind,
  isQuote,
  sign,
  children: readInline(text.trimEnd(), marks),
});

function tableOf({ text }: Lines, marks: Marks): Table {
  const lines = text.trimEnd().split('\n').map(cellsIn);
  const hasHead = isRule(lines[1]);
  return {
    kind: 'table',
    rows: lines
      .filter((cells) => !isRule(cells))
      .map((cells) => cells.map((cell) => withoutEscapes(readInline(cell, marks)))),
    hasHead,
    aligns: hasHead ? lines[1]!.map(alignOf) : [],
  };
}

/** Dashes that only part the head from the rest. */
const isRule = (cells: readonly string[] = []): boolean =>
  cells.some((cell) => cell.includes('-')) && cells.every((cell) => /^[\s:-]*$/.test(cell));

const cellsIn = (line: string): string[] =>
  line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim());

/** The "\" before a bar only says that no cell ends there, in code too. */
const withoutEscapes = (nodes: readonly Inline[]): Inline[] =>
  nodes.map((node) => {
    if (typeof node === 'string') return node.replaceAll('\\|', '|');
    return 'children' in node ? { ...node, children: withoutEscapes(node.children) } : node;
  });

function alignOf(rule: string): Align {
  if (!rule.endsWith(':')) return 'start';
  return rule.startsWith(':') ? 'center' : 'end';
}
