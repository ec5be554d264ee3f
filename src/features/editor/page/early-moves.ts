/** What somebody presses for a text that is still on its way: it acts there once that has come, key by key. */
import type * as Monaco from 'monaco-editor/editor.js';
import { type HeldKeys, holdKeys } from '../../../ui/early-keys.ts';
import { canRun } from '../../workbench/page/commands.ts';
import { rowsFor } from '../../workbench/page/keymap.ts';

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
  return () => ({ ...release(), keys });
}

/** The field takes it as it is, also what is pasted. */
const isWriting = (event: KeyboardEvent): boolean => {
  const { key, ctrlKey, metaKey, altKey, isComposing } = event;
  if (isComposing || /^(Control|Meta|Alt|AltGraph|Shift|CapsLock|Dead|Process|Unidentified)$/.test(key))
    return true;
  if ((ctrlKey || metaKey) && !altKey && key.toLowerCase() === 'v') return true;
  return key.length === 1 && (event.getModifierState('AltGraph') || !(ctrlKey || metaKey || altKey));
};

/** Such a chord acts at once. Those that look through a text wait for it. */
const leadsElsewhere = (event: KeyboardEvent): boolean =>
  rowsFor(event, false).some(({ command }) => !command.startsWith('editor-') && canRun(command));

/** One after the other, as from the keyboard: each line is indented by those before it, and a box that opens gets what follows. */
export async function typeInto(editor: Monaco.editor.ICodeEditor, held: HeldForText): Promise<void> {
  const type = (text: string) => editor.trigger('keyboard', 'type', { text });
  if (!held.keys.length) return [...held.text].forEach(type);
  const before = document.activeElement as HTMLElement;
  editor.focus();
  await everySoon();
  const inText = document.activeElement;
  const write = (text: string, how: 'type' | 'paste' = 'type') =>
    document.activeElement === inText
      ? editor.trigger('keyboard', how, { text })
      : document.execCommand('insertText', false, text);
  const keys = held.keys.values();
  for (const sign of held.text) {
    const key = sign === KEY ? keys.next().value! : sign;
    if (key instanceof KeyboardEvent) press(editor, key) && write('\n');
    else write(key, key === sign ? 'type' : 'paste');
    await everySoon();
  }
  if (!held.isInUse) before.focus();
}

/** Tells whether it ends a line. What the component leaves to the browser, that does for real keys alone. */
function press(editor: Monaco.editor.ICodeEditor, event: KeyboardEvent): boolean {
  const isLeft = document.activeElement!.dispatchEvent(new KeyboardEvent(event.type, event));
  const clipboard = (event.ctrlKey || event.metaKey) && CLIPBOARD[event.key.toLowerCase()];
  if (isLeft && clipboard) editor.trigger('keyboard', clipboard, null);
  if (isLeft && event.key === 'Backspace') document.execCommand('delete');
  return isLeft && event.key === 'Enter';
}

/** What a key opens has the keyboard by then, and no real key comes in between. */
async function everySoon(): Promise<void> {
  for (let step = 0; step < 20; step++) await Promise.resolve();
}
