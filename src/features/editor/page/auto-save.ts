/**
 * Auto Save: a file saves itself shortly after the last edit. Where the person has a choice to make it waits:
 * untitled texts, and files that someone else has changed or deleted, are kept as drafts. Another window, which is about
 * to change a file, asks for the same.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { storedSwitch } from '../../../ui/storage.ts';
import { saveBeforeClosingWith } from './closing.ts';
import type { OpenDocument } from './document.ts';
import { documentAt, documents } from './documents.ts';
import { onEdited } from './events.ts';
import { saveDocument, showNotSaved } from './saving.ts';

const QUIET_MS = 700;

export const autoSaveEnabled = storedSwitch('kuv.ide.autoSaveEnabled', false);

const timers = new Map<OpenDocument, ReturnType<typeof setTimeout>>();

export function installAutoSave(): void {
  saveBeforeClosingWith(async (document) => {
    if (autoSaveEnabled.peek()) await save(document);
  });
  autoSaveEnabled.subscribe((isOn) => {
    if (isOn) for (const document of documents.peek()) void save(document);
  });
  desktopIDE.onSaveAsked(async ({ path }) => {
    const document = documentAt(path);
    if (document) await save(document);
  });
  onEdited((document) => {
    if (!autoSaveEnabled.peek()) return;
    clearTimeout(timers.get(document));
    timers.set(
      document,
      setTimeout(() => void save(document), QUIET_MS),
    );
  });
}

async function save(document: OpenDocument): Promise<void> {
  clearTimeout(timers.get(document));
  timers.delete(document);
  const isChosen = !document.isUntitled && !document.rival && !document.hasLostFile;
  if (!document.isDirty || !isChosen || !documents.peek().includes(document)) return;
  if (!(await saveDocument(document))) showNotSaved(`Auto Save failed: ${document.name}`, document);
}
