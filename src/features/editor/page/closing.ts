/** Closes and deletes documents; no unsaved text goes before the person has let it go. */
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { onceDrawn } from '../../../ui/drawn.ts';
import { askUnsaved } from '../../dialogs/page/dialogs.tsx';
import { showStatus } from '../../status/page/status.ts';
import { isIn } from '../../workbench/page/focus.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { OpenDocument } from './document.ts';
import {
  documentAt,
  documents,
  documentsUnder,
  drop,
  giveTab,
  presentUnasked,
  shownDocuments,
  unsavedUnder,
} from './documents.ts';
import { discarded, onShown } from './events.ts';
import { saveDocument, saveUnderWay, showNotSaved, withoutSaving } from './saving.ts';

let saveUnasked = async (_: OpenDocument): Promise<void> => {};
/** Takes what saves a document without a question, where the person has wished for that. */
export const saveBeforeClosingWith = (save: typeof saveUnasked): void => {
  saveUnasked = save;
};

/** What becomes of its changes, decided with the text in view: "Untitled-1" tells nobody what it holds. */
export function askAbout(
  document: OpenDocument,
  options?: Parameters<typeof askUnsaved>[1],
): ReturnType<typeof askUnsaved> {
  if (!shownDocuments.peek().includes(document)) presentUnasked(document);
  return askUnsaved(document.name, options);
}

/** Closes a tab; a document with changes that no save is about to take asks first. True when it is closed. */
export async function closeDocument(document: OpenDocument): Promise<boolean> {
  let isWanted = false;
  const stop = onShown((shown) => {
    isWanted ||= shown === document;
  });
  const save = document.isDirty && saveUnderWay(document);
  if (save) {
    showStatus(`${document.name} closes once it is saved.`);
    await save;
  }
  if (document.isDirty) await saveUnasked(document);
  stop();
  // Whoever has opened it again by now types there.
  if (isWanted) return false;
  if (!documents.peek().includes(document)) return true;
  const isBegun = document.length > 0 || !document.isUntitled;
  if (document.isDirty && isBegun) {
    const answer = await askAbout(document, { canSave: hasDesktop });
    if (answer === 'cancel') return false;
    // what is typed while it is saved goes with it
    while (answer === 'save' && document.isDirty) {
      if (await saveDocument(document)) continue;
      showNotSaved('Save failed', document);
      return false;
    }
    close(document);
    if (answer === 'discard') discarded.tell(document);
  } else close(document);
  return true;
}

const closed: string[] = [];

/** The file in the open folder whose tab somebody has closed last; undefined where there is none. */
export function takeClosed(): string | undefined {
  const at = closed.findLastIndex((path) => isWithin(folder.peek(), path) && !documentAt(path));
  return at < 0 ? undefined : closed.splice(at, 1)[0];
}

/**
 * With the last one the keyboard stays in the middle: where it was before, the next key might run a command or close a chat. Keys
 * that wait for another file stay there.
 */
function close(closing: OpenDocument): void {
  const isHere = isIn('.panes, .editor-bar');
  if (!closing.isUntitled) closed.push(closing.path);
  drop(closing);
  if (isHere && documents.peek().length === 0)
    onceDrawn(() =>
      document.querySelector<HTMLElement>('body:not(:has(> .early-keys)) .empty-state')?.focus(),
    );
}

/**
 * Deletes a file or folder with its unsaved texts, which the person lets go as they answer: what is typed after that
 * stays. `isMeant` names the files with such texts, and asks again when others have come: a question waits while the
 * person types. True when it is gone.
 */
export async function deleteWithTexts(
  path: string,
  isMeant: (unsaved: readonly string[]) => Promise<boolean>,
  run: () => Promise<boolean>,
): Promise<boolean> {
  let unsaved = await unsavedUnder(path);
  let named: readonly string[];
  let known: (readonly [OpenDocument, number])[];
  do {
    named = unsaved;
    if (!(await isMeant(named))) return false;
    known = documentsUnder(path).map((document) => [document, document.edits.peek()]);
    unsaved = await unsavedUnder(path);
  } while (unsaved.some((file) => !named.includes(file)));
  if (!(await withoutSaving(path, run))) return false;
  for (const [document, edits] of known) {
    if (document.edits.peek() === edits) {
      drop(document);
      discarded.tell(document);
    } else {
      // its folder may have been left meanwhile
      giveTab(document);
      // what was saved since has gone with the file
      document.takeUnder({ text: '', mark: document.mark, hash: '', mtimeMs: 0 }, document.read());
      document.hasLostFile = true;
    }
  }
  return true;
}
