/**
 * What a person selects in replies and copies is their text as it came, with all its marks and blanks, however it is set.
 *
 * The page says where its pieces stand in that text: `data-at` is where one begins, `data-length` how much of the text an
 * element is that shows something else. Everything else is as long as its characters, and the marks that do not show.
 */

/** By element, the text that it shows. */
const shown = new WeakMap<Element, string>();

/** For the element that draws a reply's blocks. */
export const showsReply = (text: string) => (element: Element | null) =>
  void (element && shown.set(element, text));

/** How long the marks are, on either side, that an element takes the place of. */
const MARKS: Partial<Record<string, number>> = { STRONG: 2, EM: 1, CODE: 1 };

/** Answers a copy in `root`; what is no reply is copied as the browser would. */
export function copyAsItCame(event: ClipboardEvent, root: Element): void {
  const selection = getSelection();
  if (!selection?.rangeCount || selection.isCollapsed) return;
  const range = selection.getRangeAt(0);
  // Code shows as it came.
  if (parentOf(range.commonAncestorContainer).closest('.code-block')) return;
  const touched = [...root.querySelectorAll('.reply-blocks')].flatMap((reply) => touchedBlocks(reply, range));
  if (!touched.length) return;
  const text = withOthers(selection, range, touched);
  if (!text) return;
  event.clipboardData!.setData('text/plain', text);
  event.preventDefault();
}

interface Touched {
  readonly text: string;
  readonly first: Element;
  readonly last: Element;
}

/** What is selected of a reply, if anything is. */
function touchedBlocks(reply: Element, range: Range): Touched[] {
  if (!range.intersectsNode(reply)) return [];
  const blocks = [...reply.children].filter((block) => range.intersectsNode(block) && isAt(block));
  // A triple click ends where the next block begins.
  if (blocks.length > 1 && endsBefore(range, blocks.at(-1)!)) blocks.pop();
  const first = blocks[0];
  const last = blocks.at(-1);
  if (!first || !last) return [];
  const from = first.contains(range.startContainer) ? placeOf(range, true) : atOf(first);
  const to = last.contains(range.endContainer) ? placeOf(range, false) : atOf(last) + lengthOf(last);
  return from < to ? [{ text: shown.get(reply)!.slice(from, to), first, last }] : [];
}

function endsBefore(range: Range, block: Element): boolean {
  const part = range.cloneRange();
  // The caption above code is no part of the reply.
  part.setStart(block.querySelector('pre') ?? block, 0);
  return part.toString() === '';
}

/** The replies' texts with what else is selected before, between and after them. */
function withOthers(selection: Selection, range: Range, replies: readonly Touched[]): string {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const parts: string[] = [];
  const rest = range.cloneRange();
  const add = (part: Range) => {
    // Only of what is selected the browser says how it reads.
    selection.removeAllRanges();
    selection.addRange(part);
    parts.push(selection.toString().trim());
  };
  for (const { text, first, last } of replies) {
    if (!first.contains(rest.startContainer)) {
      const before = rest.cloneRange();
      before.setEndBefore(first);
      add(before);
    }
    parts.push(text);
    if (last.contains(range.endContainer)) rest.collapse(false);
    else rest.setStartAfter(last);
  }
  if (!rest.collapsed) add(rest);
  selection.setBaseAndExtent(anchorNode!, anchorOffset, focusNode!, focusOffset);
  return parts.filter(Boolean).join('\n\n');
}

const parentOf = (node: Node): Element => (node instanceof Element ? node : node.parentElement!);
const isAt = (element: Element): boolean => element.hasAttribute('data-at');
const atOf = (element: Element): number => Number(element.getAttribute('data-at'));

/** How much of the reply's text a piece of the page is. */
function lengthOf(node: Node): number {
  if (!(node instanceof Element)) return node.textContent!.length;
  const length = node.getAttribute('data-length');
  if (length) return Number(length);
  const row = node.tagName === 'TR' ? null : [...node.querySelectorAll('tr')].at(-1);
  if (row) return atOf(row) + lengthOf(row) - atOf(node);
  return sum([...node.childNodes]) + 2 * marksOf(node);
}

const sum = (nodes: readonly Node[]): number => nodes.reduce((total, node) => total + lengthOf(node), 0);
const marksOf = (element: Element): number => (isAt(element) ? 0 : (MARKS[element.tagName] ?? 0));

/** Where an end of the selection stands in the reply's text. */
function placeOf(range: Range, isStart: boolean): number {
  const other = isStart ? range.endContainer : range.startContainer;
  const isAllOf = (element: Element, isEdge: boolean) => isEdge && !element.contains(other);
  let [node, place] = isStart
    ? innermost(range.startContainer, range.startOffset)
    : innermost(range.endContainer, range.endOffset);
  for (; ; node = node.parentNode!) {
    if (node instanceof Element) {
      const length = lengthOf(node);
      const marks = marksOf(node);
      const isEdge = isStart
        ? place <= unseen(node, true)
        : place >= length - 2 * marks - unseen(node, false);
      // With all that stands in an element, and more, its marks are selected too.
      if (node.hasAttribute('data-length') || isAllOf(node, isEdge)) place = isStart ? 0 : length;
      else place += marks;
      if (isAt(node)) {
        const around = node.parentElement!.closest('[data-length]');
        if (around && isAllOf(around, isEdge)) return atOf(around) + (isStart ? 0 : lengthOf(around));
        return atOf(node) + place;
      }
    }
    place += sum(before(node));
  }
}

/** How much at the edge of an element does not show, so that no selection begins or ends before it. */
function unseen(element: Element, isStart: boolean): number {
  const text = element.textContent!;
  if (isStart) return text.search(element.closest('td, tr') ? /[^\s|]|$/ : /[^\s>]|$/);
  return element.matches('tr') ? /[\s|]*$/.exec(text)![0].length : 0;
}

/** A place between elements as one within the text beside it. */
function innermost(node: Node, offset: number): [node: Node, offset: number] {
  if (!(node instanceof Element) || !node.lastChild) return [node, offset];
  const next = node.childNodes[offset];
  return next ? innermost(next, 0) : innermost(node.lastChild, endOf(node.lastChild));
}

const endOf = (node: Node): number =>
  node instanceof Element ? node.childNodes.length : node.textContent!.length;

function before(node: Node): Node[] {
  const nodes: Node[] = [];
  for (let at = node.previousSibling; at; at = at.previousSibling) nodes.push(at);
  return nodes;
}
