/**
 * The markup of replies, read into a tree. It is a dialect of its own: code, bold, the word "Plan" as a heading,
 * and tokens that name files. Lists, links and other headings stay the characters that they are.
 *
 * One construct after the other is taken out of the text and leaves a mark in its place, so that nothing inside
 * it is read again. Every search goes forward only: the time grows with the length of the text, whatever it is.
 */
import { finder } from '../../text.ts';
import { FILE_ACTION_RE, type FileActionKind } from '../changes/reply-markup.ts';
import { type Narrative, parseNarrativeMarkers } from './narrative.ts';
import { stripLiveTalkEchoFromText } from './progress.ts';

export type Inline =
  | string
  | { readonly kind: 'code' | 'bold'; readonly children: readonly Inline[] }
  /** A file that can be opened. */
  | { readonly kind: 'file'; readonly path: string }
  | Block;

export type Block =
  | { readonly kind: 'paragraph'; readonly children: readonly Inline[] }
  | { readonly kind: 'plan' }
  | { readonly kind: 'code-block'; readonly language: string; readonly code: string }
  /** A file that the reply changes. */
  | {
      readonly kind: 'change';
      readonly action: FileActionKind;
      readonly path: string;
      readonly added: number;
      readonly removed: number;
    }
  | { readonly kind: 'group'; readonly label: string; readonly paths: readonly string[] };

export interface ReplyTree extends Pick<Narrative, 'statuses' | 'fixes'> {
  readonly blocks: readonly Block[];
}

/** Reads a reply; `told` are the lines that already stand above it. */
export function parseReply(text: string, told: readonly string[] = []): ReplyTree {
  const marks = createMarks();
  const prose = withoutThinking(takeCodeBlocks(marks.escape(text), marks), marks);
  const { statuses, fixes, remainder } = parseNarrativeMarkers(stripLiveTalkEchoFromText(prose, told));
  const { original } = marks;
  return {
    statuses: statuses.map(({ summary, details }) => ({
      summary: original(summary),
      details: details.map(original),
    })),
    fixes: fixes.map(({ title, bullets }) => ({ title: original(title), bullets: bullets.map(original) })),
    blocks: toBlocks(marks.resolve(takeInline(takeTokens(remainder, marks), marks))),
  };
}

// ---- marks

const MARK = '\uFFFC';
/** Splits a text at its marks; every second part is then the number of one. */
const MARKS = /\uFFFC(\d+);/;

type Marks = ReturnType<typeof createMarks>;

/** Keeps what is taken out of the text, each piece under the number in its mark. */
function createMarks() {
  const taken: { node: Inline | null; source: string }[] = [];

  /** Gives the mark to leave. A null node shows as nothing. */
  const take = (node: Inline | null, source: string): string => `${MARK}${taken.push({ node, source }) - 1};`;

  /** The text as it was before anything was taken out of it. */
  const original = (text: string): string =>
    text
      .split(MARKS)
      .map((part, at) => (at % 2 ? original(taken[Number(part)]!.source) : part))
      .join('');

  return {
    take,
    original,
    nodeAt: (number: string): Inline | null => taken[Number(number)]!.node,
    /** Sees to it that every mark in the text is one of ours. */
    escape: (text: string): string => (text.includes(MARK) ? text.replaceAll(MARK, take(MARK, MARK)) : text),
    /** The text with everything in its place again. */
    resolve: (text: string): Inline[] =>
      text.split(MARKS).flatMap((part, at) => (at % 2 ? (taken[Number(part)]!.node ?? []) : part || [])),
  };
}

/**
 * Takes out every construct that begins with `opening`. `read` gets the place behind it and gives what stands
 * there and where it ends, or null when it is no such construct after all.
 */
function takeEach(
  text: string,
  opening: string,
  marks: Marks,
  read: (from: number) => { node: Inline | null; end: number } | null,
): string {
  const parts: string[] = [];
  let done = 0;
  for (let at = text.indexOf(opening); at >= 0; ) {
    const found = read(at + opening.length);
    if (found) {
      parts.push(text.slice(done, at), marks.take(found.node, text.slice(at, found.end)));
      done = found.end;
    }
    at = text.indexOf(opening, found ? found.end : at + 1);
  }
  return parts.join('') + text.slice(done);
}

// ---- constructs, in the order in which they are taken

const FENCE = '```';

function takeCodeBlocks(text: string, marks: Marks): string {
  const word = /[\w+-]*/y;
  return takeEach(text, FENCE, marks, (from) => {
    const end = text.indexOf(FENCE, from);
    if (end < 0) return null;
    word.lastIndex = from;
    const language = word.exec(text)![0];
    const code = marks.original(text.slice(from + language.length, end));
    const shown = code.replace(/^(?:[^\S\n]*\n)+/, '').trimEnd();
    return { node: { kind: 'code-block', language, code: shown }, end: end + FENCE.length };
  });
}

