/**
 * What pages in a frame open. A window with a size of its own is as bare as the workbench's, without an address, and could pass
 * for it. The engine's question how to print a page takes the keyboard from whoever types beside it, and saves a file under what
 * they type. A question of a page's stands in front of all of the workbench: a script that always has another one ends. A file
 * that is dropped where the page has no use for it would open in a window of an ordinary browser.
 */
import type { Pipe } from './pipe.ts';

/**
 * Without a size a window opens as in any browser. A page prints while the keyboard is there. Whoever leaves twenty questions of
 * one script in a row wants to get away from it.
 */
const OPEN_BESIDE = `(() => {
  const { apply } = Reflect;
  const withAddress = (open) =>
    new Proxy(open, {
      apply: (_, self, given) =>
        apply(open, self, given.length < 3 ? given : [given[0], given[1], /noopener|noreferrer/i.test(given[2]) ? 'noopener' : '']),
    });
  window.open = withAddress(window.open);
  Document.prototype.open = withAddress(Document.prototype.open);
  const { print } = window;
  const { hasFocus, execCommand } = Document.prototype;
  const isThere = () => apply(hasFocus, document, []);
  window.print = () => void (isThere() && print());
  Document.prototype.execCommand = function (command, ...given) {
    const name = String(command);
    return (!/^print$/i.test(name) || isThere()) && apply(execCommand, this, [name, ...given]);
  };
  for (const type of ['dragenter', 'dragover', 'drop'])
    addEventListener(type, (event) => {
      if (event.dataTransfer?.types.includes('Files') && event.composedPath()[0].type !== 'file') event.preventDefault();
    });
  let left = 0;
  const { setTimeout } = window;
  for (const name of ['alert', 'confirm', 'prompt']) {
    window[name] = new Proxy(window[name], {
      apply(ask, self, given) {
        if (left === 20) throw new Error('This script went on asking, and was ended.');
        // It runs once the script has ended.
        setTimeout(() => (left = 0));
        const answer = apply(ask, self, given);
        left = answer ? 0 : left + 1;
        return answer;
      },
    });
  }
})()`;

/** Gives back what begins it for the session of a page, before that page runs. */
export function keepAddresses(pipe: Pipe): (session: string) => Promise<unknown> {
  const sessions = new Set<string>();
  pipe.on('Target.detachedFromTarget', ({ sessionId }) => void sessions.delete(sessionId));

  // A page can get round that through another window. What it opens so is closed.
  let isBare = false;
  pipe.on('Page.windowOpen', ({ windowFeatures, userGesture }, session = '') => {
    isBare = userGesture && !windowFeatures.includes('menubar') && sessions.has(session);
  });
  pipe.on('Target.targetCreated', ({ targetInfo: { type, targetId, openerFrameId } }) => {
    if (type !== 'page' || !openerFrameId || !isBare) return;
    isBare = false;
    void pipe.send('Target.closeTarget', { targetId }).catch(() => {});
  });

  return (session) => {
    sessions.add(session);
    return pipe.send('Page.addScriptToEvaluateOnNewDocument', { source: OPEN_BESIDE }, session);
  };
}
