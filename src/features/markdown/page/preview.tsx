/** A Markdown file as it reads. It follows the text that is typed and keeps its place in it. */
import './preview.css';
import { effect } from '@preact/signals';
import type { TargetedMouseEvent } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { decoded } from '../../../text.ts';
import { isText, openStoredList, pushUniqueHistory } from '../../../ui/stored-list.ts';
import { type OpenDocument, openFileByPath } from '../../editor/page/documents.ts';
import { focusEditor } from '../../editor/page/go-to.ts';
import { leavePlace } from '../../editor/page/visits.ts';
import { openOutside } from '../../preview/page/preview.ts';
import { showStatus } from '../../status/page/status.ts';
import { chordText } from '../../workbench/page/commands.ts';
import { folder } from '../../workspace/page/folder.ts';
import { dirname, isSamePath } from '../../workspace/paths.ts';
import { isMarkdownPath, renderMarkdownToHtml } from '../markdown.ts';
import { openColours } from './code.ts';
import { addressIn, FOLDER, pathOf } from './links.ts';
import { activeMarkdown, setMode } from './mode.ts';

/** How long after the last key the preview follows, in ms. */
const FOLLOWS_AFTER = 120;

/** Where each document was left: how far down, in px, or the heading that a link asked for. */
const places = new WeakMap<OpenDocument, number | string>();

/**
 * Whose pictures show. A server hears from whoever loads one, also what a stranger has put into its address: the person
 * decides once for each.
 */
const servers = openStoredList('kuv_ide_picture_servers', isText);
const MOST_SERVERS = 200;

/** How often pictures were looked for: at an address that it knows, the engine shows what stood there before. */
let looks = 0;

export function MarkdownPreview() {
  const document = activeMarkdown.value;
  return document ? <Article key={document.id} document={document} /> : null;
}

function Article({ document }: { document: OpenDocument }) {
  const article = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const element = article.current!;
    const scroller = element.parentElement!;
    let site = '';
    let look = ++looks;
    const colourCode = openColours();
    const leadIn = (within: ParentNode) => leadToFiles(within, document, site, look);
    const show = () => {
      const template = window.document.createElement('template');
      template.innerHTML = renderMarkdownToHtml(document.read());
      // The engine looks for the direction of a block anew with each row that goes.
      for (const table of template.content.querySelectorAll('table')) shorten(table, leadIn);
      for (const block of template.content.children) (block as HTMLElement).dir = 'auto';
      leadIn(template.content);
      colourCode(template.content);
      showBlocks(element, [...template.content.children]);
    };
    const stopFollowing = servers.now.subscribe(show);
    void desktopIDE.serveFolder({}).then((answer) => {
      if (!answer.ok || !element.isConnected) return;
      site = answer.origin;
      leadIn(element);
    });
    // Who runs a script again and again looks here for what it has drawn.
    const stopHearing = desktopIDE.onFilesChanged(({ folders }) => {
      const isChanged = ({ dataset: { file } }: HTMLImageElement) =>
        file !== undefined && folders.some((path) => isSamePath(path, dirname(pathOf({ pathname: file }))));
      if (![...element.querySelectorAll('img')].some(isChanged)) return;
      look = ++looks;
      leadIn(element);
    });
    const place = places.get(document);
    if (typeof place === 'string') goToHeading(element, place);
    else scroller.scrollTop = place ?? 0;

    const remember = () => places.set(document, scroller.scrollTop);
    scroller.addEventListener('scroll', remember);
    scroller.addEventListener('keydown', tellWhoWrites);
    let shown = document.edits.peek();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = effect(() => {
      if (document.edits.value === shown) return;
      shown = document.edits.value;
      clearTimeout(timer);
      timer = setTimeout(show, FOLLOWS_AFTER);
    });
    return () => {
      stop();
      stopFollowing();
      stopHearing();
      clearTimeout(timer);
      scroller.removeEventListener('scroll', remember);
      scroller.removeEventListener('keydown', tellWhoWrites);
    };
  }, [document]);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the links in it take the keyboard themselves
    <article ref={article} class="markdown" onClick={(event) => follow(event, document)} />
  );
}

