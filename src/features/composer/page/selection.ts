import { type ReadonlySignal, signal } from '@preact/signals';
import { whenEditorsExist } from '../../editor/page/editors.ts';

const length = signal(0);
/** How many characters are selected in the primary editor: they go with the next request. */
export const selectedLength: ReadonlySignal<number> = length;

export function followSelection(): void {
  whenEditorsExist(({ primary }) => {
    const count = () => {
      const selection = primary.getSelection();
      length.value = (selection && primary.getModel()?.getValueLengthInRange(selection)) || 0;
    };
    primary.onDidChangeCursorSelection(count);
    primary.onDidChangeModel(count);
  });
}
