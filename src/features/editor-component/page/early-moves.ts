/** What somebody presses for a text that is still on its way: it acts there once that has come, key by key. */
import type * as Monaco from 'monaco-editor/editor.js';
import { everySoon, type HeldKeys, holdKeys } from '../../../ui/early-keys.ts';
import { canRun } from '../../workbench/page/commands.ts';
import { rowsFor } from '../../workbench/page/keymap.ts';

type CodeEditor = Monaco.editor.ICodeEditor;

export interface HeldForText extends HeldKeys {
  /** And what was pasted. */
  readonly keys: readonly (KeyboardEvent | string)[];
}

/** No text has it: among what was written it stands for the next of the keys. */
const KEY = '\ufdd0';

/** The component leaves these to the browser. */
const CLIPBOARD: Readonly<Record<string, string>> = {
  c: 'editor.action.clipboardCopyAction',
  x: 'editor.action.clipboardCutAction',
};

export function holdKeysForText(): () => HeldForText {
  const keys: (KeyboardEvent | string)[] = [];
  const release = holdKeys('Editor', (event) => {
    const isKey = event instanceof KeyboardEvent;
    if (isKey && (isWriting(event) || leadsElsewhere(event))) return '';
    keys.push(isKey ? event : event.clipboardData!.getData('text'));
    return KEY;
  });
  return () => {
    const held = release();
    // Ctrl alone was pressed for a chord that has led elsewhere: the keyboard stays there.
    const hasKeys = keys.some((key) => typeof key === 'string' || key.key !== 'Control');
    return hasKeys ? { ...held, keys } : withoutKeys({ ...held, keys });
  };
}

/** Only what was written. */
export const withoutKeys = (held: HeldForText): HeldForText => ({
  ...held,
  text: held.text.replaceAll(KEY, ''),
  keys: [],
});

/** The field takes it as it is, also what is pasted. */
const isWriting = (event: KeyboardEvent): boolean => {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  // Who holds Ctrl down goes through the files; who presses it anew begins again.
  if (key === 'Control') return event.repeat;
  if (/^(Meta|Alt|AltGraph|Shift|CapsLock|Dead|Process|Unidentified)$/.test(key)) return true;
  if ((ctrlKey || metaKey) && !altKey && !shiftKey && key.toLowerCase() === 'v') return true;
  return key.length === 1 && (event.getModifierState('AltGraph') || !(ctrlKey || metaKey || altKey));
};

/** Such a chord acts at once. */
const leadsElsewhere = (event: KeyboardEvent): boolean =>
  rowsFor(event, false).some(({ command }) => canRun(command));

/** Once the text is there, also where the person has gone elsewhere since. */
export async function typeInto(editor: CodeEditor, held: HeldForText): Promise<void> {
  if (held.isInUse) editor.focus();
  if (!held.keys.length) {
    for (const text of held.text) editor.trigger('keyboard', 'type', { text });
    return;
  }
  const before = document.activeElement as HTMLElement;
  editor.focus();
  await play(held);
  if (!held.isInUse) before.focus();
}

/** The halves of a split: a chord among the keys may lead from one to the other. */
const editors: CodeEditor[] = [];
export const playIn = (editor: CodeEditor): void => void editors.push(editor);

/** One after the other, as from the keyboard: each line is indented by those before it, and a box that opens gets what follows. */
export async function play(held: HeldForText): Promise<void> {
  const write = (text: string, how: 'type' | 'paste' = 'type') => {
    const editor = editors.find((editor) => editor.hasTextFocus());
    if (editor) editor.trigger('keyboard', how, { text });
    else document.execCommand('insertText', false, text);
  };
  // What was copied meanwhile was in no clipboard yet when its paste was pressed.
  let copied: string | undefined;
  const hear = ({ clipboardData }: ClipboardEvent) => void (copied = clipboardData!.getData('text'));
  for (const type of ['copy', 'cut'] as const) addEventListener(type, hear);
  await everySoon();
  const keys = held.keys.values();
  for (const sign of held.text) {
    const key = sign === KEY ? keys.next().value! : undefined;
    if (key === undefined) write(sign);
    else if (key instanceof KeyboardEvent) press(key) && write('\n');
    else write(copied ?? key, 'paste');
    await everySoon();
  }
  for (const type of ['copy', 'cut'] as const) removeEventListener(type, hear);
}

/** Tells whether it ends a line. What the component leaves to the browser, that does for real keys alone. */
function press(event: KeyboardEvent): boolean {
  const isLeft = document.activeElement!.dispatchEvent(new KeyboardEvent(event.type, event));
  const clipboard = (event.ctrlKey || event.metaKey) && CLIPBOARD[event.key.toLowerCase()];
  if (isLeft && clipboard)
    editors.find((editor) => editor.hasTextFocus())?.trigger('keyboard', clipboard, null);
  if (isLeft && event.key === 'Backspace') document.execCommand('delete');
  return isLeft && event.key === 'Enter';
}