/** The first section in which the model thinks aloud is not shown. */
function withoutThinking(text: string, marks: Marks): string {
  for (const tag of ['thought', 'thinking']) {
    const start = text.search(new RegExp(`<${tag}>`, 'i'));
    const length = start < 0 ? -1 : text.slice(start).search(new RegExp(`</${tag}>`, 'i'));
    if (length >= 0) return (text.slice(0, start) + text.slice(start + length + tag.length + 3)).trim();
  }
  const isThinking = (node: Inline | null) =>
    typeof node === 'object' && node?.kind === 'code-block' && /^thinking$/i.test(node.language);
  const parts = text.split(MARKS);
  const at = parts.findIndex((part, index) => index % 2 === 1 && isThinking(marks.nodeAt(part)));
  return at < 0 ? text : text.replace(`${MARK}${parts[at]};`, '').trim();
}

function takeTokens(text: string, marks: Marks): string {
  const { original } = marks;
  let rest = text.replace(FILE_ACTION_RE, (source, action, path, added, removed) =>
    marks.take(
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

  const logEnd = finder(rest, ']');
  rest = takeEach(rest, '[log:', marks, (from) => {
    const end = logEnd(from);
    return end < Number.POSITIVE_INFINITY ? { node: null, end: end + 1 } : null;
  });

  const titleEnd = finder(rest, '|');
  const stepEnd = finder(rest, ']]');
  const steps = rest;
  const number = /\d+\|/y;
  rest = takeEach(rest, '[[step:', marks, (from) => {
    number.lastIndex = from;
    if (!number.test(steps)) return null;
    const body = titleEnd(number.lastIndex) + 1;
    const end = stepEnd(body);
    if (end === Number.POSITIVE_INFINITY) return null;
    return {
      node: { kind: 'paragraph', children: marks.resolve(steps.slice(body, end).trim()) },
      end: end + 2,
    };
  });

  const labelEnd = finder(rest, '|');
  const noLabel = finder(rest, ']');
  const groupEnd = finder(rest, ']]');
  const groups = rest;
  rest = takeEach(rest, '[[group:', marks, (from) => {
    const bar = labelEnd(from);
    const end = groupEnd(bar);
    if (noLabel(from) < bar || end === Number.POSITIVE_INFINITY) return null;
    const paths = original(groups.slice(bar + 1, end))
      .split('||')
      .map((path) => path.trim())
      .filter(Boolean);
    const label = original(groups.slice(from, bar)).trim() || 'Files';
    return { node: paths.length ? { kind: 'group', label, paths } : null, end: end + 2 };
  });

  const pathEnd = finder(rest, ']');
  const files = rest;
  return takeEach(rest, '[[file:', marks, (from) => {
    const end = pathEnd(from);
    if (files[end + 1] !== ']') return null;
    const path = original(files.slice(from, end)).trim();
    return { node: path ? { kind: 'file', path } : null, end: end + 2 };
  });
}

/** What is in backticks is code and nothing else, so it goes first. */
const takeInline = (text: string, marks: Marks): string =>
  text
    .replace(/`([^`\n]+)`/g, (source, code) =>
      marks.take({ kind: 'code', children: marks.resolve(code) }, source),
    )
    .replace(/(?<!#)###[^\S\n]*Plan\b/gi, (source) => marks.take({ kind: 'plan' }, source))
    .replace(/\*\*([^*]+)\*\*/g, (source, bold) =>
      marks.take({ kind: 'bold', children: marks.resolve(bold) }, source),
    );

// ---- blocks

const INLINE: readonly string[] = ['code', 'bold', 'file'];

const isBlock = (node: Inline): node is Block => typeof node === 'object' && !INLINE.includes(node.kind);

/** Puts what stands between blocks and blank lines into paragraphs. */
function toBlocks(nodes: readonly Inline[]): Block[] {
  const blocks: Block[] = [];
  let paragraph: Inline[] = [];
  const close = () => {
    const children = trimmed(paragraph);
    if (children.length) blocks.push({ kind: 'paragraph', children });
    paragraph = [];
  };
  for (const node of nodes) {
    if (isBlock(node)) {
      close();
      blocks.push(node);
    } else if (typeof node === 'string') {
      const [first, ...more] = node.split(/\n\s*\n/);
      paragraph.push(first!);
      for (const text of more) {
        close();
        paragraph.push(text);
      }
    } else paragraph.push(node);
  }
  close();
  return blocks;
}

/** Without the line breaks and blanks at either end that the paragraph's own space takes the place of. */
function trimmed(nodes: readonly Inline[]): Inline[] {
  const last = nodes.length - 1;
  return nodes
    .map((node, at) => {
      if (typeof node !== 'string') return node;
      const begun = at === 0 ? node.replace(/^\s*\n/, '') : node;
      return at === last ? begun.trimEnd() : begun;
    })
    .filter((node) => node !== '');
}
