/**
 * Finds whole files in a reply's Markdown: a heading or a label that names the file and a fenced block with
 * its text. Used when a reply carries nothing else that could be applied.
 */
import type { FileActionRecord } from './actions.ts';

type FileBlock = FileActionRecord & { type: 'create_file'; path: string; content: string };

/** One `create_file` a path. The forms are tried in the order of `FORMS`; the first block of a path wins. */
export function extractAiCreateFileActionsFromResponse(reply: string): FileBlock[] {
  const found = new Map<string, FileBlock>();
  const markdown = readMarkdown(reply);
  for (const form of FORMS) {
    for (const { path: name, body } of form(markdown)) {
      const path = cleanPath(name);
      if (found.has(path) || !body.trim()) continue;
      if (!isPathLike(path) || path.toLowerCase().includes('project tree')) continue;
      found.set(path, { type: 'create_file', path, content: body });
    }
  }
  return [...found.values()];
}

interface Candidate {
  path: string;
  body: string;
}

/** From an opening fence to the nearest fence after it. */
interface Block {
  open: number;
  close: number;
  /** Null when more than a language stands behind the opening fence. */
  body: string | null;
}

/** A line outside all blocks that is not blank. */
interface Line {
  text: string;
  start: number;
  end: number;
}

interface Markdown {
  text: string;
  lines: Line[];
  blocks: Block[];
}

const FENCE = '```';
const HEADING = /^\s{0,3}#{1,6}\s*([^#\s][^#]*)$/;
const LABEL = /^\s*(?:file|filepath|path)\s*:(.+)$/i;
const SEGMENT = /^\s*(?:[-*]\s*)?(?:file|path)\s*[:=-](.+)$/i;

/** Every way in which a reply names a file and gives its text. */
const FORMS: readonly ((markdown: Markdown) => Candidate[])[] = [
  (markdown) => blocksUnder(HEADING, markdown),
  (markdown) => blocksUnder(LABEL, markdown),
  blocksNamedByTheirFence,
  blocksInSegments,
  sectionsWithoutBlock,
];

/** A comment or a setting inside a code block is no heading and no label, so those lines are left out. */
function readMarkdown(text: string): Markdown {
  const blocks = readBlocks(text);
  const lines: Line[] = [];
  let next = 0;
  for (let start = 0; start <= text.length; ) {
    const lineBreak = text.indexOf('\n', start);
    const end = lineBreak < 0 ? text.length : lineBreak;
    while (next < blocks.length && blocks[next]!.close < start) next += 1;
    const isCode = next < blocks.length && blocks[next]!.open < start && start < blocks[next]!.close;
    const line = text.slice(start, end).trimEnd();
    if (!isCode && line) lines.push({ text: line, start, end });
    start = end + 1;
  }
  return { text, lines, blocks };
}

function readBlocks(text: string): Block[] {
  const blocks: Block[] = [];
  const openingLine = /[^\S\n]*[\w.+-]*[^\S\n]*\n/y;
  for (let open = text.indexOf(FENCE); open >= 0; ) {
    const inside = open + FENCE.length;
    const end = text.indexOf(FENCE, inside);
    openingLine.lastIndex = inside;
    const body = end >= 0 && openingLine.test(text) ? text.slice(openingLine.lastIndex, end) : null;
    // A reply that was cut off ends inside its last block.
    blocks.push({ open, close: end < 0 ? text.length + 1 : end, body });
    open = end < 0 ? -1 : text.indexOf(FENCE, end + FENCE.length);
  }
  return blocks;
}

function blocksUnder(title: RegExp, { lines, blocks }: Markdown): Candidate[] {
  const byStart = new Map(blocks.map((block) => [block.open, block]));
  return lines.flatMap((line, index) => {
    const path = title.exec(line.text)?.[1]?.trim();
    if (!path) return [];
    const next = lines[index + 1];
    const block = next && byStart.get(next.start + next.text.search(/\S/));
    return block?.body ? { path, body: block.body } : [];
  });
}

function blocksNamedByTheirFence({ text, blocks }: Markdown): Candidate[] {
  const fileName = /\s*([\w.+/-]+\.[a-z0-9]{1,8})\s*?\n/iy;
  return blocks.flatMap(({ open, close }) => {
    fileName.lastIndex = open + FENCE.length;
    const path = close < text.length ? fileName.exec(text)?.[1] : undefined;
    return path ? { path, body: text.slice(fileName.lastIndex, close) } : [];
  });
}

/** A file's label, then anything, then its block. */
function blocksInSegments({ text, lines, blocks }: Markdown): Candidate[] {
  const labels = lines.flatMap(({ text, end }) => {
    const path = SEGMENT.exec(text)?.[1]?.trim();
    return path ? { path, end } : [];
  });
  let next = 0;
  return labels.flatMap(({ path, end }, index) => {
    const until = labels[index + 1]?.end ?? text.length;
    while (next < blocks.length && (blocks[next]!.open < end || blocks[next]!.body === null)) next += 1;
    const block = blocks[next];
    return block?.body && block.open < until ? { path, body: block.body } : [];
  });
}

/** A heading that names a file over plain text. */
function sectionsWithoutBlock({ text, lines }: Markdown): Candidate[] {
  const headings = lines.flatMap(({ text, start, end }) => {
    const path = HEADING.exec(text)?.[1]?.trim();
    return path ? { path, start, end } : [];
  });
  return headings.flatMap(({ path, end }, index) => {
    const body = text.slice(end, headings[index + 1]?.start ?? text.length).trim();
    return body.startsWith(FENCE) ? [] : { path, body };
  });
}

const cleanPath = (name: string): string =>
  name
    .trim()
    .replace(/^`/, '')
    .replace(/`$/, '')
    .replace(/^[-*]\s+/, '')
    .replace(/^#+\s*/, '');

/** A name with a slash in it, or with an extension. */
const isPathLike = (name: string): boolean =>
  /[/\\]|\.[a-z0-9]{1,8}$/i.test(name.trim().replace(/^`|`$/g, ''));
