/** Other pages in a frame of the workbench, as in the live preview: what they may do, where they are, why one does not load. */
import './web-view.css';
import { desktopIDE } from '../../bridge/page/bridge.ts';
import type { WebViewEvent } from '../channels.ts';
import { catchDroppedPresses } from './dropped-presses.ts';

export interface WebView {
  /** An http or https address, or `about:blank`. */
  load(address: string): void;
  /** The page that is on show, wherever its links have led. `unasked`, only where nothing is lost. */
  reload(unasked?: boolean): Promise<void>;
  readonly address: string;
  close(): void;
}

/** Without a press of the person's it takes no keyboard: else it would read what is typed beside it. */
const FEATURES = "fullscreen *; clipboard-write *; focus-without-user-activation 'none'";

/** All that a page may do but one: it never takes the workbench's own place. */
const ALLOWED =
  'allow-scripts allow-same-origin allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals ' +
  'allow-downloads allow-pointer-lock allow-presentation allow-storage-access-by-user-activation';

/** By the script that runs beside the page (`../frame-chords.ts`). */
interface Told {
  readonly sign?: string;
  readonly chord?: KeyboardEventInit;
  /** What was typed right after one, before the workbench had the keyboard. */
  readonly typed?: string;
  /** Of the whole page, in px. */
  readonly height?: number;
}

let lastView = 0;

/**
 * Puts a frame into `place`. In an ordinary browser `tell` hears only of the beginning and the end of what `load`
 * starts.
 */
export async function openWebView(place: HTMLElement, tell: (event: WebViewEvent) => void): Promise<WebView> {
  const view = `web-view-${++lastView}`;
  const frame = document.createElement('iframe');
  // The engine knows a frame by the name with which it came into the page.
  Object.assign(frame, { name: view, allow: FEATURES });
  // A title would show as a tip over the page.
  frame.setAttribute('aria-label', 'Preview');
  frame.setAttribute('sandbox', ALLOWED);
  place.append(frame);

  let address = 'about:blank';
  const followPage = catchDroppedPresses(frame);
  const hear = (event: WebViewEvent) => {
    if (event.view !== view) return;
    if (event.kind === 'moved') {
      address = event.address;
      isLeaving = false;
    }
    followPage(event);
    tell(event);
  };
  const stopListening = desktopIDE.onWebView(hear);
  const sign = crypto.randomUUID();
  let write: ((letter: string) => void) | undefined;
  const hearPage = ({ source, data }: MessageEvent<Told | null>) => {
    if (source !== frame.contentWindow || data?.sign !== sign) return;
    const { chord, typed, height } = data;
    if (height) frame.style.setProperty('--printed-height', `${height}px`);
    if (typed) write?.(typed);
    if (!chord) return;
    write = writeAhead();
    frame.dispatchEvent(new KeyboardEvent('keydown', { ...chord, bubbles: true, cancelable: true }));
  };
  addEventListener('message', hearPage);
  const print = () => frame.toggleAttribute('data-printed', document.activeElement === frame);
  addEventListener('beforeprint', print);
  /** Another page is on its way, which must not be stopped for what the last one does. */
  let isLeaving = false;
  // Loaded anew it has to wait for a press again.
  const stopGuarding = guardKeyboard(frame, () => isLeaving || load(address));
  const { watched } = await desktopIDE.watchWebView({ view, sign });
  if (!watched) frame.addEventListener('load', () => hear({ view, kind: 'stopped' }));

  const load: WebView['load'] = (next) => {
    // There is no page to leave, and the engine would lose the one that is asked for right after.
    if (next === 'about:blank' && next === address) return;
    isLeaving = true;
    address = next;
    if (watched) return void desktopIDE.loadWebView({ view, address });
    hear({ view, kind: 'started' });
    hear({ view, kind: 'moved', address });
    frame.src = address;
  };
  return {
    load,
    async reload(unasked = false) {
      // Put into the page anew it loads anew, also where the address names a place in the page; but the engine then
      // knows it no more.
      if (!watched) return unasked ? undefined : place.append(frame);
      if (isLeaving && unasked) return;
      if (isLeaving || !(await desktopIDE.reloadWebView({ view, unasked })).reloaded) load(address);
    },
    get address() {
      return address;
    },
    close() {
      stopListening();
      removeEventListener('message', hearPage);
      removeEventListener('beforeprint', print);
      stopGuarding();
      frame.remove();
    },
  };
}

