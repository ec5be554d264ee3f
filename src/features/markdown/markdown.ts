/**
 * Markdown as HTML: a plain dialect that goes line by line. Of the text nothing but the marks below becomes markup,
 * and a link that would run something leads nowhere.
 */
import { escapeMarkup, finder } from '../../text.ts';

export const isMarkdownPath = (path: string): boolean => /\.(md|markdown|mdx)$/i.test(path);

/** What a site's generator reads of a page stands before its text. */
const FRONT_MATTER = /^---\n([\w-]+:.*?)\n---(?=\n|$)/s;

/** Quotes in quotes, beyond which their marks stay text. */
const DEEPEST_QUOTE = 24;

export function renderMarkdownToHtml(text: string, depth = 0): string {
  if (!text.trim()) return depth ? '' : '<p class="md-empty">Nothing to preview</p>';
  const plain = text.replaceAll('\r\n', '\n').replaceAll('\0', '\uFFFD');
  const lines = (depth ? plain : plain.replace(FRONT_MATTER, '```yaml\n$1\n```')).split('\n');
  const blocks: string[] = [];
  for (let at = 0; at < lines.length; ) {
    const block = readBlock(lines, at, depth);
    if (block.html) blocks.push(block.html);
    at = block.end;
  }
  return blocks.join('\n');
}

// ---- blocks

interface Block {
  readonly html: string;
  /** The line behind it. */
  readonly end: number;
}

