/** The real editor and a real terminal over the frame: both take keys before the workbench hears of them. */
import * as monaco from 'monaco-editor/editor.js';
import 'monaco-editor/features/register.all.js';
import { createScreen } from '../../src/features/terminal/page/screen.ts';

/** What the shell got. */
const typed: string[] = [];

export function addTypingPlaces(): void {
  self.MonacoEnvironment = { getWorker: () => new Worker('data:text/javascript,') };
  monaco.editor.create(add('editor'), { value: 'a text', language: 'plaintext' });
  const screen = createScreen({ onInput: (data) => typed.push(data), onSize: () => {} });
  screen.fitInto(add('shell'));
  Object.assign(window, { shell: { print: screen.write, got: () => typed.splice(0).join('') } });
}

function add(id: string): HTMLElement {
  const place = document.createElement('div');
  place.id = id;
  place.style.cssText = 'position: fixed; inset: auto 0 0 auto; width: 400px; height: 200px';
  document.body.append(place);
  return place;
}
