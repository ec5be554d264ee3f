/**
 * Auto Save: a file saves itself shortly after the last edit. Where the person has a choice to make it waits:
 * untitled texts, and files that someone else has changed or deleted, are kept as drafts.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import type { OpenDocument } from './document.ts';
import { documents, onEdited, saveBeforeClosingWith, saveDocument, showNotSaved } from './documents.ts';

const KEY = 'kuv.ide.autoSaveEnabled';
const QUIET_MS = 700;

const enabled = signal(false);
export const autoSaveEnabled: ReadonlySignal<boolean> = enabled;

const timers = new Map<OpenDocument, ReturnType<typeof setTimeout>>();

export function installAutoSave(): void {
  try {
    enabled.value = localStorage.getItem(KEY) === '1';
  } catch {
    // Without page storage it starts switched off.
  }
  saveBeforeClosingWith(async (document) => {
    if (enabled.peek() && !document.isUntitled) await save(document);
  });
  onEdited((document) => {
    if (!enabled.peek() || document.isUntitled) return;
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
  const isChosen = !document.rival && !document.hasLostFile;
  if (!document.isDirty || !isChosen || !documents.peek().includes(document)) return;
  if (!(await saveDocument(document))) showNotSaved(`Auto Save failed: ${document.name}`, document);
}

export function setAutoSaveEnabled(on: boolean): void {
  enabled.value = on;
  try {
    localStorage.setItem(KEY, on ? '1' : '0');
  } catch {
    // The switch holds until the page reloads.
  }
}