const FENCE = '```';
const HEADING = /^(#{1,6})\s+(.+)$/s;
const RULE = /^(-{3,}|\*{3,}|_{3,})$/;
const QUOTE = /^>\s?/;
const BULLET = /^[-*+]\s+/;
const TASK = /^[-*+]\s+\[([ xX])\]\s+(.+)$/s;
const NUMBER = /^\d+\.\s+/;
const TABLE_LINE = /^\|?[ :-]+\|[ :|-]+$/;

function readBlock(lines: readonly string[], at: number, depth: number): Block {
  const line = lines[at]!.trim();
  /** The trimmed lines from here on for which `belongs` holds; the first does in any case. */
  const take = (belongs: (line: string, at: number) => boolean) => {
    let end = at + 1;
    while (end < lines.length && belongs(lines[end]!.trim(), end)) end++;
    return { taken: lines.slice(at, end).map((each) => each.trim()), end };
  };
  const list = (tag: 'ul' | 'ol', mark: RegExp) => {
    const { taken, end } = take((next) => mark.test(next));
    const items = taken.map((item) => `<li>${renderInline(item.replace(mark, ''))}</li>`);
    // "12. November" is a date.
    const first = Number.parseInt(taken[0]!, 10);
    return { html: `<${tag}${first > 1 ? ` start="${first}"` : ''}>${items.join('')}</${tag}>`, end };
  };

  if (!line) return { html: '', end: at + 1 };
  if (line.startsWith(FENCE)) return readCode(lines, at);
  const [, level, title] = HEADING.exec(line) ?? [];
  if (level) return { html: `<h${level.length}>${renderInline(title!)}</h${level.length}>`, end: at + 1 };
  if (RULE.test(line)) return { html: '<hr>', end: at + 1 };
  if (QUOTE.test(line)) {
    const { taken, end } = take((next) => QUOTE.test(next));
    const quoted = taken.map((each) => each.replace(QUOTE, ''));
    const isDeepest = depth >= DEEPEST_QUOTE;
    const body = isDeepest
      ? renderInline(quoted.join(' '))
      : renderMarkdownToHtml(quoted.join('\n'), depth + 1);
    return { html: `<blockquote>${body}</blockquote>`, end };
  }
  if (isTable(lines, at)) {
    const { taken, end } = take((next) => next.includes('|'));
    return { html: renderTable(taken[0]!, taken.slice(2)), end };
  }
  if (TASK.test(line)) {
    const { taken, end } = take((next) => TASK.test(next));
    return { html: `<ul class="md-task-list">${taken.map(renderTask).join('')}</ul>`, end };
  }
  if (BULLET.test(line)) return list('ul', BULLET);
  if (NUMBER.test(line)) return list('ol', NUMBER);
  const { taken, end } = take((next, place) => next !== '' && !endsParagraph(lines, next, place));
  return { html: `<p>${renderInline(taken.join(' '))}</p>`, end };
}

const endsParagraph = (lines: readonly string[], line: string, at: number): boolean =>
  line.startsWith(FENCE) ||
  [HEADING, BULLET, NUMBER, QUOTE].some((mark) => mark.test(line)) ||
  isTable(lines, at);

const isTable = (lines: readonly string[], at: number): boolean =>
  lines[at]!.includes('|') && TABLE_LINE.test(lines[at + 1]?.trim() ?? '');

/** Without its closing line it goes on to the end. Fewer backticks than those that open it are code. */
function readCode(lines: readonly string[], at: number): Block {
  const [, ticks = '', said = ''] = /^(`+)(.*)/.exec(lines[at]!.trim()) ?? [];
  let end = at + 1;
  while (end < lines.length && lines[end]!.trim() !== ticks) end++;
  const language = escapeMarkup(said.trim()) || 'text';
  const code = escapeMarkup(lines.slice(at + 1, end).join('\n'));
  const html = `<div class="md-code-block"><div class="md-code-head">${language}</div><pre><code>${code}</code></pre></div>`;
  return { html, end: end + 1 };
}

function renderTable(head: string, rows: readonly string[]): string {
  const row = (line: string, tag: 'th' | 'td') => {
    // An empty cell keeps its column.
    const cells = line.replace(/^\|/, '').replace(/\|$/, '').split('|');
    return `<tr>${cells.map((cell) => `<${tag}>${renderInline(cell.trim())}</${tag}>`).join('')}</tr>`;
  };
  const body = rows.map((line) => row(line, 'td')).join('');
  return `<div class="md-table-wrap"><table class="md-table"><thead>${row(head, 'th')}</thead><tbody>${body}</tbody></table></div>`;
}

function renderTask(line: string): string {
  const [, box = '', text = ''] = TASK.exec(line) ?? [];
  const isDone = box !== ' ';
  const mark = `<span class="md-task-box">${isDone ? '✓' : ''}</span>`;
  return `<li class="md-task${isDone ? ' md-task--done' : ''}">${mark}<span>${renderInline(text)}</span></li>`;
}

// ---- within a line

/** What is done is taken out of the text and leaves its number there: no later rule reads it again. */
function renderInline(text: string): string {
  const done: { readonly html: string; readonly source: string }[] = [];
  const keep = (html: string, source: string) => `\0${done.push({ html, source }) - 1}\0`;
  const withIts = (part: 'html' | 'source', rest: string) =>
    rest.replace(/\0(\d+)\0/g, (_, number) => done[number]![part]);
  const asWritten = (rest: string) => withIts('source', rest);

  let rest = escapeMarkup(text);
  rest = rest.replace(/`([^`]+)`/g, (source, code) =>
    keep(`<code class="md-inline-code">${code}</code>`, source),
  );
  rest = replaceLinks(rest, '![', (label, address, source) => {
    const html = `<img class="md-image" src="${asWritten(address)}" alt="${asWritten(label)}" loading="lazy">`;
    return keep(html, asWritten(source));
  });
  rest = replaceLinks(rest, '[', (label, address, source) => {
    const target = asWritten(address);
    const leads = isHarmless(target) ? ` href="${target}" target="_blank" rel="noopener noreferrer"` : '';
    return keep(`<a class="md-link"${leads}>${withIts('html', emphasise(label))}</a>`, asWritten(source));
  });
  return withIts('html', emphasise(rest));
}

/** Other stars are signs of the text: "5 * 3 * 2", "x**2 + y**2", "Leser*innen und Hörer*innen". Letters without a case may need no blank. */
const between = (stars: string): RegExp => {
  const marked = `${stars}(?!\\s)([^*]+)(?<!\\s)${stars}`;
  return new RegExp(`(?<![\\p{LC}\\p{N}])${marked}|${marked}(?![\\p{LC}\\p{N}])`, 'gu');
};
const STRONG = between('\\*\\*');
const EMPHASIS = between('(?<!\\*)\\*(?!\\*)');

const emphasise = (text: string): string =>
  text
    .replace(STRONG, '<strong>$1$2</strong>')
    .replace(EMPHASIS, '<em>$1$2</em>')
    .replace(/__([^_]+)__/g, '<strong>$1</strong>')
    .replace(/_([^_]+)_/g, '<em>$1</em>');

/** "wiki/Queue_(data_type)" */
const WITH_BRACKETS = /(?:[^()\s]*\([^()\s]*\))+[^()\s]*(?=\))/y;
/** `[label](address "title")` */
const TITLE = /\s&quot;/;

/** Puts something else in the place of each `[label](address)`. */
function replaceLinks(
  text: string,
  opening: '[' | '![',
  write: (label: string, address: string, source: string) => string,
): string {
  const labelEnd = finder(text, ']');
  const addressEnd = finder(text, ')');
  const parts: string[] = [];
  let written = 0;
  for (let at = text.indexOf(opening); at >= 0; at = text.indexOf(opening, Math.max(at + 1, written))) {
    const from = at + opening.length;
    const middle = labelEnd(from);
    if (text[middle + 1] !== '(' || (opening === '[' && middle === from)) continue;
    WITH_BRACKETS.lastIndex = middle + 2;
    const end = WITH_BRACKETS.test(text) ? WITH_BRACKETS.lastIndex : addressEnd(middle + 2);
    if (end === Number.POSITIVE_INFINITY || end === middle + 2) continue;
    const label = text.slice(from, middle);
    const [address = ''] = text.slice(middle + 2, end).split(TITLE, 1);
    parts.push(text.slice(written, at), write(label, address, text.slice(at, end + 1)));
    written = end + 1;
  }
  return parts.join('') + text.slice(written);
}

/** An address of the web or of a mailbox, or one within the folder. */
const isHarmless = (address: string): boolean =>
  URL.canParse(address, 'http://folder/') &&
  /^(https?|mailto):$/.test(new URL(address, 'http://folder/').protocol);
