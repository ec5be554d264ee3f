/** The open documents in the order in which one has looked at them. */
import { effect } from '@preact/signals';
import { documents, type OpenDocument } from './documents.ts';
import { documentOnShow } from './tabs.tsx';

let used: readonly OpenDocument[] = [];
/** As long as Ctrl is held one goes on through them, and what one only passes keeps its place. */
let isPassing = false;

export function followUse(): void {
  effect(note);
  const end = ({ key, repeat }: KeyboardEvent) => {
    if (key !== 'Control' || repeat) return;
    isPassing = false;
    note();
  };
  for (const event of ['keydown', 'keyup'] as const) addEventListener(event, end, { capture: true });
}

function note(): void {
  const document = documentOnShow.value;
  if (document && !isPassing) used = [document, ...used.filter((other) => other !== document)];
}

/** The last one comes first, and those that nobody has looked at in the end. For a chord with Ctrl. */
export function passThroughUsed(): readonly OpenDocument[] {
  isPassing = true;
  const all = documents.peek();
  used = used.filter((document) => all.includes(document));
  return [...new Set([...used, ...all])];
}