/** What is typed here goes nowhere: the cursor stands elsewhere in the text than what one reads. */
function tellWhoWrites({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
  if (!/^\S$/u.test(key) || ctrlKey || metaKey || altKey) return;
  showStatus(`This is the preview. To write, choose "Markdown" (${chordText('toggle-markdown-preview')})`);
}

/** So many more rows of a table show at a time: the engine would take many seconds to place those of a register. */
const ROWS = 2_000;

/** Before a row shows, `lead` has its pictures come from the right place. */
function shorten(table: HTMLTableElement, lead: (row: HTMLElement) => void): void {
  const body = table.tBodies[0]!;
  const rest = [...body.rows].slice(ROWS);
  if (!rest.length) return;
  for (const row of rest) row.remove();
  const button = document.createElement('button');
  const tell = () => (button.textContent = `Show more rows (${rest.length.toLocaleString('en')} left)`);
  tell();
  button.addEventListener('click', () => {
    const next = rest.splice(0, ROWS);
    for (const row of next) lead(row);
    body.append(...next);
    if (rest.length) tell();
    else button.remove();
  });
  table.after(button);
}

/** Puts new blocks in place of those that differ: the others keep their pictures and what is selected in them. */
function showBlocks(article: HTMLElement, after: readonly Element[]): void {
  const before = [...article.children];
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start]!.isEqualNode(after[start]!)) start++;
  let end = 0;
  while (end < most - start && before.at(-1 - end)!.isEqualNode(after.at(-1 - end)!)) end++;
  const next = before[before.length - end] ?? null;
  for (const gone of before.slice(start, before.length - end)) gone.remove();
  for (const come of after.slice(start, after.length - end)) article.insertBefore(come, next);
}

/** Pictures in the folder come from where the host serves it, once that is known; others once their server may be asked. */
function leadToFiles(within: ParentNode, { path }: OpenDocument, site: string, look: number): void {
  const base = addressIn(folder.peek(), path);
  for (const image of within.querySelectorAll('img')) {
    const address = image.dataset.file ?? image.getAttribute('src') ?? '';
    const target = URL.canParse(address, base) ? new URL(address, base) : undefined;
    if (target?.host !== FOLDER) {
      if (target && /^https?:$/.test(target.protocol)) holdBack(image, target.host);
      continue;
    }
    image.dataset.file = target.pathname;
    if (site) image.src = `${site}${target.pathname}?${look}`;
    else image.removeAttribute('src');
  }
}

function holdBack(image: HTMLImageElement, server: string): void {
  if (servers.now.peek().includes(server)) return;
  const button = document.createElement('button');
  button.className = 'md-held-back';
  button.dataset.server = server;
  button.dataset.tip = `Show pictures from ${server}`;
  button.textContent = image.alt || server;
  image.replaceWith(button);
}

function follow(event: TargetedMouseEvent<HTMLElement>, document: OpenDocument): void {
  const { server } = (event.target as HTMLElement).dataset;
  if (server) {
    event.preventDefault();
    return pushUniqueHistory(servers, server, MOST_SERVERS);
  }
  const link = (event.target as Element).closest('a[href]');
  const address = link?.getAttribute('href')?.trim();
  if (!address) return;
  // The browser hands it to the person's mail program; others would take the workbench's place.
  if (/^mailto:/i.test(address)) return event.stopPropagation();
  event.preventDefault();
  if (address.startsWith('#')) return goToHeading(event.currentTarget, address);
  const target = new URL(address, addressIn(folder.peek(), document.path));
  if (target.host === FOLDER) void openLinked(target);
  else void openOutside(target.href);
}

/** Whoever reads goes on reading: another Markdown file shows as a preview too. */
async function openLinked(target: URL): Promise<void> {
  leavePlace();
  const opened = await openFileByPath(pathOf(target));
  if (!opened) return;
  if (isMarkdownPath(opened.path)) {
    if (target.hash) places.set(opened, target.hash);
    setMode('preview', opened);
  }
  focusEditor('primary');
}

/** Headings are named by their words, those of the same name counted. */
function goToHeading(article: HTMLElement, anchor: string): void {
  const wanted = nameOf(decoded(anchor.slice(1)));
  const seen = new Map<string, number>();
  for (const heading of article.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const name = nameOf(heading.textContent ?? '');
    const times = seen.get(name) ?? 0;
    seen.set(name, times + 1);
    if ((times ? `${name}-${times}` : name) === wanted) return heading.scrollIntoView();
  }
}

const nameOf = (text: string): string =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\p{Pc}\- ]/gu, '')
    .replaceAll(' ', '-');
