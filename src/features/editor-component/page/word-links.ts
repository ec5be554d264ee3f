/**
 * While Ctrl is held the component draws the word below the mouse as a link, until it hears that the key is released. A
 * chord like Ctrl+L takes the keyboard elsewhere before, and an answer of the language service may come after: so it is
 * told wherever the key is released, and waits for no answer then.
 */
import type * as Monaco from 'monaco-editor/editor.js';
import { partOf } from './parts.ts';

const KEYS: Readonly<Record<string, number>> = { Control: 17, Meta: 91 };

export function endWordLinks({ editor: { getEditors } }: typeof Monaco): void {
  const end = (event: Event) => {
    if (!event.isTrusted || (event instanceof KeyboardEvent && !(event.key in KEYS))) return;
    for (const editor of getEditors()) {
      partOf(editor, 'gotodefinitionatposition')?.previousPromise?.cancel();
      const field = editor.getDomNode()?.querySelector('.native-edit-context, .inputarea');
      for (const keyCode of Object.values(KEYS))
        field?.dispatchEvent(new KeyboardEvent('keyup', { keyCode }));
    }
  };
  addEventListener('keyup', end, { capture: true });
  addEventListener('blur', end);
}
