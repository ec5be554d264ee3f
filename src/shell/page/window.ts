/** The page's side of its own window: title, closing, and what only a page can do for the host. */
import { desktopIDE, hostIsSilent, onQuestion } from '../../bridge/page/bridge.ts';
import { confirm } from '../../features/dialogs/page/dialogs.tsx';
import { DISPLAY_NAME } from '../../features/messages/messages.ts';
import { report, showReason, showStatus } from '../../features/status/page/status.ts';
import { addCommands } from '../../features/workbench/page/commands.ts';
import { addOverlay } from '../../features/workbench/page/places.ts';
import { isSomebodyAtText } from '../../ui/typing.ts';
import { isWhole, wholePage } from '../../ui/whole-page.ts';
import { withNumbers } from '../../unseen.ts';
import {
  AFTER_CRASH,
  CLIPBOARD,
  CLOSE_TAB,
  GOING_ON,
  LEAVE,
  LEAVING,
  OPEN_TAB,
  TYPING,
} from '../questions.ts';
import { HostGone } from './host-gone.tsx';

const CRASHED =
  'This window had crashed and was loaded again. What you had typed is kept; its terminals have ended.';

/** A window of the shell's own, not a tab of an ordinary browser. */
const isOwnWindow = location.hostname === 'workbench.localhost';

export interface Holder {
  /** Something would be lost if the window simply went. */
  isUnsaved?(): boolean;
  /** What would end with the window, a sentence each: the person is asked once, about all of it. */
  wouldEnd?(): readonly string[] | Promise<readonly string[]>;
  /** Saves, or asks what becomes of texts; false keeps the window open. */
  leave?(): boolean | Promise<boolean>;
  /** Ends its work: the window goes, as nobody has kept it open. */
  end?(): Promise<unknown>;
  /**
   * What another folder would mean for it, a sentence each; `isHere` where it is opened from this window. That would end with the
   * window, too.
   */
  withoutFolder?(isHere: boolean): readonly string[];
}

const holders = new Set<Holder>();

/** Has a say in whether this window may close. Gives back how to withdraw. */
export function holdWindow(holder: Holder): () => void {
  holders.add(holder);
  return () => void holders.delete(holder);
}

/** What another folder would mean for what goes on in this window. */
export const goingOn = (isHere: boolean): readonly string[] =>
  [...holders].flatMap((holder) => holder.withoutFolder?.(isHere) ?? []);

async function mayLeave(): Promise<boolean> {
  // Who has a say may still be on the way.
  await wholePage().catch(() => {});
  const ending = await Promise.all([...holders].map((holder) => holder.wouldEnd?.() ?? []));
  const message = [...goingOn(true), ...ending.flat()];
  const question = { title: 'Close this window?', confirmLabel: 'Close Window', danger: true, unasked: true };
  if (message.length && !(await confirm({ ...question, message: message.join('\n') }))) return false;
  for (const holder of holders) if ((await holder.leave?.()) === false) return false;
  return true;
}

async function endAll(): Promise<void> {
  for (const holder of holders) await holder.end?.();
}

export function installWindow(): void {
  if (location.hash === AFTER_CRASH) {
    history.replaceState(null, '', location.pathname + location.search);
    void wholePage().then(() => showReason(CRASHED));
  }
  holdTitle();
  addOverlay({ id: 'host-gone', label: 'This notice', order: 0, view: HostGone });
  addCommands(
    {
      id: 'close-window',
      needsDesktop: true,
      label: 'Close Window',
      run: async () => report(await desktopIDE.closeWindow(), { failed: 'Could not close window' }),
    },
    {
      id: 'quit',
      label: 'Exit',
      needsDesktop: true,
      run: async () => report(await desktopIDE.quit(), { failed: 'Could not exit' }),
    },
    {
      id: 'open-docs',
      label: 'Documentation',
      run: async () => report(await desktopIDE.openDocs(), { failed: 'Could not open documentation.' }),
    },
  );
  addEventListener('beforeunload', (event) => {
    // The window would stand still until the host asks what it says to that.
    if (hostIsSilent.peek()) return;
    const holds = isOwnWindow
      ? holders.size > 0 || !isWhole.peek()
      : [...holders].some((holder) => holder.isUnsaved?.());
    if (holds) event.preventDefault();
  });
  onQuestion(LEAVE, mayLeave);
  onQuestion(LEAVING, endAll);
  onQuestion(GOING_ON, goingOn);
  onQuestion(TYPING, (said) => {
    const isTyping = isSomebodyAtText();
    if (isTyping && said)
      showStatus(`Live Preview: the page said “${withNumbers(said)}” while you typed`, 8_000);
    return isTyping;
  });
  onQuestion(CLOSE_TAB, () => {
    holders.clear();
    close();
    // A browser closes only the tabs that a page has opened.
    setTimeout(() => location.replace('about:blank'), 100);
  });
  onQuestion(OPEN_TAB, (path) => open(path) !== null);
  onQuestion(CLIPBOARD, (text) =>
    text === undefined
      ? navigator.clipboard.readText()
      : navigator.clipboard.writeText(text).then(() => text),
  );
}

let subject = '';
/** Tells this window from others in the system's lists, by what one works on in it. */
export function nameWindow(...parts: readonly string[]): void {
  subject = parts.filter(Boolean).join(' — ');
  restoreTitle();
}

let isMarked = false;
/** Marks the window in the system's lists: something in it waits for the person. */
export function markWindow(waits: boolean): void {
  isMarked = waits;
  restoreTitle();
}

function restoreTitle(): void {
  const title = (isMarked ? '● ' : '') + (subject && `${subject} — `) + DISPLAY_NAME;
  if (document.title !== title) document.title = title;
}

/** The window is called by the title of its page. A browser writes that in its own way: "a  b.txt" reads "a b.txt" there. */
function holdTitle(): void {
  restoreTitle();
  const restoreLost = () => document.title.endsWith(DISPLAY_NAME) || restoreTitle();
  new MutationObserver(restoreLost).observe(document.head, {
    childList: true,
    characterData: true,
    subtree: true,
  });
}
