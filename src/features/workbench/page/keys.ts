/**
 * Takes the chords of the keymap to their commands. A key acts once, and nothing that is left over reaches the
 * browser, which would save the page, reload it or open windows.
 */
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { isMac } from '../../../ui/mac.ts';
import { isWhole, whenWhole } from '../../../ui/whole-page.ts';
import { isShortcutPressed } from '../../preferences/chords.ts';
import { showStatus } from '../../status/page/status.ts';
import { canRun, runCommand } from './commands.ts';
import { rowsFor } from './keymap.ts';

/** Runs the command that the key belongs to, once it is there; tells whether there was one. */
function runChord(event: KeyboardEvent, isFirst: boolean): boolean {
  // AltGr types characters; some systems report it as Ctrl and Alt. With Ctrl held as
  // well it types the last sign of a chord, as "\" on a German keyboard.
  if (event.getModifierState('AltGraph') && (!event.ctrlKey || event.altKey)) return false;
  const rows = rowsFor(event, isFirst);
  if (rows.length > 0 && !isWhole.peek() && !canRun(rows[0]!.command)) {
    event.preventDefault();
    void whenWhole(() => runChord(event, isFirst));
    return true;
  }
  const row = rows.find(({ command }) => canRun(command));
  // One that has nothing to do now, as F11 while nothing is debugged, would write its signs at a shell's prompt.
  const isAtPrompt = isFirst && rows.length > 0 && (event.target as Element).matches('.xterm *');
  const isIdle = !row && isAtPrompt && /^F\d/.test(event.key);
  if (isIdle) event.preventDefault();
  if (!row || isBehindDialog(row.command)) return isIdle;
  event.preventDefault();
  void runCommand(row.command);
  if (row.says) showStatus(row.says);
  return true;
}

/** Nothing acts behind a dialog that one looks at; quick open and the palette lead to each other, and save. */
function isBehindDialog(command: string): boolean {
  const dialog = document.querySelector(':modal');
  const isPicker = dialog?.querySelector('[data-picker]');
  return dialog !== null && !(isPicker && /^(quick-open|open-command-palette|save|save-all)$/.test(command));
}

/** Keys that edit or move within text, which fields leave to the browser. */
function isTextKey(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (event.getModifierState('AltGraph')) return true;
  // With Shift these inspect the page, and offer to clear all that the engine keeps.
  if ((ctrlKey || metaKey) && shiftKey && /^(c|Delete)$/i.test(key)) return false;
  const moves = /^(Arrow(Left|Right|Up|Down)|Home|End|Backspace|Delete)$/.test(key);
  if (isMac && (moves || (altKey && !metaKey && !ctrlKey))) return true;
  if (isMac && ctrlKey && !metaKey && !altKey) return /^[abdefhknpty]$/i.test(key);
  if (altKey) return false;
  if (/^[acvxz]$/i.test(key)) return true;
  return moves || key === 'Insert' || (/^y$/i.test(key) && !shiftKey);
}

/** Developer tools, and the menu of what has the focus. */
const BROWSER_CHORDS = ['F12', 'Ctrl+Shift+I', 'Shift+F10'];
/** Whoever sees little enlarges the whole page. The engine knows "0" by its key, which writes "à" on a French keyboard. */
const isForZoom = ({ key, code, ctrlKey, metaKey }: KeyboardEvent) =>
  (ctrlKey || metaKey) && (/^[0+=-]$/.test(key) || code === 'Digit0');
/** A tab of a website is also reloaded, and shown on the full screen. */
const isForTab = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  !hasDesktop && (/^F(5|11)$/.test(key) || ((ctrlKey || metaKey) && /^r$/i.test(key)));
const isForBrowser = (event: KeyboardEvent) =>
  BROWSER_CHORDS.some((chord) => isShortcutPressed(event, chord)) ||
  isTextKey(event) ||
  isForZoom(event) ||
  isForTab(event);

export function installKeys(): void {
  window.addEventListener(
    'keydown',
    (event) => {
      if (runChord(event, true)) event.stopPropagation();
    },
    { capture: true },
  );
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || runChord(event, false)) return;
    // With Shift, Escape opens the engine's task manager.
    const isOwnKey = /^F\d+$/.test(event.key) || (event.shiftKey && event.key === 'Escape');
    const isChord = event.ctrlKey || event.metaKey || event.altKey || isOwnKey;
    if (isChord && !isForBrowser(event)) event.preventDefault();
  });
  // The mouse has two buttons of its own for what Alt and the arrows do.
  window.addEventListener('mouseup', ({ button, target }) => {
    const isInText = target instanceof Element && target.closest('.panes') !== null;
    if (button > 2 && isInText) void runCommand(button === 3 ? 'go-back' : 'go-forward');
  });
}
