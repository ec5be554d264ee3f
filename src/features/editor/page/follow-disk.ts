/**
 * Shows what other programs and other windows make of the files on screen. It looks whenever something else gets
 * the focus: to have changed a file, the person was somewhere else. Unsaved text stays as it is.
 */
import { effect } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { fileText } from '../file-text.ts';
import { activeDocument, type OpenDocument, splitDocument } from './documents.ts';

export function installFollowDisk(): void {
  const look = () => {
    for (const document of new Set([activeDocument.value, splitDocument.value])) {
      if (document && !document.isUntitled) void follow(document).catch(() => {});
    }
  };
  effect(look);
  addEventListener('focus', look, { capture: true });
}

async function follow(document: OpenDocument): Promise<void> {
  const edits = document.edits.peek();
  const isUntouched = () => document.edits.peek() === edits && !document.isDirty;
  const time = await desktopIDE.getFileTime(document.path);
  if (!time.ok || !time.mtimeMs || time.mtimeMs === document.mtimeMs || !isUntouched()) return;
  const file = await desktopIDE.readFile(document.path);
  if (!file.ok || !isUntouched()) return;
  const { text, mark } = fileText(file.content);
  document.mtimeMs = file.mtimeMs;
  if (text !== document.read()) document.takeFromDisk(text, mark);
}
