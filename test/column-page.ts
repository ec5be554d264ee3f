/** The AI column alone on a page. Tests and benches drive it from outside through `column`. */
import '../src/ui/base.css';
import '../src/features/workbench/page/workbench.css';
import { h, render } from 'preact';
import { AiColumn } from '../src/features/chat/page/ai-column.tsx';
import * as chats from '../src/features/chat/page/chats.ts';
import { followAltKey } from '../src/features/chat/page/file-link.tsx';
import * as kept from '../src/features/chat/page/kept-transcript.ts';
import * as turns from '../src/features/chat/page/turn.ts';
import * as statusLog from '../src/features/chat/status-log.ts';
import { promptText } from '../src/features/composer/page/composer.ts';
import { statusText } from '../src/features/status/page/status.ts';
import { adoptFolder } from '../src/features/workspace/page/folder.ts';
import { installTips } from '../src/ui/tips.ts';

/**
 * The spreads put the exports of these modules under one name, as the very objects that the page
 * draws from, so a signal set from outside changes what is shown. On equal names the later entry
 * wins.
 */
const api = {
  ...statusLog,
  ...chats,
  ...turns,
  ...kept,
  /** A turn that has just begun, on show. */
  begin(prompt: string) {
    const turn = turns.startTurn({ prompt, mayChangeFiles: true });
    return chats.addTurn(prompt, turn);
  },
  promptText,
  statusText,
  adoptFolder,
};

/**
 * `var` is needed here, since `let` and `const` would not make `column` a property of
 * `globalThis`.
 */
declare global {
  var column: typeof api;
}
globalThis.column = api;

installTips();
// Alt is followed for the whole page, not by a single link.
followAltKey();
render(h('aside', { class: 'assistant' }, h(AiColumn, {})), document.body);
