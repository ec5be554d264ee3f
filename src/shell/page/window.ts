/** The page's side of its own window: title, keys, closing, and what only a page can do for the host. */
import { onQuestion } from '../../bridge/page/bridge.ts';
import { DISPLAY_NAME } from '../../features/messages/messages.ts';
import { CLIPBOARD, CLOSE_TAB, LEAVE, OPEN_TAB } from '../questions.ts';

/** A window of the shell's own, not a tab of an ordinary browser. */
const isOwnWindow = location.hostname === 'workbench.localhost';

export interface Holder {
  /** Something would be lost if the window simply went. */
  isUnsaved(): boolean;
  /** Saves or asks; false keeps the window open. */
  leave(): boolean | Promise<boolean>;
}

const holders = new Set<Holder>();

/** Has a say in whether this window may close. Gives back how to withdraw. */
export function holdWindow(holder: Holder): () => void {
  holders.add(holder);
  return () => void holders.delete(holder);
}

async function mayLeave(): Promise<boolean> {
  for (const holder of holders) if (!(await holder.leave())) return false;
  return true;
}

/** What the browser engine would do with these: save or print the page, reload it, open windows of its own. */
const ENGINE_KEYS =
  /^(ctrl|meta)\+([a-z]|shift\+[a-z]|[1-9]|tab|shift\+tab|f4|f5|shift\+f5|pageup|pagedown)$|^(alt\+(arrowleft|arrowright|home|d|e|f)|f1|f3|shift\+f3|f5|shift\+f5|f6|f7|f10)$/;
/** Text editing belongs to the page, and the developer tools to whoever asks for them. */
const PAGE_KEYS = /^(ctrl|meta)\+(a|c|v|x|y|z|shift\+(v|z|i))$/;

/** Runs behind every other listener, so that a key is only withheld when nothing on the page used it. */
function withholdFromEngine(event: KeyboardEvent): void {
  const { ctrlKey, metaKey, altKey, shiftKey, key } = event;
  const modifiers = [ctrlKey && 'ctrl', metaKey && 'meta', altKey && 'alt', shiftKey && 'shift'];
  const chord = [...modifiers.filter(Boolean), key.toLowerCase()].join('+');
  if (ENGINE_KEYS.test(chord) && !PAGE_KEYS.test(chord)) event.preventDefault();
}

export function installWindow(): void {
  holdTitle();
  addEventListener('beforeunload', (event) => {
    const holds = isOwnWindow ? holders.size > 0 : [...holders].some((holder) => holder.isUnsaved());
    if (holds) event.preventDefault();
  });
  if (isOwnWindow) {
    const last = () => {
      removeEventListener('keydown', withholdFromEngine);
      addEventListener('keydown', withholdFromEngine);
    };
    addEventListener('keydown', last, { capture: true });
  }

  onQuestion(LEAVE, mayLeave);
  onQuestion(CLOSE_TAB, () => {
    holders.clear();
    close();
    // A browser closes only the tabs that a page has opened.
    setTimeout(() => location.replace('about:blank'), 100);
  });
  onQuestion<string>(OPEN_TAB, (path) => open(path) !== null);
  onQuestion<string | undefined>(CLIPBOARD, (text) =>
    text === undefined ? navigator.clipboard.readText() : navigator.clipboard.writeText(text),
  );
}

/** The window is called by the title of its page. */
function holdTitle(): void {
  const restore = () => {
    if (document.title !== DISPLAY_NAME) document.title = DISPLAY_NAME;
  };
  restore();
  new MutationObserver(restore).observe(document.head, {
    childList: true,
    characterData: true,
    subtree: true,
  });
}
