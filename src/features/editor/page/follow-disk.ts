/**
 * Shows what other programs and other windows make of the files on screen. It looks whenever something else gets
 * the focus: to have changed a file, the person was somewhere else. Unsaved text stays as it is.
 */
import { effect } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import {
  activeDocument,
  type OpenDocument,
  reloadOpenEditorsAfterAiDiskChange,
  splitDocument,
} from './documents.ts';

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
  const time = await desktopIDE.getFileTime(document.path);
  if (!time.ok || time.mtimeMs === document.mtimeMs) return;
  document.hasLostFile = time.mtimeMs === 0;
  if (time.mtimeMs && !document.isDirty) await reloadOpenEditorsAfterAiDiskChange([document.path]);
}
