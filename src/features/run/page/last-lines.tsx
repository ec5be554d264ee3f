import { showPanel } from '../../workbench/page/panel.ts';
import type { Console } from './console.ts';

/** The end of what a program says, where there is little room; leads to the whole of it. */
export const LastLines = ({ of, empty }: { of: Console; empty: string }) => (
  <button
    type="button"
    class="run-last"
    aria-label="Show the whole output"
    data-tip="Show the whole output"
    onClick={() => showPanel('output')}
  >
    {of.lastLines.value || empty}
  </button>
);