/** So long, in ms, a chord may take to lead into a field. */
const CHORD_MS = 1_000;

/**
 * Takes the letters that the page still gets after a chord, and writes them where it leads. What is typed later may be there
 * before them.
 */
function writeAhead(): (letter: string) => void {
  let letters = '';
  let field: HTMLInputElement | undefined;
  let place: number | null = null;
  const write = (letter: string) => {
    if (!field) letters += letter;
    else if (place === null || field.selectionStart === place)
      document.execCommand('insertText', false, letter);
    else {
      field.setRangeText(letter, place, place, 'preserve');
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    }
    if (field && place !== null) place += letter.length;
  };
  const begin = ({ target }: FocusEvent) => {
    field = target as HTMLInputElement;
    if (field.matches('input, textarea:not(.monaco-editor *, .xterm *)')) place = field.selectionStart;
    for (const letter of letters) write(letter);
  };
  const options = { capture: true, once: true, signal: AbortSignal.timeout(CHORD_MS) };
  document.addEventListener('focusin', begin, options);
  return write;
}

/** So long, in ms, the engine lets a page take the keyboard after a press in it. */
const AFTER_PRESS_MS = 5_000;
const MOST_TAKEN = 2;

/**
 * Right after a press in it a page may take the keyboard, also back from where the person has gone on to. Then it is given
 * back; `giveUp` runs for a page that goes on so.
 */
function guardKeyboard(frame: HTMLIFrameElement, giveUp: () => unknown): () => void {
  const ending = new AbortController();
  const options = { signal: ending.signal, capture: true };
  /** Over the frame only the mouse is seen from here. */
  let mayPress = false;
  let isTabbing = false;
  const point = ({ type, target, pointerType }: PointerEvent) => {
    const isOver = type === 'pointerover' && frame.parentElement!.contains(target as Node);
    mayPress = pointerType !== 'mouse' || isOver;
  };
  for (const type of ['pointerover', 'pointerdown'] as const) document.addEventListener(type, point, options);
  document.addEventListener('keydown', ({ key }) => (isTabbing = key === 'Tab'), options);

  let isThere = false;
  let leftAt = Number.NEGATIVE_INFINITY;
  let taken = 0;
  frame.addEventListener('load', () => (taken = 0), options);
  let last: HTMLElement | undefined;
  /** Has opened over the page while one was there: as it closes, the browser gives the keyboard back. */
  let above: HTMLDialogElement | null = null;
  /** So does the workbench, where a chord leads back. */
  let isGiven = false;
  frame.focus = (options) => {
    isGiven = true;
    HTMLElement.prototype.focus.call(frame, options);
  };
  const follow = ({ target }: Event) => {
    if (target === frame) return;
    last = target as HTMLElement;
    const dialog = last.closest('dialog');
    above = isThere || dialog === above ? dialog : null;
    if (isThere) leftAt = performance.now();
    isThere = false;
    isGiven = false;
  };
  document.addEventListener('focusin', follow, options);
  const judge = () => {
    if (document.activeElement !== frame) return;
    isGiven ||= above?.open === false;
    isThere = isGiven || mayPress || isTabbing || performance.now() - leftAt > AFTER_PRESS_MS;
    if (isThere) {
      taken = 0;
      // The engine tells nobody here, and one comes back to where one was.
      frame.dispatchEvent(new FocusEvent('focusin', { bubbles: true }));
    } else if (++taken > MOST_TAKEN) giveUp();
    if (!isThere) last?.focus();
  };
  // What the mouse has done before is told by then, too.
  window.addEventListener('blur', () => requestAnimationFrame(() => setTimeout(judge)), options);
  return () => ending.abort();
}
